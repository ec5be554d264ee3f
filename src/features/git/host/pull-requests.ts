/** Asks GitHub or Bitbucket Cloud for a pull request of a branch that has been pushed. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { type JsonObject, parseJson, recordOf } from '../../../json.ts';
import { isProbablyHtml } from '../../platform/failures.ts';
import { fetchFollowing } from '../../platform/host/client.ts';
import { gitChannels } from '../channels.ts';
import { type GitProvider, PROVIDERS, parseGitHostingRemote } from '../remote-url.ts';
import { addressOf, existingRemote } from './remotes.ts';
import { repository } from './repository.ts';
import { basic, type Tokens } from './tokens.ts';

/**
 * What is left of a request once the handler has checked it: title, head and base are trimmed and
 * not empty, and head differs from base.
 */
interface Wanted {
  readonly title: string;
  /** Empty for none. */
  readonly body: string;
  readonly head: string;
  readonly base: string;
}

/**
 * All in which the services differ on the way out. The handler treats them alike otherwise, except
 * for Bitbucket's user name.
 */
interface Service {
  /** `place` is "owner/repository". */
  readonly address: (place: string) => string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly asks: (wanted: Wanted) => object;
}

/**
 * The type demands an entry for each `GitProvider`, so a new provider does not compile until it is
 * described here.
 */
const SERVICES: Readonly<Record<GitProvider, Service>> = {
  github: {
    address: (place) => `https://api.github.com/repos/${place}/pulls`,
    headers: { 'X-GitHub-Api-Version': '2022-11-28' },
    // Spreading an empty string adds nothing, so without a body the field is left out instead of
    // being sent empty.
    asks: ({ title, body, head, base }) => ({ title, head, base, ...(body && { body }) }),
  },
  bitbucket: {
    address: (place) => `https://api.bitbucket.org/2.0/repositories/${place}/pullrequests`,
    asks: ({ title, body, head, base }) => ({
      title,
      ...(body && { description: body }),
      source: { branch: { name: head } },
      destination: { branch: { name: base } },
      close_source_branch: false,
    }),
  },
};

/** How long a service may stay silent. */
const PATIENCE_MS = 60_000;

/**
 * The checks run from cheap to costly: first the request, then the repository and its remote, then
 * the token. Each failure throws a `Refusal` before the service is asked, so nothing is made there
 * by halves.
 */
export function registerPullRequests(bridge: Bridge, tokens: Tokens, version: string): void {
  bridge.handle(gitChannels.gitCreatePr, async (request) => {
    const remote = existingRemote(request.remote);
    const title = request.title?.trim();
    const body = request.body?.trim() ?? '';
    const base = request.base?.trim();
    if (!title) throw new Refusal('PR title is required');
    if (!base) throw new Refusal('Base branch is required (e.g. master or main)');
    // The repository is asked only where the request names no head. During a rebase git is on no
    // branch, which leads to the next refusal.
    const head = request.head?.trim() || (await repository()).branch;
    if (!head) throw new Refusal('Checkout a named branch before creating a PR');
    if (head === base) throw new Refusal('Head and base branches must be different');
    const hosting = parseGitHostingRemote(await addressOf(remote));
    if (!hosting) throw new Refusal('Remote must be GitHub or Bitbucket (cloud) to create a PR from QAV');
    const { provider } = hosting;
    const { name } = PROVIDERS[provider];
    const { address, headers, asks } = SERVICES[provider];
    const token = await tokens.token(provider);
    if (!token) throw new Refusal(`Save a ${name} token first (Git → Tokens)`);

    // Owner and name are encoded apart, so that the slash between them stays a separator and none
    // within them can change the path.
    const place = `${encodeURIComponent(hosting.owner)}/${encodeURIComponent(hosting.repo)}`;
    // With a user name the token goes as the password of Basic sign-in, without one as a Bearer
    // token. GitHub gets the latter in any case.
    const user = provider === 'bitbucket' ? await tokens.bitbucketUser() : '';
    const { status, text, json } = await httpJsonRequest(
      address(place),
      {
        'User-Agent': `QAV-IDE/${version}`,
        Authorization: user ? basic(user, token) : `Bearer ${token}`,
        ...headers,
      },
      asks({ title, body, head, base }),
    );
    const answer = recordOf(json);
    // A good status is not enough: without JSON there is no link to give back, so that counts as
    // failed too.
    if (status < 200 || status > 299 || !json) {
      // A page for browsers, of a service that is down or a proxy, is no reason to read.
      const said = reasonOf(answer) || (isProbablyHtml(text) ? '' : text);
      throw new Refusal(said || `${name} API failed (${status})`);
    }
    const links = recordOf(answer.links);
    // GitHub's page is in `html_url`, Bitbucket's in `links.html.href`. A plain `url` comes last,
    // as GitHub has the address of its API there.
    const url = answer.html_url || recordOf(links.html).href || recordOf(links.self).href || answer.url;
    // `number` goes before `id`, since GitHub sends both and only the first is the one people see;
    // Bitbucket has just `id`. Where neither is there, `Number` gives NaN, which becomes null.
    return {
      provider,
      url: String(url ?? ''),
      number: Number(answer.number ?? answer.id) || null,
      title: String(answer.title || title),
    };
  });
}

/**
 * Joins the general message with the single reasons: "No" and { field: 'head', code: 'invalid' }
 * give "No: head invalid". Bitbucket's form counts only where both are missing, and an empty
 * result lets the caller fall back to the text or the status.
 */
function reasonOf(answer: JsonObject): string {
  const errors = Array.isArray(answer.errors) ? answer.errors : [];
  // A branch that was never pushed is told as { field: 'head', code: 'invalid' }.
  const reasons = errors
    .map(recordOf)
    .map(({ message, field, code }) => message || (field && `${field} ${code}`));
  // An entry with neither message nor field is dropped here: "a", {} and "b" become "a; b".
  const several = reasons.filter(Boolean).join('; ');
  const bitbucket = recordOf(answer.error).message || answer.detail;
  return [answer.message, several].filter(Boolean).join(': ') || String(bitbucket || '');
}

/**
 * A status that tells of an error does not throw here, because the caller needs the text to find
 * the reason.
 */
async function httpJsonRequest(url: string, headers: Record<string, string>, body: unknown) {
  const answer = await fetchFollowing(new URL(url), {
    method: 'POST',
    headers: { Accept: 'application/json', 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(PATIENCE_MS),
  }).catch((error) => {
    throw error.name === 'TimeoutError' ? new Refusal('Request timed out') : error;
  });
  // A body can be read only once, so it is taken as text and parsed from there; the caller needs
  // both.
  const text = await answer.text();
  return { status: answer.status, text, json: parseJson(text) };
}
