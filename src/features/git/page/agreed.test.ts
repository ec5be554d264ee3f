/** Who agrees that something is lost has seen what: nothing else goes with it. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { eventually } from '../../../../test/eventually.ts';
import { gitAt } from '../../../../test/git.ts';
import { button, openWorkbench, says, type Workbench } from '../../../../test/workbench.ts';

let app: Workbench;
// One workbench serves all the tests here, so each makes repositories under names of its own.
beforeAll(async () => {
  app = await openWorkbench();
  app.home.write('.gitconfig', '[user]\nname = Ada\nemail = ada@example.com');
});
afterAll(() => app?.close());
beforeEach(async () => (await import('../../workbench/page/layout.ts')).showSection('git'));

async function open(folderPath: string): Promise<void> {
  await app.desktopIDE.openWorkspace({ folderPath });
  const { folder } = await import('../../workspace/page/folder.ts');
  // The page follows the host with a delay. A button pressed before that would carry the former
  // folder, and its step would be refused.
  await eventually(() => folder.peek() === folderPath, folderPath);
}

/** A repository in which both sides have changed two files, and one of them is settled. */
function merging(name: string) {
  const root = join(app.home.folder, name);
  const write = (text: string, ...files: string[]) => {
    for (const file of files) app.home.write(`${name}/${file}`, `${text}\n`);
  };
  write('one', 'a.txt', 'b.txt', 'c.txt');
  const git = gitAt(root);
  // With -a a commit takes changed files that git knows already. The first one therefore needs the
  // `add` before it.
  const commit = () => git('commit', '-qam', 'x');
  git('init', '-q', '-b', 'main');
  git('add', '.');
  commit();
  git('switch', '-qc', 'other');
  write('theirs', 'a.txt', 'b.txt');
  commit();
  git('switch', '-q', 'main');
  write('ours', 'a.txt', 'b.txt');
  commit();
  // Git ends with an error when a merge stops at conflicts. This makes sure that it did stop, as
  // the tests would otherwise have nothing to abort.
  expect(() => git('merge', 'other')).toThrow();
  // Written but not staged: git still holds a.txt to be in conflict, though its marks are gone.
  // b.txt keeps them.
  write('settled', 'a.txt');
  return {
    root,
    git,
    write,
    read: (file: string) => readFileSync(join(root, file), 'utf8'),
    // Git keeps this file while a merge is under way and removes it when the merge is committed or
    // aborted.
    isMerging: () => existsSync(join(root, '.git/MERGE_HEAD')),
  };
}

test('what was settled while the question stood is named before a merge is taken back', async () => {
  const { root, write, read, isMerging } = merging('shop');
  await open(root);
  await button('Abort').click();
  await says('What has been changed in a.txt since');
  write('hours of work', 'b.txt');
  // The button in the panel bears the same word, so the last one is that of the question.
  await button('Abort').last().click();
  // A yes carries the message it was given for. b.txt has changed since, the message is no longer
  // the same, and so the question comes again with both names.
  await says('What has been changed in a.txt and b.txt since');
  await button('Cancel').click();
  await says('Not done, and nothing is lost');
  expect(read('b.txt')).toBe('hours of work\n');
  // The earlier yes does not outlast its step: a new press begins without one and asks again.
  await button('Abort').click();
  await says('What has been changed in a.txt and b.txt since');
  await button('Abort').last().click();
  await eventually(() => !isMerging(), 'the end of the merge');
});

test('a question about a folder goes with it: a yes would count for the next one', async () => {
  // Both repositories have the same files in the same state, so the question reads alike in each.
  // Its text alone could not tell for which folder a yes was meant.
  const first = merging('first');
  const second = merging('second');
  await open(first.root);
  await button('Abort').click();
  await says('What has been changed in a.txt since');
  await open(second.root);
  await eventually(() => !document.querySelector('.dialog-message'), 'the end of the question');
  expect([first.isMerging(), second.isMerging()]).toEqual([true, true]);
  // It is asked anew there.
  await button('Abort').click();
  await says('What has been changed in a.txt since');
  await button('Abort').last().click();
  await eventually(() => !second.isMerging(), 'the end of the merge');
  expect(first.isMerging()).toBe(true);
});

test('a side is taken at once, also while a push waits for its server: hours later the file may be another one', async () => {
  const { root, read } = merging('slow');
  await open(root);
  const { act } = await import('./act.ts');
  let arrive = () => {};
  const server = new Promise<void>((resolve) => (arrive = resolve));
  const pushing = act({ only: 'server', doing: 'Pushing…', done: '', failed: '' }, () =>
    server.then(() => ({ ok: true })),
  );
  await button('Theirs').last().click();
  // Their text must arrive while the push is still held back, as `arrive` comes after this line.
  await eventually(() => read('b.txt') === 'theirs\n', 'their text');
  arrive();
  // The queue is shared with the next test, which should not find this step still waiting in it.
  await pushing;
});

test('a push that waits for its server takes none of the commits that one makes by then', async () => {
  const { root, git } = merging('later');
  git('merge', '--abort');
  git('init', '-q', '--bare', '../hub.git');
  git('remote', 'add', 'origin', '../hub.git');
  const published = () => gitAt(join(app.home.folder, 'hub.git'))('log', '-1', '--format=%s', 'main');
  await open(root);
  const { act } = await import('./act.ts');
  // Holds the queue with a fetch, presses Push behind it, and runs `meanwhile` before the push
  // gets its turn.
  const push = async (meanwhile: () => void) => {
    let arrive = () => {};
    const server = new Promise<void>((resolve) => (arrive = resolve));
    void act({ only: 'server', doing: 'Fetching…', done: '', failed: '' }, () =>
      server.then(() => ({ ok: true })),
    );
    await button('Push').click();
    await says('Your next step waits for that');
    // By then the host has told the push where the branch stands.
    for (let times = 0; times < 2; times++) await app.desktopIDE.getGitBranches();
    meanwhile();
    arrive();
  };
  await push(() => git('commit', '-q', '--allow-empty', '-m', 'Salaries'));
  await says('Pushed main to origin');
  // The commit "Salaries" was made after the press. What goes out is the commit at which main
  // stood then, "x".
  expect(published()).toBe('x\n');
  // Amending replaces "Salaries", at which main stood when Push was pressed. That commit is no
  // longer part of the branch, so the push is refused and the hub stays at "x".
  await push(() => git('commit', '-q', '--amend', '--allow-empty', '-m', 'No salaries'));
  await says('main has been rewritten since you pressed');
  expect(published()).toBe('x\n');
  // This press starts from the rewritten branch. The hub still stands at "x", on which the new
  // commit builds, so nothing there has to be overwritten.
  await button('Push').click();
  await eventually(() => published() === 'No salaries\n', 'the rest');
});
