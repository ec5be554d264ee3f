/*
 * Drives the Git section of one opened workbench as a person would, by labels, buttons and list
 * options, and then checks the result with git itself in the same folder. The platform and the
 * workbench are started once and shared, so the tests run against the same home folder and mostly
 * keep apart by working in folders of different names. Before each test the git identity is
 * written anew and the Git section is shown. Changes made by git or on disk behind the page's back
 * are part of what is tested: the page has to notice them, which is why the checks wait for texts
 * or poll.
 */
import { chmodSync, existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { held, json } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { eventually } from '../../../../test/eventually.ts';
import { gitAt } from '../../../../test/git.ts';
import { openWorkbench, type Workbench } from '../../../../test/workbench.ts';
import { gitChannels } from '../channels.ts';

let platform: Platform;
let app: Workbench;
beforeAll(async () => {
  // The platform comes first, since the workbench is opened against it.
  platform = await startPlatform();
  // These folders begin without a repository; the tests that open them create one, by button or by
  // git.
  app = await openWorkbench({
    platform,
    files: {
      'shop/a.txt': 'one\n',
      'new/a.txt': 'one\n',
      'all/web/a.txt': 'one\n',
    },
  });
});
// The workbench closes before the platform it was opened with. If opening it failed, app is still
// undefined, and the question mark lets the platform be closed all the same.
afterAll(async () => {
  await app?.close();
  await platform.close();
});
/**
 * The layout module is imported at the call, so this import loads nothing of the page before the
 * workbench has been opened.
 */
const show = async (section: 'explorer' | 'git') =>
  (await import('../../workbench/page/layout.ts')).showSection(section);
// The first test replaces this identity with one that has no name, so it is written again each
// time. Returning the promise makes vitest wait for it before the test starts.
beforeEach(() => {
  app.home.write('.gitconfig', '[user]\nname = Ada\nemail = ada@example.com');
  return show('git');
});

test('somebody who has never committed on this machine is asked for their name', async () => {
  const { home, page, desktopIDE } = app;
  const root = join(home.folder, 'new');
  const git = gitAt(root);
  // With useConfigOnly git refuses to make up a name and address from the login and the host.
  // Without it the commit could succeed on some machines and nobody would be asked.
  home.write('.gitconfig', '[user]\nuseConfigOnly = true');
  await desktopIDE.openWorkspace({ folderPath: root });
  // What is written before there is a repository is for its first commit.
  await page.getByLabel('Commit message').fill('Begin');
  await page.getByRole('button', { name: 'Init Repo' }).click();
  await page.getByRole('option', { name: 'a.txt, Untracked, not staged' }).waitFor();
  // Nothing is staged yet, so this first press must end in a hint and leave the message as it is.
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  await page.getByText('Nothing is staged').first().waitFor();
  await page.getByRole('button', { name: 'Stage All' }).click();
  await page.getByRole('option', { name: 'a.txt, Added, staged' }).waitFor();
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  // Name and address are asked for one after the other. The commit then goes on by itself: Commit
  // is not pressed again after the last answer.
  await page.getByLabel('Your name').fill('Ada');
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByLabel('Your e-mail address').fill('ada@example.com');
  await page.getByRole('button', { name: 'OK', exact: true }).click();
  await page.getByText('No changed files').waitFor();
  // Both answers have reached the commit, and so has the message typed before Init Repo was
  // pressed.
  expect(git('log', '-1', '--format=%an %ae %s')).toBe('Ada ada@example.com Begin\n');
});

test('a folder of several repositories leads to each of them', async () => {
  const { home, page, desktopIDE } = app;
  // This folder holds a file but no repository, so it must not be offered below.
  home.write('both/notes/a.txt', '');
  for (const name of ['api', 'web']) {
    home.write(`both/${name}/${name}.txt`, '');
    // Each of the two is a repository of its own, while the folder around them is none.
    gitAt(join(home.folder, 'both', name))('init', '-q');
  }
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'both') });
  await page.getByText('Not a Git repo — open one of these').waitFor();
  // A count does not wait, so it is taken after the hint has appeared. Before that, zero would
  // prove nothing.
  expect(await page.getByRole('button', { name: 'notes', exact: true }).count()).toBe(0);
  await page.getByRole('button', { name: 'web', exact: true }).click();
  await page.getByRole('option', { name: 'web.txt, Untracked, not staged' }).waitFor();
});

