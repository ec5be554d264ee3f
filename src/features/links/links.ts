/** Links of the scheme `kuv-ide:`, and the web pages that the page may have opened. */

/** The first such link among command-line arguments; empty when there is none. */
export const findKuvIdeDeepLinkInArgv = (args: readonly string[]): string =>
  args.find((argument) => /^["\s]*kuv-ide:/i.test(argument)) ?? '';

export type Link =
  | { readonly action: 'corvel'; readonly prompt: string }
  /** `mark` tells the sign-in that waits for the token; anybody can make a link without it. */
  | { readonly action: 'auth'; readonly token: string; readonly mark: string };

/** What a link asks for; nothing when it is none of ours. `kuv-ide:auth?…` counts like `kuv-ide://auth?…`. */
export function readLink(text: string): Link | undefined {
  // Windows hands it over in the quotes of the registered command.
  const link = text.trim().replace(/^"+|"+$/g, '');
  if (!URL.canParse(link)) return undefined;
  const { protocol, hostname, pathname, searchParams } = new URL(link);
  if (protocol !== 'kuv-ide:') return undefined;
  const action = (hostname || pathname.split('/').find(Boolean) || '').toLowerCase();
  const value = (name: string) => searchParams.get(name)?.trim() ?? '';
  if (action === 'corvel') return { action, prompt: value('prompt') };
  const token = value('token');
  return token && (!hostname || action === 'auth')
    ? { action: 'auth', token, mark: value('state') }
    : undefined;
}

const CODE_HOSTS = ['github.com', 'bitbucket.org', 'gitlab.com'];

/** Pages that features open by name. */
export const NAMED_PAGES = {
  /** The status page of the edge gateway on this machine. */
  gateway: 'http://127.0.0.1:3860/',
  /** Where a key for the robotics model is made. */
  'gemini-key': 'https://aistudio.google.com/apikey',
} as const;

/** What is wrong with opening an address from outside, in words for the user; empty when nothing is. */
export function refuseUrl(address: string): string {
  if (!URL.canParse(address)) return 'Invalid URL.';
  const { hostname, origin, protocol } = new URL(address);
  const isCodeHost = CODE_HOSTS.some((host) => hostname === host || hostname.endsWith(`.${host}`));
  const isNamed = Object.values(NAMED_PAGES).some((page) => new URL(page).origin === origin);
  if (!isCodeHost && !isNamed) return 'Only GitHub/Bitbucket/GitLab links can be opened this way.';
  return /^https?:$/.test(protocol) ? '' : 'Only http(s) links are allowed.';
}
