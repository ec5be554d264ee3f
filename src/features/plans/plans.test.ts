/** Plans for the whole folder, from the button to the files, as a person meets them. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Answer, final, held, html, json, stream, TURN } from '../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../dev/platform/platform.ts';
import { ask, button, openWorkbench, says, type Workbench } from '../../../test/workbench.ts';
import { LEAVE } from '../../shell/questions.ts';
import { accountChannels } from '../account/channels.ts';

const PLAN = 'sorvik/composer-agent/plan';

let platform: Platform;
let app: Workbench;
let project: string;

const read = (path: string) => readFileSync(join(project, path), 'utf8');

/**
 * The edits below look for "let sum = 0;" and "return sum;", each of which stands here exactly
 * once.
 */
const CART = 'export function total(items) {\n  let sum = 0;\n  return sum;\n}\n';

/**
 * Sets project too, so read and the directory checks look at the folder opened last. The second
 * line of notes.py is there for the check that passwords are blacked out before sending.
 */
async function openShop(name: string): Promise<void> {
  project = await app.openProject(name, { 'cart.js': CART, 'notes.py': '`npm start`\npassword: hunter22\n' });
}

/**
 * Returns as soon as one more request has reached the platform, not when it is answered, so a test
 * can act while the plan is still being made. Requests are counted beforehand, as an earlier one
 * would otherwise end the wait at once.
 */
async function plan(message: string, ...answers: Answer[]): Promise<void> {
  if (answers.length) platform.script(PLAN, ...answers);
  await app.page.getByLabel('Prompt').fill(message);
  const earlier = platform.requests(PLAN).length;
  await button('Composer Agent').click();
  await expect.poll(() => platform.requests(PLAN).length).toBeGreaterThan(earlier);
}

const newFile = (path: string, content = 'new\n') => ({ type: 'create_file', path, content });
/**
 * The id is what the next request may name in place of the files. Tests that tell several bundles
 * apart pass their own.
 */
const planned = (actions: readonly object[], id = 'known') =>
  json({ success: true, composer_cache_id: id, warnings: [], actions, summary: 'Splits the shop.' });

/** What each request named the folder's files by. */
const sent = () =>
  platform.requests(PLAN).map(({ body }) => {
    // An id wins over a bundle. A bundle counts only if cart.js is in it, so "nothing" would show
    // up a request that names no files at all.
    const { composer_cache_id: id, codebase_bundle: bundle } = body as Record<string, string | undefined>;
    return id ?? (bundle?.includes('--- FILE: cart.js ---') ? 'bundle' : 'nothing');
  });

/**
 * With the home of an earlier app this acts as a restart: what the host kept there is found again.
 */
async function start(home?: Workbench['home']): Promise<void> {
  app = await openWorkbench({ platform, ...(home && { home }) });
}

beforeAll(async () => {
  platform = await startPlatform();
  await start();
});
afterAll(async () => {
  app.close();
  await platform.close();
});

/**
 * Gives each test a folder of its own, shop1, shop2 and so on, so that files written by one are
 * not met by the next. At 0 no folder is open yet, and there is nothing to wait for.
 */
let shops = 0;
beforeEach(async () => {
  platform.reset();
  // While it still plans, another folder would first be asked about.
  if (shops) await button('Composer Agent').waitFor();
  await openShop(`shop${++shops}`);
});

