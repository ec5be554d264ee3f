/** What the page may do with credentials: hand them over, remove them, and ask which are there. */
import { request } from '../../bridge/channel.ts';

/** The credentials that the page may name. */
export const SECURE_CREDENTIAL_KEYS = [
  'gcp.vertex.project_id',
  'gcp.vertex.location',
  'gcp.vertex.model',
  'gcp.vertex.service_account_json',
  'gcp.vertex.api_key',
  'gcp.vertex.credentials_path',
  'gcp.vertex.credentials_json',
  'robotics.er.gemini_api_key',
  'git.github.token',
  'git.bitbucket.token',
  'git.bitbucket.username',
] as const;

export type SecretKey = (typeof SECURE_CREDENTIAL_KEYS)[number];

export interface SecretsState {
  readonly secureStorageAvailable: boolean;
  /** True for each key that has a value. */
  readonly keys: Readonly<Partial<Record<SecretKey, boolean>>>;
}

export const secretChannels = {
  /** A blank value removes the credential: `stored` is false then. */
  secureCredentialSet: request<{ key: string; value: string }, { stored: boolean }>(
    'ide:secure-credential-set',
    'or empty',
  ),
  secureCredentialClear: request<{ key: string }>('ide:secure-credential-clear', 'or empty'),
  secureCredentialState: request<void, SecretsState>('ide:secure-credential-state'),
};
