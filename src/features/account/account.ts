/** Whose account this is, and how the person came to it. */

export interface Account {
  /** Empty when nobody is signed in. */
  readonly userUuid: string;
  readonly userName: string;
  readonly userEmail: string;
  /** `env`: the environment names the user. The other two tell whether a token came with the sign-in. */
  readonly source: 'none' | 'env' | 'desktop-login' | 'browser-sync';
}

export const NOBODY: Account = { userUuid: '', userName: '', userEmail: '', source: 'none' };

const WAYS: Partial<Record<Account['source'], string>> = {
  'desktop-login': 'via browser login',
  'browser-sync': 'via browser login',
  env: 'via env',
};

/** How the person came to be signed in, in words. */
export const wayOf = ({ source }: Account): string => WAYS[source] ?? 'signed in';

export const nameOf = ({ userName }: Account): string => userName || 'Signed in user';