// Five plans make seven requests. The first sends the bundle, the second names it as known, and
// the third sends it anew because cart.js has changed. The last two each name an id that is
// refused and then send the bundle after all, which gives second, bundle, third, bundle.
test('the platform gets the files once, and again when they have changed or it no longer knows them', async () => {
  await plan('split the shop', planned([newFile('a.js')]));
  await says('1 proposed file change');
  await says('Sent with your prompt: cart.js, notes.py');
  const { codebase_bundle } = platform.requests(PLAN)[0]!.body as Record<string, string>;
  expect(codebase_bundle).toContain('password: [REDACTED]');

  await plan('split it further', planned([newFile('b.js')]));
  await says('b.js');
  app.home.write(`shop${shops}/cart.js`, `${CART}// changed\n`);
  await plan('and now', planned([newFile('c.js')], 'second'));
  await says('c.js');
  const unknown = json({ success: false, error: 'Unknown cache' });
  await plan('once more', unknown, planned([newFile('d.js')], 'third'));
  await says('d.js');
  // The same refusal, told by the status instead of by the body.
  await plan('at last', json({ message: 'Gone' }, 410), planned([newFile('e.js')]));
  await says('e.js');
  expect(sent()).toEqual(['bundle', 'known', 'bundle', 'second', 'bundle', 'third', 'bundle']);
});

// Whatever the answer, the same must hold afterwards: the sentence is shown, the button is ready
// again, no review stands open and the folder has just its two files.
test.each<[what: string, answer: Answer, sentence: string | RegExp]>([
  ['no files', json({ success: true, summary: 'All is well.' }), 'The plan changes no file: All is well.'],
  ['no reason', json({ success: false }), 'The plan changes no file. Say more about what you want.'],
  ['half a JSON', { type: 'application/json', steps: [{ raw: '{"success":true,"act' }] }, /not arrive whole/],
  [
    'nothing at all',
    { type: 'application/json', steps: [] },
    'The plan changes no file. Say more about what you want.',
  ],
  ['a timeout', { ...html('<html>Gateway Time-out</html>'), status: 504 }, /timed out/],
  ['a broken line', { steps: [{ raw: '{' }, { end: 'broken' }] }, /cannot be reached|connection/],
  ['a file outside', planned([newFile('../../x.js')]), /x\.js left alone: it lies outside the folder/],
  ['what is there', planned([newFile('cart.js', CART)]), /reads so already/],
  [
    'an edit that fits nowhere',
    planned([{ type: 'apply_edit', file: 'cart.js', old_text: 'gone', new_text: 'x' }]),
    /Could not find the specific code/,
  ],
])('a plan with %s ends in an honest sentence', async (_, answer, sentence) => {
  await plan('split the shop', answer);
  await says(sentence);
  await button('Composer Agent').waitFor();
  expect(await app.page.getByText('Composer review').count()).toBe(0);
  expect(readdirSync(project).sort()).toEqual(['cart.js', 'notes.py']);
});

// Starting a plan empties the field. A plan that succeeds leaves alone what was typed since, and
// one that fails puts its prompt before that text with a blank line between, so neither is lost.
test('what is typed while it is planned is the next prompt, and a plan that fails gives its own back', async () => {
  const prompt = app.page.getByLabel('Prompt');
  // Held back until release, which leaves time to type while the plan is under way.
  const ready = held(planned([newFile('a.js')]));
  await plan('split the shop', ready);
  expect(await prompt.inputValue()).toBe('');
  await prompt.fill('and then');
  ready.release();
  await says('1 proposed file change');
  expect(await prompt.inputValue()).toBe('and then');
  const failure = held(json({ success: false }));
  await plan('split it again', failure);
  await prompt.fill('and then');
  failure.release();
  await expect.poll(() => prompt.inputValue()).toBe('split it again\n\nand then');
});

// The first plan has emptied the field, so the second press has no instruction. The count of one
// request shows that the earlier prompt was not sent again.
test('with nothing written none is made of what was asked before', async () => {
  await plan('split the shop', planned([newFile('a.js')]));
  await says('1 proposed file change');
  await button('Composer Agent').click();
  await says('Enter a Composer instruction first.');
  expect(platform.requests(PLAN)).toHaveLength(1);
});

