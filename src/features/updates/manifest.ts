/** The platform's release manifest, and what of it fits a system. */
import { recordOf } from '../../json.ts';

/** Further fields of the manifest's entry come along. */
export interface Installer {
  readonly platform: 'windows' | 'linux' | 'macos';
  readonly url: string;
  /** Digest of the file, hexadecimal. */
  readonly sha256?: string;
  readonly artifact?: string;
}

/** `system` is a name as Node.js has it; undefined where the manifest has nothing for it. */
export function pickDownloadForCurrentPlatform(manifest: unknown, system: string): Installer | undefined {
  const { downloads, recommended } = recordOf(manifest);
  const { windows, linux, macos } = recordOf(downloads);
  if (system === 'win32') return installer('windows', windows, { artifact: 'exe' });
  if (system === 'darwin') return installer('macos', macos);
  if (system !== 'linux') return undefined;
  const { appimage, deb } = recordOf(linux);
  const prefersDeb = recordOf(recommended).linux === 'deb';
  const [first, second] = prefersDeb ? [deb, appimage] : [appimage, deb];
  return installer('linux', first) ?? installer('linux', second);
}

function installer(platform: Installer['platform'], entry: unknown, usual = {}): Installer | undefined {
  const fields = recordOf(entry);
  const { url, sha256, artifact } = fields;
  if (typeof url !== 'string' || !url) return undefined;
  return {
    ...fields,
    ...usual,
    platform,
    url,
    sha256: typeof sha256 === 'string' ? sha256 : undefined,
    ...(typeof artifact === 'string' && artifact && { artifact }),
  };
}

const FAILURES: readonly [RegExp, string][] = [
  [
    /request timed out|check timed out|etimedout|econnreset|econnrefused|enotfound|enetunreach|getaddrinfo|timed out|offline|connection dropped|network/i,
    'Update check failed — check your internet connection and try again.',
  ],
  [
    /html instead|cloudflare|waf|challenge page|non-json|manifest request failed|http [45]|unable to check for updates/i,
    'Update check failed — the release server could not be reached. Try again later.',
  ],
  [/not active in this session|unpackaged dev run|already up to date/i, ''],
];

/** Why a check failed, in words for the person. */
export function formatUpdateCheckFailureMessage(text: string): string {
  const [, message = 'Update check failed. Try again later.'] =
    FAILURES.find(([pattern]) => pattern.test(text)) ?? [];
  return message || text.trim();
}