test('a person sees what has changed, stages it and commits it', async () => {
  const { home, page, desktopIDE } = app;
  const root = join(home.folder, 'shop');
  const git = gitAt(root);
  await desktopIDE.openWorkspace({ folderPath: root });
  await page.getByRole('button', { name: 'Init Repo' }).click();
  await page.getByText('Git repository initialized').waitFor();
  await page.getByRole('option', { name: 'a.txt, Untracked, not staged' }).waitFor();

  // Without a message the press commits nothing and puts the keyboard into the empty field.
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  expect(document.activeElement?.id, 'where the message is missing').toBe('gitCommitMessage');
  await page.getByLabel('Commit message').fill('Add the list');
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  // Now the message is there but nothing is staged, which is the second reason to refuse.
  await page.getByText('Nothing is staged').first().waitFor();
  await page.getByRole('button', { name: 'Stage All' }).click();
  await page.getByRole('option', { name: 'a.txt, Added, staged' }).waitFor();
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  await page.getByText('No changed files').waitFor();
  // The message is used up by the commit, so the next one starts from an empty field.
  expect(await page.getByLabel('Commit message').inputValue()).toBe('');
  // This reads the file as committed rather than the one on disk. For file contents git prints
  // just the text, and the format adds nothing.
  expect(git('show', '--format=%s', 'HEAD:a.txt')).toBe('one\n');

  writeFileSync(join(root, 'a.txt'), 'two\n');
  // Whatever stands in the editor's place gives way.
  await page.getByRole('button', { name: 'Suggestions and updates' }).click();
  // Something else is opened in the editor's place first, so that the difference has to replace
  // it.
  await page.getByRole('menuitem', { name: 'Open suggestions' }).click();
  await page.getByRole('region', { name: 'Editor Suggestions' }).waitFor();
  await page.getByRole('option', { name: 'a.txt, Modified, not staged' }).click();
  await page.getByRole('heading', { name: 'Git Diff - a.txt' }).waitFor();
  // Paths are relative to the repository, so the bare one lies beside the shop folder and serves
  // as origin without a network.
  git('init', '-q', '--bare', '../hub.git');
  git('remote', 'add', 'origin', '../hub.git');
  // The commit is made past the page, with -a to take the modified file along. The page has to
  // find out without a refresh being pressed.
  git('commit', '-qam', 'From a terminal');
  await page.getByText('From a terminal').waitFor();
  // Once committed, a.txt no longer differs, so its difference has nothing to show and must close.
  await eventually(async () => !(await page.getByText('Git Diff - a.txt').count()), 'the end of the diff');

  await page.getByRole('button', { name: 'Push', exact: true }).click();
  await page.getByText(/^Pushed \w+ to origin$/).waitFor();
  // The change is on disk but in no commit, so the next push has nothing to send, and the page
  // must say so.
  writeFileSync(join(root, 'a.txt'), 'three\n');
  await page.getByRole('option', { name: 'a.txt, Modified, not staged' }).waitFor();
  await page.getByRole('button', { name: 'Push', exact: true }).click();
  // Beside the button, until one has read it.
  await eventually(
    () => document.querySelector('[role="alert"]')?.textContent?.startsWith('Nothing pushed'),
    'why nothing was pushed',
  );

  // The address is typed but not set, and origin still leads to ../hub.git. Push must stop here
  // instead of quietly going to the old place.
  await page.getByLabel('Remote URL').fill('https://github.com/ada/private.git');
  await page.getByRole('button', { name: 'Push', exact: true }).click();
  await page.getByText('Not pushed: press “Set Remote” first').first().waitFor();
});