// The answer never ends by itself, so only the stop can finish it. The platform must see the
// request cancelled, too: it is not enough that the page stops waiting.
test('a person can stop waiting for a plan', async () => {
  await plan('split the shop', { steps: [{ end: 'silent' }] });
  await expect.poll(() => platform.requests(PLAN)).toHaveLength(1);
  await button('Stop Composer Agent').click();
  await says('Composer Agent stopped');
  await button('Composer Agent').waitFor();
  expect(await button('Stop Composer Agent').count()).toBe(0);
  await expect.poll(() => platform.requests(PLAN)[0]!.cancelled).toBe(true);
});

test('a window closes on a plan that is being made only when the person says so', async () => {
  await plan('split the shop', { steps: [{ end: 'silent' }] });
  for (const [answer, isClosed] of Object.entries({ Cancel: false, 'Close Window': true })) {
    // The question is put straight to the page and only its answer is looked at. The window
    // therefore outlives "Close Window", and both answers can be tried on one plan.
    const mayLeave = app.bridge.ask(app.bridge.newest()!, LEAVE, undefined);
    await says('Composer Agent would stop.');
    await app.page.getByRole('button', { name: answer, exact: true }).last().click();
    expect(await mayLeave).toBe(isClosed);
  }
  // The plan has to end here, as the next test waits for the button to read "Composer Agent"
  // again.
  await button('Stop Composer Agent').click();
});

test('what the person leaves out of a plan stays on its card', async () => {
  const edits = [
    { old_text: 'let sum = 0;', new_text: 'let sum = 1;' },
    { old_text: 'return sum;', new_text: 'return sum * 2;' },
  ];
  // Two edits of cart.js and one new file. Both edits are applied but count as one file change,
  // and a.js, left out by the click below, remains as the one still proposed.
  await plan('split the shop', planned([{ type: 'apply_edit', file: 'cart.js', edits }, newFile('a.js')]));
  await app.page.getByLabel('New file a.js').click();
  await button('Apply Selected').click();
  await says('Applied 1 file change');
  expect(read('cart.js')).toBe(CART.replace('= 0', '= 1').replace('return sum', 'return sum * 2'));
  await says('1 proposed file change');
  expect(existsSync(join(project, 'a.js'))).toBe(false);

  // What is left over waits on the card alone: the review is gone, and the host has no checkpoint
  // to ask about.
  expect(await app.page.getByText('Composer review').count()).toBe(0);
  await expect
    .poll(() => app.desktopIDE.composerCheckpointLoad())
    .toMatchObject({ ok: true, needsPrompt: false });
});

test('a plan takes out nothing that is written while its review stands open', async () => {
  const edit = { type: 'apply_edit', path: 'cart.js', old_text: 'let sum = 0;', new_text: 'let sum = 1;' };
  await plan('count from one', planned([edit, newFile('a.js')]));
  await says('Composer review');
  // Written behind the open review, so the text that the edit looks for is gone. The preview is
  // built again on the file change and says so without anything being clicked.
  app.home.write(`shop${shops}/cart.js`, CART.replace('sum = 0', 'sum = 5'));
  await says('it would take out what was written since');
  await button('Apply all').click();
  // Apply all still creates a.js. It is waited for first, so that cart.js is not read before
  // anything was written.
  await expect.poll(() => existsSync(join(project, 'a.js'))).toBe(true);
  expect(read('cart.js')).toContain('sum = 5');
});

