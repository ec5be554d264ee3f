/** Servers that want to know who asks, and one that would like to know what others are told. */
import { createReadStream, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { COMPANY } from '../../../../test/certificate.ts';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import type { MayAsk } from '../../consent/channels.ts';

/**
 * The name and email let the test commit, `main` is the branch that a later test switches back to,
 * and with `sslVerify` off git takes the certificate of the local servers unchecked.
 */
const GIT = `[user]
	name = Ada
	email = ada@example.com
[init]
	defaultBranch = main
[http]
	sslVerify = false
`;
/**
 * Quotes of both kinds, a space and a "$": a shell that read the password as code anywhere on its
 * way to git would change it, and the server would answer 401.
 */
const ADA = { username: 'ada', password: `it's "5 $HOME` };
const signedIn = `Basic ${Buffer.from(`${ADA.username}:${ADA.password}`).toString('base64')}`;

/**
 * Filled by `serve`, so that a test which fails halfway still has its servers closed.
 */
const ends: (() => void)[] = [];
afterAll(() => {
  for (const end of ends) end();
});

/** Serves the files of a folder to Ada, or to everybody; what it has of "/moved/" is elsewhere. */
async function serve(folder: string, { isOpen = false, elsewhere = '' } = {}) {
  // What came in the authorization header, one entry for each distinct value. A request without
  // that header leaves `undefined`, which tells "asked without a sign-in" from "never asked".
  const heard = new Set<string | undefined>();
  const server = createServer(COMPANY, ({ url = '', headers }, response) => {
    heard.add(headers.authorization);
    // Git asks for "info/refs?service=git-upload-pack", while the file on disk is "info/refs":
    // with the query left on, nothing would be found.
    const path = join(folder, url.replace(/\?.*/, ''));
    // Comes before the check of the sign-in, so the old place sends everybody on without asking
    // who they are. "/moved/shop.git/info/refs" becomes `elsewhere` plus "/shop.git/info/refs",
    // with its query kept.
    if (url.startsWith('/moved/')) {
      response.writeHead(301, { location: elsewhere + url.slice('/moved'.length) }).end();
    } else if (!isOpen && headers.authorization !== signedIn) {
      // Git sends no sign-in of its own accord: this answer is what makes it look for one and ask
      // again.
      response.writeHead(401, { 'www-authenticate': 'Basic' }).end();
    } else if (existsSync(path)) createReadStream(path).pipe(response);
    else response.writeHead(404).end();
  });
  // Port 0 has the system choose a free one, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  ends.push(() => server.close());
  return { heard, address: `https://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

async function openServers() {
  const host = await openHost({ files: { '.gitconfig': GIT, 'shop/a.txt': 'one\n', 'part/p.txt': 'one\n' } });
  const { folder } = host.home;
  const git = (at: string, ...args: string[]) => gitAt(join(folder, at), host.home.env)(...args);
  const publish = (name: string) => {
    git('.', 'clone', '-q', '--bare', name, `hub/${name}.git`);
    // The server hands out plain files and runs no git, so the lists of refs and packs that a
    // client needs must lie there as files. They tell of the moment of publishing: later commits
    // would need another call.
    git(`hub/${name}.git`, 'update-server-info');
  };
  for (const name of ['shop', 'part']) {
    git(name, 'init', '-q');
    git(name, 'add', '.');
    git(name, 'commit', '-qm', 'Begin');
  }
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  return { ide, git, publish, folder, hub: join(folder, 'hub') };
}

test('what somebody signs in with goes to no server that theirs sends git on to', async () => {
  const { ide, publish, folder, hub } = await openServers();
  publish('shop');
  // Open to everybody, so the second clone succeeds without a sign-in and the test turns only on
  // what this server was told.
  const other = await serve(hub, { isOpen: true });
  const own = await serve(hub, { elsewhere: other.address });
  const clone = (path: string, destinationName: string) =>
    ide.cloneRepo({
      repoUrl: own.address + path,
      targetParent: folder,
      destinationName,
      authUsername: ADA.username,
      authPassword: ADA.password,
    });
  expect(await clone('/shop.git', 'first')).toMatchObject({ ok: true });
  // Shows that the sign-in does get used at its own server. Without this, the last expectation
  // would also hold if it were never sent at all.
  expect(own.heard).toContain(signedIn);
  expect(await clone('/moved/shop.git', 'second')).toMatchObject({ ok: true });
  // Exactly one entry, `undefined`: this server was asked, and no request carried a sign-in.
  expect([...other.heard]).toEqual([undefined]);
});

test('where a repository has moved, its new server is the one to sign in at', async () => {
  const { ide, git, publish, hub, folder } = await openServers();
  publish('shop');
  const now = await serve(hub);
  const before = await serve(hub, { elsewhere: now.address });
  await ide.openWorkspace({ folderPath: join(folder, 'shop') });
  // Some services give addresses with one's name in them.
  for (const address of [now.address.replace('//', '//ada@'), `${before.address}/moved`]) {
    git('shop', 'config', 'remote.origin.url', `${address}/shop.git`);
    expect(await ide.gitFetch({})).toMatchObject({ ok: false, signInAt: now.address });
  }
  await ide.gitSignIn({ address: now.address, ...ADA });
  // The remote is still the one from the loop's last round, so this fetch starts at the old server
  // and signs in at the new one.
  expect(await ide.gitFetch({})).toMatchObject({ ok: true });
});

test('another branch brings what it needs from a server where somebody has signed in', async () => {
  const { ide, git, publish, hub, folder } = await openServers();
  publish('part');
  const { address } = await serve(hub);
  await ide.openWorkspace({ folderPath: join(folder, 'shop') });
  await ide.gitSignIn({ address, ...ADA });
  git('shop', 'remote', 'add', 'origin', `${address}/shop.git`);
  git('shop', 'switch', '-qc', 'next');
  for (const [key, value] of [
    ['path', 'part'],
    ['url', `${address}/part.git`],
  ] as const) {
    // Written by hand, as is the entry in the index below: "git submodule add" would clone the
    // part already, and nothing would be left to bring.
    git('shop', 'config', '--file', '.gitmodules', `submodule.part.${key}`, value);
  }
  git('shop', 'add', '.gitmodules');
  const commit = git('part', 'rev-parse', 'HEAD').toString().trim();
  // Mode 160000 records a commit of another repository in place of a file. It has to be one that
  // the published copy of the part holds.
  git('shop', 'update-index', '--add', '--cacheinfo', `160000,${commit},part`);
  git('shop', 'commit', '-qm', 'Add the part');
  // `main` has no .gitmodules, so `states` finds no submodules before the switch and "-" for the
  // part after it: that is how `withSubmodules` knows one as new.
  git('shop', 'switch', '-q', 'main');
  expect(await ide.gitSwitchBranch({ name: 'next' })).toMatchObject({ ok: true });
  expect(existsSync(join(folder, 'shop/part/p.txt'))).toBe(true);
});

test('no hook and nothing that one starts finds in its environment what somebody has signed in with', async () => {
  const { ide, git, folder } = await openServers();
  await ide.openWorkspace({ folderPath: join(folder, 'shop') });
  // Nothing here connects to this host. One known origin is enough for `signedIn` to give git
  // variables instead of an empty object.
  await ide.gitSignIn({ address: 'https://github.com', ...ADA });
  git('shop', 'branch', 'next');
  // Git runs this hook after a switch even where both branches stand at the same commit, but
  // passes over it unless it is executable.
  writeFileSync(join(folder, 'shop/.git/hooks/post-checkout'), '#!/bin/sh\nenv > seen\n', { mode: 0o755 });
  // The folder's own hook has to be allowed first: this call brings back what to ask the person,
  // and the same call succeeds once that is allowed.
  const { asks } = (await ide.gitSwitchBranch({ name: 'next' })) as MayAsk;
  await ide.allowPrograms(asks!);
  expect(await ide.gitSwitchBranch({ name: 'next' })).toMatchObject({ ok: true });
  const seen = readFileSync(join(folder, 'shop/seen'), 'utf8');
  // Proves that the hook ran and wrote its environment down; otherwise the missing password would
  // mean nothing.
  expect(seen).toContain('PATH=');
  expect(seen).not.toContain(ADA.password);
});