test('a commit names what it lacks because nobody has saved it', async () => {
  const { page } = app;
  const root = await app.openProject('unsaved', { 'a.txt': 'one\n', 'b.txt': 'one\n' });
  const git = gitAt(root);
  git('init', '-q');
  // Just a.txt is staged; b.txt stays untracked, with 'one' on disk.
  git('add', 'a.txt');
  const { openFileByPath } = await import('../../editor/page/documents.ts');
  await page.getByRole('button', { name: 'Git' }).click();
  await page.getByRole('option', { name: 'a.txt, Added, staged' }).waitFor();
  // This changes the text in the editor without saving it. The commit below therefore cannot hold
  // it, and its report has to name b.txt.
  (await openFileByPath(join(root, 'b.txt')))!.replace('two\n');
  await page.getByLabel('Commit message').fill('Begin');
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  await page.getByText('Commit created without b.txt: not saved yet').waitFor();

  // What is typed into a staged file goes there, and not into the commit.
  git('add', 'b.txt');
  // The line before has staged 'one' from the disk. The new text comes after that, so the index
  // and the editor now differ for b.txt.
  (await openFileByPath(join(root, 'b.txt')))!.replace('three\n');
  await page.getByRole('option', { name: 'b.txt, Added, staged' }).waitFor();
  await page.getByLabel('Commit message').fill('Go on');
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  await page.getByText('Commit created without what is new in b.txt: not staged yet').waitFor();
  // The commit holds what was staged, 'one', and neither of the texts typed since.
  expect(git('show', 'HEAD:b.txt')).toBe('one\n');
});

test('what has changed shows in one file after another, whatever is folded in the one before', async () => {
  const { page } = app;
  const lines = Array.from({ length: 20 }, (_, at) => `line ${at}\n`);
  const root = await app.openProject('two', { 'a.txt': lines.join(''), 'b.txt': 'one\ntwo\n' });
  const git = gitAt(root);
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Begin');
  // The change in a.txt is at its end and the one in b.txt at its beginning, so a fold carried
  // over from the first file would cover the change in the second.
  writeFileSync(join(root, 'a.txt'), `${lines.join('')}the last one\n`);
  writeFileSync(join(root, 'b.txt'), 'first\none\ntwo\n');
  await page.getByRole('button', { name: 'Git' }).click();
  await page.getByRole('option', { name: 'a.txt, Modified, not staged' }).click();
  // Of the 20 unchanged lines the last 3 stay visible beside the added one, which leaves 20 - 3 =
  // 17 folded.
  await page.getByRole('button', { name: '17 unchanged lines' }).waitFor();
  await page.getByRole('option', { name: 'b.txt, Modified, not staged' }).click();
  await page.getByRole('heading', { name: 'Git Diff - b.txt' }).waitFor();
  // The pattern is anchored, so it counts an element whose whole text is 'first'. Exactly one
  // means the line is drawn, neither hidden by a fold nor doubled.
  expect(await page.getByText(/^first$/).count()).toBe(1);
});

test('who writes a message goes on in it after a change of folder, not in a file', async () => {
  const { home, page, openProject } = app;
  // The repository is there before the project opens, so the message field can be used without
  // Init Repo.
  const open = async (name: string) => {
    home.write(`${name}/a.txt`, '');
    gitAt(join(home.folder, name))('init', '-q');
    await openProject(name);
  };
  await open('three');
  await page.getByLabel('Commit message').fill('Half a mess');
  // The element itself is kept, not its id. The comparison below then fails also if the field was
  // drawn anew and focused again.
  const field = document.activeElement;
  await open('four');
  await page.getByText('Repository ready').waitFor();
  expect(document.activeElement).toBe(field);
  // The keyboard stays but the words do not: the draft belongs to the folder it was written in.
  expect(await page.getByLabel('Commit message').inputValue()).toBe('');
});

/** A repository whose branch `side` has another text in these files than the current one. */
function makeConflict(root: string, ...names: readonly string[]) {
  const git = gitAt(root);
  // Writes the same text into all the named files and commits whatever lies in the folder, so
  // files that were there already get into the first commit as well.
  const commit = (text: string) => {
    for (const name of names) writeFileSync(join(root, name), text);
    git('add', '.');
    git('commit', '-qm', text);
  };
  // The branch is named here, so that the tests do not depend on which name git gives by default.
  git('init', '-q', '-b', 'main');
  commit('one\n');
  git('switch', '-qc', 'side');
  commit('theirs\n');
  git('switch', '-q', 'main');
  // Both branches have now replaced the same line, 'one' with 'theirs' and with 'ours', which git
  // cannot join. The merge itself is left to the caller, with main checked out.
  commit('ours\n');
  return git;
}