test('what was left out of a plan or a proposal is still left out after a look at a file', async () => {
  await plan('split the shop', planned([newFile('a.js'), newFile('b.js')]));
  await app.page.getByLabel('New file a.js').click();
  // Opening a file takes the review out of the editors' place, and the next look at the plan
  // starts from its card. Only b.js is written then, as a.js was left out before.
  await app.page.getByRole('treeitem', { name: 'cart.js' }).click();
  await expect.poll(() => app.page.getByText('Composer review').count()).toBe(0);
  await button('Review & Apply').click();
  await button('Apply Selected').click();
  await says('Applied 1 file change');
  expect(readdirSync(project).sort()).toEqual(['b.js', 'cart.js', 'notes.py']);

  await says('1 proposed file change');
  // Clears a.js off the first card, so that what follows concerns the chat's own proposal alone.
  await button('Dismiss').click();
  const edits = ['sum = 0', 'return sum'].map((old_text) => ({ old_text, new_text: `${old_text} + 1` }));
  platform.script(TURN, stream(final('So.', { type: 'apply_edit', path: 'cart.js', edits })));
  await ask('add one in cart.js');
  // The first round leaves out hunk 1 and cancels, the second applies without touching a box. That
  // only "return sum" gains its "+ 1" shows that the choice outlived the cancel.
  for (const leave of ['Cancel', 'Apply Selected']) {
    await button('Review & Apply').click();
    if (leave === 'Cancel') await app.page.getByLabel('Edit [hunk 1/2] cart.js').click();
    await button(leave).click();
  }
  await says('Changed 1 file · 1 file to review');
  expect(read('cart.js')).toBe(CART.replace('return sum', 'return sum + 1'));
});

test('who goes on with a plan in the chat has all of it in the next review, and no plan beside that', async () => {
  // The signal is read directly, as a plan that is no longer open leaves no text to wait for.
  const { openPlan } = await import('./page/plan.ts');
  await plan('split the shop', planned([newFile('a.js')]));
  await says('1 proposed file change');
  // At this point a.js exists only in the proposal. The edit has to build on that text, so "new"
  // becomes "newer" in a file that is then created in one go.
  const edit = { type: 'apply_edit', path: 'a.js', search: 'new', replace: 'newer' };
  platform.script(TURN, stream(final('Newer.', edit)));
  await ask('but make it newer');
  await says('Newer.');
  await button('Review & Apply').last().click();
  await button('Apply').click();
  await expect.poll(() => existsSync(join(project, 'a.js')) && read('a.js')).toBe('newer\n');
  await expect.poll(() => openPlan.peek()).toBeNull();
});

test('whoever closes the review closes no file behind it, and it tells files of one name apart', async () => {
  await app.page.getByRole('treeitem', { name: 'cart.js' }).click();
  const tab = app.page.getByRole('tab', { name: 'cart.js' });
  const isChosen = () => tab.evaluate((element) => element.getAttribute('aria-selected') === 'true');
  await expect.poll(isChosen).toBe(true);
  // Both files are called index.js, so the review has to add the folder to the name, as in
  // "index.js a".
  await plan('split the shop', planned([newFile('a/index.js'), newFile('b/index.js')]));
  await says('Composer review');
  await says('index.js a');
  expect(await isChosen()).toBe(false);
  await app.page.getByRole('menuitem', { name: 'File', exact: true }).click();
  // The review is what stands in front, so it is what closes. The tab of cart.js is still there
  // and is chosen again.
  await app.page.getByRole('menuitem', { name: 'Close Editor' }).click();
  await expect.poll(isChosen).toBe(true);
  expect(await app.page.getByText('Composer review').count()).toBe(0);
});

