/*
 * Sends pull request questions through a host that runs in the test's own process, with `fetch`
 * replaced, so that both what goes out and what is made of the answer can be checked. The helper
 * sets up a repository with one remote, registers the handler with made-up tokens, opens the
 * folder in a window, and hands back that window's interface along with a view of the calls
 * recorded. Two tests follow a success at each service, and a table goes through failed answers
 * and a remote that belongs to neither.
 */
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';

// The replaced `fetch` is global and would otherwise still answer in the next test.
afterEach(() => vi.unstubAllGlobals());

/** A folder on the branch "side" whose remote is at `address`; the service gives `answer`. */
async function openFolder(address: string, status: number, answer: unknown, user = '') {
  const host = await openHost({ files: { 'shop/a.txt': 'one' } });
  const folderPath = join(host.home.folder, 'shop');
  const git = gitAt(folderPath);
  // No request here names a `head`, so the handler has to find "side" in the repository itself,
  // though nothing is committed yet.
  git('init', '-q', '-b', 'side');
  git('remote', 'add', 'origin', address);
  // There is no keychain here.
  const { registerPullRequests } = await import('./pull-requests.ts');
  const tokens = {
    token: async () => 't0ken',
    bitbucketUser: async () => user,
    environmentFor: async () => ({}),
    enter() {},
    forget() {},
  };
  registerPullRequests(host.bridge, tokens, '1.2.3');
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath });
  const service = vi.fn(async (_url: string, _request: RequestInit) => Response.json(answer, { status }));
  vi.stubGlobal('fetch', service);
  // The host may have a question of its own to the network.
  const sent = () =>
    service.mock.calls.flatMap(([url, { headers, body }]) =>
      url.startsWith('https://api.') ? { url, headers, body: JSON.parse(String(body)) } : [],
    );
  // `sent` reads the recorded calls anew each time, so a test can ask before and after a request.
  return { ide: desktopIDE, sent };
}

/**
 * The dot within the name has to survive while ".git" at the end goes: the path asked for below is
 * "ada/book.shop".
 */
const GITHUB = 'git@github.com:ada/book.shop.git';

test('GitHub is asked for the current branch, and its link comes back', async () => {
  const made = { html_url: 'https://github.com/ada/book.shop/pull/7', number: 7, title: 'Prices' };
  const { ide, sent } = await openFolder(GITHUB, 201, made);
  // The current branch becomes the head and equals the base, so this is refused before anything is
  // sent.
  expect(await ide.gitCreatePr({ title: 'Prices', base: 'side' })).toMatchObject({
    message: 'Head and base branches must be different',
  });
  expect(sent()).toEqual([]);
  // Spaces around the title are cut, and a body of nothing but spaces counts as none.
  expect(await ide.gitCreatePr({ title: ' Prices ', base: 'main', body: ' ' })).toEqual({
    ok: true,
    provider: 'github',
    url: made.html_url,
    number: 7,
    title: 'Prices',
  });
  const [asked] = sent();
  expect(asked).toMatchObject({
    url: 'https://api.github.com/repos/ada/book.shop/pulls',
    headers: { Authorization: 'Bearer t0ken', 'User-Agent': 'QAV-IDE/1.2.3' },
    body: { title: 'Prices', head: 'side', base: 'main' },
  });
  // `toMatchObject` passes over properties it was not given, so the missing one needs a check of
  // its own.
  expect(asked!.body).not.toHaveProperty('body');
});

test('Bitbucket gets the user name too, where there is one', async () => {
  const links = { html: { href: 'https://bitbucket.org/ada/shop/pull-requests/3' } };
  const { ide, sent } = await openFolder('https://bitbucket.org/ada/shop.git', 201, { id: 3, links }, 'ada');
  expect(await ide.gitCreatePr({ title: 'Prices', base: 'main', body: 'Cents' })).toMatchObject({
    url: links.html.href,
    number: 3,
  });
  const [asked] = sent();
  expect(asked).toMatchObject({
    url: 'https://api.bitbucket.org/2.0/repositories/ada/shop/pullrequests',
    headers: { Authorization: `Basic ${btoa('ada:t0ken')}` },
    body: {
      description: 'Cents',
      source: { branch: { name: 'side' } },
      destination: { branch: { name: 'main' } },
    },
  });
});

test.each([
  [GITHUB, { message: 'Validation Failed', errors: [{ message: 'Exists' }] }, 'Validation Failed: Exists'],
  [GITHUB, { message: 'No', errors: [{ field: 'head', code: 'invalid' }] }, 'No: head invalid'],
  [GITHUB, { message: '', errors: [{ message: 'a' }, {}, { message: 'b' }] }, 'a; b'],
  [GITHUB, '<html><head><title>Sorry</title>', 'GitHub API failed (422)'],
  ['https://bitbucket.org/ada/shop', { error: { message: 'No such branch' } }, 'No such branch'],
  [
    'https://git.example.org/ada/shop',
    {},
    'Remote must be GitHub or Bitbucket (cloud) to create a PR from QAV',
  ],
])('%s answering %j is told as "%s"', async (address, answer, message) => {
  // Each row is served with status 422, which shows in the message only where the answer gives no
  // reason to tell.
  const { ide } = await openFolder(address, 422, answer);
  expect(await ide.gitCreatePr({ title: 'Prices', base: 'main' })).toMatchObject({ ok: false, message });
});