test('a message that the AI has written leaves the keyboard with who writes on elsewhere', async () => {
  const { page } = app;
  gitAt(await app.openProject('told', { 'a.txt': 'one\n' }))('init', '-q');
  await page.getByRole('option', { name: 'a.txt, Untracked, not staged' }).waitFor();
  const message = page.getByLabel('Commit message');
  // Each row holds what the AI answers, the field the person has moved to, and what the message
  // must be afterwards. An empty message is filled even while they are elsewhere; one with text is
  // then kept and the answer merely suggested; who has stayed gets the new text and the keyboard.
  for (const [subject, field, stands] of [
    ['Say hello', 'Remote URL', 'Say hello'],
    ['Say more', 'Remote URL', 'Say hello'],
    ['Say it all', undefined, 'Say it all'],
  ]) {
    // The answer is held back until it is released, which leaves time to move to another field
    // while it is being generated. It must be scripted before the button is pressed.
    const answer = held(json({ code: subject }));
    platform.script('sorvik/generate', answer);
    await page.getByRole('button', { name: 'Generate' }).click();
    if (field) await page.getByLabel(field).fill('h');
    // A click is enough: what they type next is for that place.
    if (field)
      await page
        .getByLabel(field)
        .evaluate((to) => to.dispatchEvent(new Event('pointerdown', { bubbles: true })));
    answer.release();
    // Only the second row has a field and a subject that differs from what stands, so it alone
    // expects 'Suggested: Say more'. The other two expect the note about a drafted message.
    await page
      .getByText(field && subject !== stands ? `Suggested: ${subject}` : /^Commit message drafted/)
      .waitFor();
    expect(await message.inputValue()).toBe(stands);
    // The message field has the keyboard in the last row, where no other field was named, and in
    // neither of the others.
    expect(document.activeElement?.id === 'gitCommitMessage', subject).toBe(!field);
  }
  // Who looks at a file meanwhile writes nothing there.
  const answer = held(json({ code: 'Say it well' }));
  platform.script('sorvik/generate', answer);
  await page.getByRole('button', { name: 'Generate' }).click();
  const files = page.getByRole('listbox', { name: 'Changed files' });
  // A list takes no text, so unlike in the second row above the answer replaces 'Say it all'. The
  // keyboard must still stay on the list.
  await files.evaluate((list) => {
    list.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    list.focus();
  });
  answer.release();
  await expect.poll(() => message.inputValue()).toBe('Say it well');
  expect(document.activeElement?.id).not.toBe('gitCommitMessage');

  // Nor does the workbench hear what they press in a page of the preview.
  await message.fill('');
  const later = held(json({ code: 'Say it again' }));
  platform.script('sorvik/generate', later);
  await page.getByRole('button', { name: 'Generate' }).click();
  // A frame has a document of its own, so key presses in it do not reach this one. All that can be
  // seen from here is that the frame has the focus.
  const preview = document.body.appendChild(document.createElement('iframe'));
  preview.focus();
  const left = vi.fn();
  // Listening begins after the frame has been focused, so a blur counted here means that the
  // arriving message took the keyboard away.
  preview.addEventListener('blur', left);
  later.release();
  await expect.poll(() => message.inputValue()).toBe('Say it again');
  expect(left).not.toHaveBeenCalled();
  // The document is shared with the tests that follow, so the frame must not stay in it.
  preview.remove();
});

