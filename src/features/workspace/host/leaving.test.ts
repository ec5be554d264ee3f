/** Two windows: one has something going on, from the other the person opens another folder. */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';
import { GOING_ON, PICK } from '../../../shell/questions.ts';
import { MAY_LEAVE } from '../channels.ts';

const WORK = 'The agent would stop its work on “Add a cart”.';

const load = async () => ({ onQuestion: (await import('../../../bridge/page/bridge.ts')).onQuestion });
let host: Host;
let busy: Awaited<ReturnType<typeof load>>;
let other: Awaited<ReturnType<Host['openWindow']>>;
const at = (path: string) => join(host.home.folder, path);
/**
 * What `MAY_LEAVE` was last asked with; it stays undefined as long as the person was not asked.
 */
let told: unknown;
/**
 * The handler for `GOING_ON` reads this at each question, so a test can change the answer without
 * registering another one.
 */
let here: string[] = [];

beforeAll(async () => {
  host = await openHost({ files: { 'shop/a.txt': '', 'blog/b.txt': '' } });
  busy = await host.openWindow(load);
  const window = await host.openWindow(load);
  other = window;
  window.onQuestion(PICK, ({ id }: { id: string }) => (id ? { take: at('blog') } : undefined));
  // `goingOnWith` passes true only to the window from which the folder is opened. A wrong flag
  // would bring the second text into `told` and fail the comparison.
  window.onQuestion(GOING_ON, (isHere) => (isHere ? here : ['asked as another window']));
  // False makes `leaveWorkspace` throw the refusal whose message the tests expect.
  window.onQuestion(MAY_LEAVE, (goingOn) => {
    told = goingOn;
    return false;
  });
  execFileSync('git', ['init', '-q', at('blog')]);
});

beforeEach(async () => {
  here = [];
  // The order matters: while `busy` is quiet and `here` is empty, `shop` opens without a question.
  // Only then does the work begin, and `told` loses what the test before left in it.
  busy.onQuestion(GOING_ON, () => []);
  await other.desktopIDE.openWorkspace({ folderPath: at('shop') });
  busy.onQuestion(GOING_ON, () => [WORK]);
  told = undefined;
});

test.each<[string, (ide: typeof other.desktopIDE) => Promise<object>]>([
  ['a known folder', (ide) => ide.openWorkspace({ folderPath: at('blog') })],
  ['the folder of a file', (ide) => ide.setWorkspace({ folderPath: at('blog') })],
  ['a picked folder', (ide) => ide.pickWorkspace()],
  ['a new project', (ide) => ide.createNewProjectWorkspace({ name: 'new' })],
  ['a copy', (ide) => ide.duplicateWorkspace()],
  ['a demo', (ide) => ide.prepareGuidedDemoWorkspace({ slug: 'ecommerce' })],
  ['a project of what was found', (ide) => ide.roboticsErScaffold({ result: { summary: 'One box' } })],
])('%s takes no window from its work before the person has agreed', async (_, open) => {
  expect(await open(other.desktopIDE)).toMatchObject({ ok: false, message: 'Selection cancelled' });
  // The sentence comes from `busy`, not from the window that opens the folder, hence
  // `isElsewhere`.
  expect(told).toEqual({ sentences: [WORK], isElsewhere: true });
  expect(await other.desktopIDE.getActiveWorkspace()).toMatchObject({ workspace: at('shop') });
});

test('work in the window from which the folder is opened does not stop without a word either', async () => {
  busy.onQuestion(GOING_ON, () => []);
  here = [WORK];
  const answer = await other.desktopIDE.openWorkspace({ folderPath: at('blog') });
  expect(answer).toMatchObject({ ok: false, message: 'Selection cancelled' });
  expect(told).toEqual({ sentences: [WORK], isElsewhere: false });
});

test('a clone is there, and opens only when the person says so', async () => {
  // `busy` still has work and the person still answers false, yet the clone itself succeeds: only
  // its opening is held back.
  const answer = await other.desktopIDE.cloneRepo({
    repoUrl: at('blog'),
    targetParent: host.home.folder,
    destinationName: 'cloned',
  });
  expect(answer).toMatchObject({ ok: true, isOpen: false });
});

test('nobody is asked for the folder that is open, or where nothing goes on', async () => {
  // `busy` has work here, but `leaveWorkspace` returns for the same path before it asks any
  // window.
  expect(await other.desktopIDE.openWorkspace({ folderPath: at('shop') })).toEqual({ ok: true });
  busy.onQuestion(GOING_ON, () => []);
  // Now the path differs, but no window gives a sentence, so `MAY_LEAVE` is skipped.
  expect(await other.desktopIDE.openWorkspace({ folderPath: at('blog') })).toEqual({ ok: true });
  expect(told).toBeUndefined();
});
