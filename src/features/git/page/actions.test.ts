/*
 * Runs the steps of the git panel against real repositories on disk and judges them mostly by what
 * git then reports of its index and log. Each test makes its repositories, opens a window, and
 * opens the folder in the host before the page adopts it. That order matters, as a step compares
 * the folder it was pressed in with the one the host has open. The tests go from unsaved text,
 * through the queue of steps, to a change of folder while a step waits.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';

test('what was typed into a file is staged with it, and what could not be saved holds the step back', async () => {
  const host = await openHost({
    files: { 'shop/docs/a.txt': 'one\n', 'shop/b.txt': 'one\n', 'shop/c.txt': 'one\n' },
  });
  const root = join(host.home.folder, 'shop');
  const git = gitAt(root);
  git('init', '-q');
  // Only c.txt is committed. Git therefore does not list it as changed, while the other two are
  // new.
  git('add', 'c.txt');
  git('commit', '-qm', 'c');
  const { desktopIDE, actions, documents, folder, state } = await host.openWindow(async () => ({
    actions: { ...(await import('./actions.ts')), ...(await import('./act.ts')) },
    state: await import('./state.ts'),
    documents: await import('../../editor/page/documents.ts'),
    folder: await import('../../workspace/page/folder.ts'),
  }));
  await desktopIDE.openWorkspace({ folderPath: root });
  await folder.adoptFolder(root);
  await state.refreshGitStatus();
  const a = (await documents.openFileByPath(join(root, 'docs/a.txt')))!;
  a.replace('typed\n');
  // Git lists a wholly new folder by its name with a slash. `saveTyped` cuts the slash off and
  // finds docs/a.txt within the folder.
  await actions.stage({ status: '??', filePath: 'docs/' });
  expect(git('show', ':docs/a.txt')).toBe('typed\n');

  const c = (await documents.openFileByPath(join(root, 'c.txt')))!;
  c.replace('not listed, not done\n');
  await actions.stageAll();
  // c.txt has changed in the editor alone, so it is not in the list: it stays unsaved, and the
  // index keeps the committed text.
  expect([c.isDirty, git('show', ':c.txt'), git('show', ':b.txt')]).toEqual([true, 'one\n', 'one\n']);

  const b = (await documents.openFileByPath(join(root, 'b.txt')))!;
  b.replace('mine\n');
  // The file changes on disk beneath the open document, so saving fails and `stageAll` returns
  // before it asks the host. The index keeps "one", neither "mine" nor "theirs".
  host.home.write('shop/b.txt', 'theirs\n');
  await actions.stageAll();
  expect(git('show', ':b.txt')).toBe('one\n');
});

test('steps that are pressed while git works follow one another, each once, and none follows a failed one', async () => {
  const host = await openHost({ files: { '.gitconfig': '[user]\nname = Ada\nemail = ada@example.org\n' } });
  for (const name of ['a', 'b', 'c']) host.home.write(`shop/${name}.txt`, name);
  const root = join(host.home.folder, 'shop');
  const git = gitAt(root);
  git('init', '-q');
  const { desktopIDE, actions, folder, state, status } = await host.openWindow(async () => ({
    actions: { ...(await import('./actions.ts')), ...(await import('./act.ts')) },
    state: await import('./state.ts'),
    folder: await import('../../workspace/page/folder.ts'),
    status: await import('../../status/page/status.ts'),
  }));
  await desktopIDE.openWorkspace({ folderPath: root });
  await folder.adoptFolder(root);
  await state.refreshGitStatus();
  const { stage, commit, commitMessage, writeCommitMessage, act } = actions;
  writeCommitMessage('Begin');
  const file = (name: string) => ({ status: '??', filePath: `${name}.txt` });
  // Both commits read the message at once, before the next line changes it. The second has the
  // same words as the first, which still waits, so `act` turns it away.
  const steps = [stage(file('a')), stage(file('b')), commit(), commit()];
  writeCommitMessage('Begin the next');
  await Promise.all(steps);
  // "Begin the next" begins with the committed "Begin"; that is cut off, and "the next" stays as
  // the draft.
  expect(commitMessage.peek()).toBe('the next');
  expect(git('show', '--name-only', '--format=%s')).toBe('Begin\n\na.txt\nb.txt\n');
  const fails = act({ done: '', failed: 'Switch failed' }, async () => ({ ok: false, message: 'no' }));
  await Promise.all([fails, stage(file('c'))]);
  expect(git('diff', '--cached', '--name-only')).toBe('');
  // A failed step leaves the queue when it ends, so the same press works now.
  await stage(file('c'));
  expect(git('diff', '--cached', '--name-only')).toBe('c.txt\n');

  let arrive = () => {};
  const server = new Promise<void>((resolve) => (arrive = resolve));
  const fetching = { only: 'server', doing: 'Fetching…', done: '', failed: '' } as const;
  const fetch = act(fetching, () => server.then(() => ({ ok: true })));
  // A commit has to do with files only and does not wait for a step that is only about the server.
  // Otherwise this line would never end, as `arrive` is called further down.
  await commit();
  expect(git('log', '-1', '--format=%s'), 'without the server').toBe('the next\n');
  expect(await actions.stillAtWork(), 'as the window closes').toEqual([
    `Git is still at work: ${fetching.doing}`,
  ]);
  // Names no `only`, so it waits for everything before it, the fetch included.
  const merge = act({ done: 'Merged', failed: '' }, async () => ({ ok: true }));
  await expect.poll(() => status.statusText.peek()).toBe('Fetching… Your next step waits for that.');
  arrive();
  await Promise.all([fetch, merge]);
  expect(status.statusText.peek()).toBe('Merged');
  const doubt = { title: 'Sure?', message: '', confirmLabel: 'OK' };
  // Not awaited, as nobody answers the question. The step stays in the queue, but git's part is
  // over and `atWork` is back at 0, so closing the window would cut nothing short.
  void act({ done: '', failed: '' }, async () => ({ ok: false, doubt }));
  expect(await actions.stillAtWork(), 'while it waits for an answer').toEqual([]);
});

test('a step that waits for its turn does nothing in the folder that somebody opens meanwhile', async () => {
  const host = await openHost({ files: { 'shop/a.txt': 'one\n', 'other/a.txt': 'one\n' } });
  const [shop, other] = ['shop', 'other'].map((name) => join(host.home.folder, name)) as [string, string];
  for (const root of [shop, other]) gitAt(root)('init', '-q');
  const { desktopIDE, actions, folder, state } = await host.openWindow(async () => ({
    actions: { ...(await import('./actions.ts')), ...(await import('./act.ts')) },
    state: await import('./state.ts'),
    folder: await import('../../workspace/page/folder.ts'),
  }));
  await desktopIDE.openWorkspace({ folderPath: shop });
  await folder.adoptFolder(shop);
  // The step itself opens the other folder in the host. `stageAll` was pressed in shop, finds
  // another folder when its turn comes, and stages in neither.
  const first = actions.act({ done: '', failed: '' }, () => desktopIDE.openWorkspace({ folderPath: other }));
  await Promise.all([first, actions.stageAll()]);
  await state.refreshGitStatus();
  expect([gitAt(shop)('ls-files'), gitAt(other)('ls-files')]).toEqual(['', '']);
});