test('a conflict above the open folder can be edited too, and is not settled while its marks stand there', async () => {
  const { home, page, desktopIDE } = app;
  const root = join(home.folder, 'all');
  const git = makeConflict(root, 'top.txt');
  // A merge that stops at a conflict ends with an error code, so the throw proves that the
  // conflict is there. Without it the rest would test nothing.
  expect(() => git('merge', '-q', 'side')).toThrow();
  // The open folder is a part of the repository, and top.txt lies above it. That is what makes
  // Open ask for the whole repository.
  await desktopIDE.openWorkspace({ folderPath: join(root, 'web') });
  await page.getByText('Repository ready · main · in all').waitFor();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByRole('heading', { name: 'Open the whole repository?' }).waitFor();
  // The button in the list of conflicts has the same name, so the last one is taken, which belongs
  // to the dialog.
  await page.getByRole('button', { name: 'Open', exact: true }).last().click();
  await page.getByRole('tab', { name: 'top.txt' }).waitFor();
  await page.getByRole('button', { name: 'Mark', exact: true }).click();
  await page.getByRole('heading', { name: 'Mark as resolved?' }).waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // Cancelling must leave the index alone: git still lists top.txt as unmerged.
  expect(git('ls-files', '--unmerged')).toContain('top.txt');
  // The message is empty, so Continue goes to git's own way of continuing and not through a
  // commit. Either way has to refuse while marks remain, and the Commit button is tried next.
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByText('Still 1 unresolved conflict file(s): top.txt').first().waitFor();
  await page.getByLabel('Commit message').fill('Both');
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  await page.getByText('Settle the conflicts first: top.txt').waitFor();
  await page.getByLabel('Commit message').fill('');

  // Who has edited them all away need not mark the file as well.
  writeFileSync(join(root, 'top.txt'), 'both\n');
  // Editing the file ends neither the merge nor the offer to continue it.
  await expect.poll(() => page.getByRole('button', { name: 'Continue' }).count()).toBe(1);
  await page.getByLabel('Commit message').fill('Take both');
  // It is for the merge also where somebody has looked into another folder meanwhile.
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'new') });
  // The other folder has no merge under way. Waiting for the button to go makes sure that its
  // return below is not just the old drawing.
  await expect.poll(() => page.getByRole('button', { name: 'Continue' }).count()).toBe(0);
  await desktopIDE.openWorkspace({ folderPath: root });
  await expect.poll(() => page.getByRole('button', { name: 'Continue' }).count()).toBe(1);
  // A text typed while the merge was under way is meant for it, so Continue commits with that text
  // instead of the one git has prepared.
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect.poll(() => git('log', '-1', '--format=%s')).toBe('Take both\n');
  // The file was neither staged nor marked here, yet the commit has the edited text.
  expect(git('show', 'HEAD:top.txt')).toBe('both\n');
});

test('who takes a side in one file after another need not wait for git', async () => {
  const { page } = app;
  const root = await app.openProject('quick', { 'a.txt': '' });
  const git = makeConflict(root, 'a.txt', 'b.txt', 'c.txt');
  expect(() => git('merge', '-q', 'side')).toThrow();
  await page.getByRole('listitem', { name: 'c.txt' }).waitFor();
  // The clicks follow each other without a pause, so the second and third come while the first is
  // still being worked on. None may get lost. The list found by the query is fixed and does not
  // shrink as rows disappear.
  for (const button of document.querySelectorAll<HTMLElement>('[data-tip="Take incoming branch version"]'))
    button.click();
  await expect.poll(() => git('ls-files', '--unmerged')).toBe('');
  // The colon with no commit before it reads the index, where c.txt now stands with the text of
  // the other branch.
  expect(git('show', ':c.txt')).toBe('theirs\n');
});