test('a plan of six files goes on after the host was killed', async () => {
  // The host dies after the third file. Its own text is still there after the edit: made twice, the line would stand there twice.
  const twoLines = { old_text: '  let sum = 0;', new_text: '  let sum = 0;\n  let tax = 0;' };
  const edits = [twoLines, { old_text: 'return sum;', new_text: 'return sum + tax;' }];
  const edit = { type: 'apply_edit', file: 'cart.js', edits };
  const others = ['c.js', 'd.js', 'e.js'].map((path) => newFile(path));
  await plan('split the shop', planned([newFile('a.js'), newFile('b.js'), edit, ...others]));
  await button('Apply all').waitFor();
  // The writes go in the order of the plan: a.js, b.js, cart.js, c.js. The app closes when the
  // fourth is asked for, so three files are written and c.js is not.
  let writes = 0;
  app.onAsked((channel) => {
    if (channel === 'ide:change-by-agent' && ++writes === 4) app.close();
  });
  await button('Apply all').click();
  await expect.poll(() => writes).toBe(4);
  expect(read('cart.js')).toContain('let tax');
  expect(existsSync(join(project, 'c.js'))).toBe(false);

  const { home } = app;
  await start(home);
  await app.desktopIDE.openWorkspace({ folderPath: project });
  await says('Instruction: split the shop');
  await button('Resume plan').click();
  // The three files already written are no longer proposed. Applying the rest completes the
  // folder, and "let tax" still stands in cart.js once.
  await says('3 proposed file changes');
  await button('Apply all').click();
  await expect
    .poll(() => readdirSync(project).sort())
    .toEqual(['a.js', 'b.js', 'c.js', 'cart.js', 'd.js', 'e.js', 'notes.py']);
  expect(read('cart.js').match(/let tax/g)).toHaveLength(1);
  expect(read('cart.js')).toContain('return sum + tax;');
  await expect
    .poll(() => app.desktopIDE.composerCheckpointLoad())
    .toMatchObject({ ok: true, needsPrompt: false });
});

// Two of the four files need a look first: the hook, because other programs run it, and
// .gitignore, because the new text drops "letters". Apply all must pass over both, before a
// restart as well as after it.
test('after a restart a plan still leaves to the person what they have to look at first', async () => {
  const rewritten = { type: 'write_full_file', path: 'cart.js', content: CART.replace('= 0', '= 1') };
  const hook = newFile('.husky/post-commit', 'touch started\n');
  app.home.write(`shop${shops}/.gitignore`, 'letters\nbuild\n');
  const ignored = { type: 'write_full_file', path: '.gitignore', content: 'build\n' };
  await plan('split the shop', planned([newFile('a.js'), rewritten, hook, ignored]));
  await says('other programs act on it by themselves');
  await says('would leave out fewer files than now');
  // The app may close only now, as there has to be a kept plan for the restart to offer.
  await says(/^Composer plan ready/);
  app.close();
  // Written while no app runs. The rewrite of the whole file was planned without this line, yet
  // the result must hold both the new sum and the line.
  app.home.write(`shop${shops}/cart.js`, `${CART}// mine\n`);
  await start(app.home);
  await app.desktopIDE.openWorkspace({ folderPath: project });
  await button('Resume plan').click();
  await says('Composer review');
  await says('other programs act on it by themselves');
  await button('Apply all').click();
  // Two of four: a.js and cart.js.
  await says(/^Applied 2 file changes/);
  expect(existsSync(join(project, '.husky'))).toBe(false);
  expect(read('.gitignore')).toBe('letters\nbuild\n');
  expect(read('cart.js')).toBe(`${CART.replace('= 0', '= 1')}// mine\n`);
});

test('who opens another folder while they sign in for a plan sends nothing of that', async () => {
  app.close();
  app = await openWorkbench({ env: { KUV_IDE_APP_URL: platform.url } });
  const auth = { userUuid: 'ada', userName: 'Ada', userEmail: '', source: 'env', updatedAt: '' } as const;
  // Signing in opens another folder before it reports success. The plan was asked for in the shop,
  // so it must neither go on there nor send the files of letters.
  app.bridge.handle(accountChannels.startLoginFlow, async () => {
    await app.openProject('letters', { 'own.js': 'a();' });
    app.bridge.handle(accountChannels.getAuthState, () => ({ authenticated: true, auth }));
    return { authenticated: true };
  });
  await openShop('shop');
  await button('Toggle AI panel').click();
  await app.page.getByLabel('Prompt').fill('split the shop');
  await button('Composer Agent').click();
  await says('Composer Agent stopped');
  // Empty means that no request went out at all, for either folder.
  expect(platform.requests(PLAN)).toEqual([]);
});