test('the marks of a conflict are seen also in a file whose tab was open before', async () => {
  const { page } = app;
  const root = await app.openProject('pulled', { 'a.txt': 'one\n', 'b.txt': '' });
  const git = makeConflict(root, 'a.txt');
  // On side b.txt gets a new text, while main deletes it further down. That gives a conflict
  // without marks in the file.
  git('switch', '-q', 'side');
  writeFileSync(join(root, 'b.txt'), 'theirs');
  git('commit', '-qam', 'b');
  git('switch', '-q', 'main');
  // Both files get their tabs before the merge, so the editor has read them without marks and has
  // to catch up later.
  await show('explorer');
  for (const name of ['a.txt', 'b.txt']) {
    await page.getByRole('treeitem', { name }).click();
    await page.getByRole('tab', { name }).waitFor();
  }
  git('rm', '-q', 'b.txt');
  git('commit', '-qm', 'without b');
  // Where git writes no marks, nobody has chosen a side by that.
  writeFileSync(join(root, '.git/info/attributes'), '*.lock -merge\n');
  // Each branch adds its own c.lock with its own name as text. The order matters: the loop ends on
  // main, from where the merge must start.
  for (const side of ['side', 'main']) {
    git('switch', '-q', side);
    writeFileSync(join(root, 'c.lock'), side);
    git('add', 'c.lock');
    git('commit', '-qm', 'c');
  }
  expect(() => git('merge', '-q', 'side')).toThrow();
  await page.getByRole('button', { name: 'Git' }).click();
  // In a merge, main is the current branch, and it was main that removed b.txt, so the note speaks
  // of here and not of the others.
  await page.getByText('deleted here').waitFor();
  await page.getByRole('button', { name: 'Mark', exact: true }).first().click();
  await page.getByRole('heading', { name: 'Mark as resolved?' }).waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();

  // A commit settles what has been edited as well.
  writeFileSync(join(root, 'a.txt'), 'both\n');
  // Whether a file stays that one side has deleted, nobody has said yet.
  await page.getByRole('button', { name: 'Continue' }).click();
  // Of three conflicts a.txt no longer counts, since its marks have been edited away. The other
  // two never had marks, so their absence decides nothing.
  await page.getByText('Still 2 unresolved conflict file(s): b.txt and c.lock').first().waitFor();
  // Now both are decided: b.txt goes by being deleted, and c.lock stays as it is by being staged.
  rmSync(join(root, 'b.txt'));
  git('add', 'c.lock');
  await page.getByLabel('Commit message').fill('Take both');
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  // After the subject come the short hashes of the parents. Two of them show that this is a merge
  // commit and not an ordinary one.
  await expect.poll(() => git('log', '-1', '--format=%s %p')).toMatch(/^Take both \w+ \w+\n$/);
});

test('a person is asked before a hook starts, and told why nothing was done after a no', async () => {
  const { home, page, desktopIDE } = app;
  const root = join(home.folder, 'hooks');
  // The hook is there before git init, which keeps what it finds in .git. It leaves a file behind,
  // so that one can see afterwards whether it ran.
  const hook = home.write('hooks/.git/hooks/post-commit', '#!/bin/sh\necho ran >mark\n');
  // Git passes over a hook that is not executable, and then there would be nothing to ask about.
  chmodSync(hook, 0o755);
  for (const line of ['init -q', 'config user.name Ada', 'config user.email ada@example.com']) {
    gitAt(root)(...line.split(' '));
  }
  await desktopIDE.openWorkspace({ folderPath: root });
  await page.getByText('No changed files').waitFor();
  writeFileSync(join(root, 'a.txt'), 'one\n');
  await page.getByRole('option', { name: 'a.txt, Untracked, not staged' }).waitFor();
  const stage = page.getByRole('button', { name: 'Stage All' });
  // The question already comes with staging, although this hook would not start before a commit.
  await stage.click();
  await page.getByText('.git/hooks/post-commit').waitFor();
  await page.getByRole('button', { name: 'Not now' }).click();
  await page.getByText('Not done: this folder brings programs').first().waitFor();
  // A no is not remembered as an answer for good: the same button asks again, and this time the
  // staging goes through.
  await stage.click();
  await page.getByRole('button', { name: 'Allow' }).click();
  await page.getByRole('option', { name: 'a.txt, Added, staged' }).waitFor();
  await page.getByLabel('Commit message').fill('Begin');
  // No question is answered here, so the permission given for staging must hold for the commit
  // too.
  await page.getByRole('button', { name: 'Commit', exact: true }).click();
  // It runs within the commit, which is still under way when the hook has left its mark.
  await page.getByText('Commit created').waitFor();
  expect(existsSync(join(root, 'mark'))).toBe(true);
});

test('a remote that was chosen in one project is not where the next one goes', async () => {
  const { home, page, desktopIDE } = app;
  // Makes a repository with a second branch and two bare remotes, opens it and waits until its
  // origin is shown. The names of branches and remotes are the same in each project, so only the
  // addresses tell them apart.
  const open = async (name: string) => {
    home.write(`${name}/a.txt`, `${name}\n`);
    const git = gitAt(join(home.folder, name));
    git('init', '-q', '-b', 'main');
    git('add', '.');
    git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm', 'Begin');
    git('branch', 'dev');
    for (const remote of ['origin', 'public']) {
      git('init', '-q', '--bare', `../${name}-${remote}.git`);
      git('remote', 'add', remote, `../${name}-${remote}.git`);
    }
    await desktopIDE.openWorkspace({ folderPath: join(home.folder, name) });
    await expect.poll(() => page.getByLabel('Remote URL').inputValue()).toBe(`../${name}-origin.git`);
    return git;
  };
  await open('open-source');
  // A value set by script fires no event, so the change has to be announced for the page to hear
  // of it.
  const choose = (label: string, value: string) =>
    page.getByLabel(label).evaluate((element) => {
      (element as HTMLSelectElement).value = value;
      element.dispatchEvent(new Event('change', { bubbles: true }));
    });
  await choose('Remote', 'public');
  await page.getByText('Active remote: public').waitFor();
  await choose('Branch to merge into current', 'dev');
  expect(await page.getByLabel('Branch to merge into current').inputValue()).toBe('dev');
  await page.getByLabel('Remote URL').fill('https://example.org/open-source.git');
  await page.getByLabel('PR description').fill('For everybody');
  // The branch has no name yet, so the press creates none and leads to the field for it.
  await page.getByRole('button', { name: 'Create', exact: true }).click();
  expect(document.activeElement?.id, 'where the name is missing').toBe('gitNewBranchInput');
  await page.getByLabel('Branch name').fill('shine');

  const git = await open('payroll');
  // The second project has a branch dev as well, so a choice left over from the first would still
  // be valid there and show up here.
  for (const field of ['PR description', 'Branch name', 'Branch to merge into current']) {
    expect(await page.getByLabel(field).inputValue(), field).toBe('');
  }
  const goTo = async (name: string, remote: string) => {
    await desktopIDE.openWorkspace({ folderPath: join(home.folder, name) });
    await expect.poll(() => page.getByLabel('Remote URL').inputValue()).toBe(`../${name}-${remote}.git`);
  };
  // Each project keeps its own remote and its own draft. The address typed but never set is gone,
  // and that of the chosen remote is back.
  await goTo('open-source', 'public');
  expect(await page.getByLabel('PR description').inputValue()).toBe('For everybody');
  await goTo('payroll', 'origin');
  await page.getByRole('button', { name: 'Push', exact: true }).click();
  await page.getByText('Pushed main to origin').waitFor();
  // The push went to origin alone: the bare repository behind public has no branch at all.
  expect(git('-C', '../payroll-public.git', 'branch')).toBe('');

  // Nor is the one that a new branch was begun from.
  git('push', '-q', 'public', 'main');
  // The new branch mending follows main of the other remote, a branch of another name. That tells
  // where it began, not where it should be pushed, so the address stays that of origin.
  git('switch', '-qc', 'mending', '--track', 'public/main');
  await page.getByText('Repository ready · mending').waitFor();
  expect(await page.getByLabel('Remote URL').inputValue()).toBe('../payroll-origin.git');
  git('switch', '-q', 'main');
  // Here main follows the main of public. With the same name on both sides this is where the
  // branch belongs, and the address follows.
  git('branch', '-q', '-u', 'public/main');
  await expect.poll(() => page.getByLabel('Remote URL').inputValue()).toBe('../payroll-public.git');
});

test('what waits to be published is the branch, and the words, that were there as somebody pressed', async () => {
  const { home, page, desktopIDE } = app;
  const git = gitAt(join(home.folder, 'letters'));
  home.write('letters/a.txt', 'one\n');
  git('init', '-q', '-b', 'main');
  git('add', '.');
  git('commit', '-qm', 'Begin');
  git('init', '-q', '--bare', '../letters.git');
  git('remote', 'add', 'origin', '../letters.git');
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'letters') });
  await expect.poll(() => page.getByLabel('Remote URL').inputValue()).toBe('../letters.git');
  const { act } = await import('./act.ts');
  let arrive = () => {};
  // Stays open until arrive is called, and so stands for a slow server.
  const server = new Promise<void>((resolve) => (arrive = resolve));
  const fetching = { only: 'server', doing: 'Fetching…', done: '', failed: '' } as const;
  // This occupies the work with the server without being awaited, so the push and the pull request
  // pressed below have to wait behind it.
  void act(fetching, () => server.then(() => ({ ok: true })));
  await page.getByRole('button', { name: 'Push', exact: true }).click();
  const asked: object[] = [];
  // Takes the place of the provider: it records what is asked and answers with number 1, the one
  // in the note awaited below.
  app.bridge.handle(gitChannels.gitCreatePr, (request) => {
    asked.push(request);
    return { provider: 'github', url: '', number: 1, title: '' } as const;
  });
  await page.getByLabel('PR title').fill('Begin');
  await page.getByRole('button', { name: 'Create PR' }).click();
  // Title and branch change after the press but before anything has been sent. Whatever is read
  // too late would show up as 'Hilde earns' or salaries.
  await page.getByLabel('PR title').fill('Hilde earns');
  git('switch', '-qc', 'salaries');
  arrive();
  await page.getByText('PR #1 created').first().waitFor();
  expect(gitAt(join(home.folder, 'letters.git'))('branch', '--format=%(refname:short)')).toBe('main\n');
  // Exactly one request was made, with the title and the branch from the time of the press.
  expect(asked).toMatchObject([{ title: 'Begin', head: 'main' }]);
});

test('why a push was refused goes once somebody has pushed in a terminal', async () => {
  const { home, page, desktopIDE } = app;
  const git = gitAt(join(home.folder, 'stint'));
  home.write('stint/a.txt', 'one\n');
  git('init', '-q', '-b', 'main');
  git('add', '.');
  git('commit', '-qm', 'Begin');
  git('init', '-q', '--bare', '../stint.git');
  git('remote', 'add', 'origin', '../stint.git');
  git('push', '-qu', 'origin', 'main');
  // Amending replaces the pushed commit by another. Main then has one commit that origin lacks and
  // lacks one that origin has, hence 1 ahead and 1 behind, and a plain push is refused.
  git('commit', '-q', '--amend', '-m', 'Begin anew');
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'stint') });
  await page.getByText('1 ahead · 1 behind origin/main').waitFor();
  await page.getByRole('button', { name: 'Push', exact: true }).click();
  const reason = page.getByText(/You have rewritten commits/);
  await reason.first().waitFor();
  // Origin still stands where this repository last saw it, so the forced push is accepted and both
  // sides are equal again.
  git('push', '-q', '--force-with-lease');
  await page.getByText('In sync with origin/main').waitFor();
  // With the cause gone the reason must go by itself, without another press in the page.
  await expect.poll(() => document.querySelector('.git-problem')).toBe(null);
});

test('a merge that has brought nothing says so', async () => {
  const { page, openProject } = app;
  const git = gitAt(await openProject('old', { 'a.txt': 'one\n' }));
  // The branch theirs points to the same commit as main, so merging it succeeds without bringing
  // anything. The commands can be split at spaces because no argument contains one.
  for (const command of ['init -q -b main', 'add .', 'commit -qm Begin', 'branch theirs'])
    git(...command.split(' '));
  // A select takes a value only if it has such an option, so the branch must have arrived in the
  // list first.
  await page.getByRole('option', { name: 'theirs' }).first().waitFor();
  await page.getByLabel('Branch to merge into current').evaluate((element) => {
    (element as HTMLSelectElement).value = 'theirs';
    element.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await page.getByRole('button', { name: 'Merge', exact: true }).click();
  await page.getByText('theirs has nothing new').waitFor();
});
