/** What can become of a turn, from the prompt to the files, as a person sees it. */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import {
  AFTER_COMMAND,
  asksToRun,
  final,
  held,
  html,
  json,
  stream,
  TURN,
} from '../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../dev/platform/platform.ts';
import { ask, button, openWorkbench, says, type Workbench } from '../../../test/workbench.ts';
import { LEAVE, LEAVING } from '../../shell/questions.ts';
import { accountChannels } from '../account/channels.ts';

/**
 * Reassigned by the tests that close the platform and start another on the same port, so helpers
 * and `afterAll` have to read the variable and not keep a copy.
 */
let platform: Platform;
let app: Workbench;
/**
 * The full path of the open folder, set anew by `openProject`. The two tests at the end call
 * `app.openProject` themselves and leave this alone.
 */
let project: string;

/**
 * Gives every folder the same `check.js`, which prints "2 of 3 passed" and ends with exit code 3.
 * The edits below search for pieces of exactly this text, such as '2 of 3' or '= 3', so a change
 * to it breaks them.
 */
async function openProject(name: string): Promise<void> {
  project = await app.openProject(name, {
    'check.js': 'console.log("2 of 3 passed");\nprocess.exitCode = 3;\n',
  });
}

const prompt = () => app.page.getByLabel('Prompt');
/** What the system tells the page when the network goes or comes. */
const network = (change: 'offline' | 'online') => window.dispatchEvent(new Event(change));
/**
 * Counts once and does not wait. Call it after a `says` that proves the page has got that far, or
 * it passes merely because nothing has been drawn yet.
 */
const isSilentOn = (text: string | RegExp) => expect(app.page.getByText(text).count()).resolves.toBe(0);
/**
 * Throws when the file is absent, which is why a test that waits for a new file asks `existsSync`
 * first.
 */
const read = (path: string) => readFileSync(join(project, path), 'utf8');

// The tests here share one workbench and one window, and with them chats, mode and prompt text. A
// test that leaves words in the prompt or switches the mode has to put that back.
describe('a turn', () => {
  // Kept so that a platform started again in the middle of a test listens where the workbench
  // already looks for it.
  let port: number;
  let projects = 0;

  // The platform has to start first, because its port goes into the address that the workbench is
  // given. The AI panel is opened once and stays open for the tests that follow.
  beforeAll(async () => {
    platform = await startPlatform();
    port = Number(new URL(platform.url).port);
    // An address that does not look like this machine's, so that the network matters.
    app = await openWorkbench({ platform, env: { KUV_IDE_APP_URL: `http://0.0.0.0:${port}` } });
    await openProject('first');
    await button('Toggle AI panel').click();
  });
  afterAll(async () => {
    await app.close();
    await platform.close();
  });
  // Clears scripts and recorded requests, so that indexes such as `requests(TURN)[0]` count from
  // the start of each test. The counter goes up before its use, so a test can name its own folder
  // as `project${projects}`.
  beforeEach(async () => {
    platform.reset();
    await openProject(`project${++projects}`);
  });
  // Waits until Send is back, which means that no turn is running. Otherwise the next test's first
  // prompt would end up in the queue.
  afterEach(async () => {
    await expect.poll(() => button('Send').count()).toBe(1);
  });

  // Neither "yes" nor "continue" names a file. `check.js` comes along the first time because the
  // reply before offered a change to it, and the second time because the reply before spoke of it.
  test('the next prompt takes along what the last reply was about, though it is not open', async () => {
    // Looks at the latest request at the time of the call, so it has to be called after the reply
    // to the prompt in question has been shown.
    const filesSent = () => {
      const { context } = platform.requests(TURN).at(-1)!.body as { context: { files: { path: string }[] } };
      return context.files.map(({ path }) => path);
    };
    const change = { type: 'apply_edit', path: 'check.js', search: '2 of 3', replace: '3 of 3' };
    platform.script(
      TURN,
      stream(final('Offered.', change)),
      stream(final('It is in check.js.')),
      stream(final('Bye.')),
    );
    await ask('Raise the count');
    await says('Offered.');
    await ask('yes');
    await says('It is in check.js.');
    expect(filesSent()).toEqual(['check.js']);
    await ask('continue');
    await says('Bye.');
    expect(filesSent()).toEqual(['check.js']);
  });

  // Three replies build on each other while nothing is written. `page.js` goes from `show(all);`
  // to `show(all, 2);` to `show(all, 2, "blue");`, and `check.js` from "2 of 3" to "Tests: 2 of 3"
  // to "Tests: two of 3". The later edits search for text that only the earlier proposals contain,
  // so they fit only if the proposals count as the current state.
  test('a follow-up goes on from what still waits for a review, one review holds both, and each is taken back alone', async () => {
    // Gives the files by path together with the note, so the comparison does not depend on the
    // order in which the files were sent.
    const sent = () => {
      const { context } = platform.requests(TURN).at(-1)!.body as {
        context: { files: { path: string; content: string }[]; files_note?: string };
      };
      return [
        Object.fromEntries(context.files.map(({ path, content }) => [path, content])),
        context.files_note,
      ];
    };
    const edit = (path: string, search: string, replace: string) => ({
      type: 'apply_edit',
      path,
      search,
      replace,
    });
    const page = { type: 'create_file', path: 'page.js', content: 'show(all);\n' };
    platform.script(
      TURN,
      stream(final('Shall I?', edit('check.js', '2 of 3', 'Tests: 2 of 3'), page)),
      stream(
        final('Two a row.', edit('page.js', 'all', 'all, 2'), edit('check.js', 'Tests: 2', 'Tests: two')),
      ),
      stream(final('In blue.', edit('page.js', 'all, 2', 'all, 2, "blue"'))),
    );
    await ask('Could you show the tests on a page?');
    await says('2 files to review · no commands run');
    await ask('yes, but two in a row');
    await says('Two a row.');
    expect(sent()).toEqual([
      { 'page.js': 'show(all);\n', 'check.js': expect.stringContaining('Tests: 2 of 3') },
      expect.stringMatching(/^check\.js, page\.js read here as you have proposed/),
    ]);
    await ask('and in blue');
    await says('In blue.');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await expect
      .poll(() => existsSync(join(project, 'page.js')) && read('page.js'))
      .toBe('show(all, 2, "blue");\n');
    // All that waited stands in the last review.
    await expect.poll(() => read('check.js')).toContain('Tests: two of 3');
    // The last review has written what the earlier replies proposed as well, so none of their
    // cards may still offer anything.
    await expect.poll(() => button('Review & Apply').count()).toBe(0);
    await says('Changed 1 file · no commands run');
    // Each Undo takes back one reply's share. The first changes `page.js` alone, since the third
    // reply did not touch `check.js`; the second takes both files back to what the first reply had
    // proposed.
    for (const text of ['show(all, 2);\n', 'show(all);\n']) {
      await button('Undo').last().click();
      await expect.poll(() => read('page.js')).toBe(text);
    }
    await expect.poll(() => read('check.js')).toContain('Tests: 2 of 3');
  });

  // The first reply leaves a new file and an edit waiting. The second prompt orders the writing,
  // so `page.js` is written without a review although the agent sends nothing new. The edit goes
  // on waiting until it is offered again.
  test('what only waits is written once the next prompt asks for it, though the agent sends the same again', async () => {
    const page = { type: 'create_file', path: 'page.js', content: 'show(all);\n' };
    // The replacement contains its own search text: applied twice it would give "Now Now 2 of 3".
    // The exact comparison at the end shows that it went in once, although two replies have sent
    // it.
    const edit = { type: 'apply_edit', path: 'check.js', search: '2 of', replace: 'Now 2 of' };
    platform.script(TURN, stream(final('Shall I?', page, edit)), stream(final('Here it is.', page)));
    await ask('Is there a page that shows all?');
    await says('2 files to review · no commands run');
    await ask('ok, then write it');
    await expect.poll(() => existsSync(join(project, 'page.js')) && read('page.js')).toBe('show(all);\n');
    await says('Changed 1 file · no commands run');
    await says('replaced by a later reply');
    platform.script(TURN, stream(final('It says when.', edit)));
    await ask('and the other one, too');
    await says('It says when.');
    // Exactly one card may offer the edit, since the second offer takes the place of the first.
    await expect.poll(() => button('Review & Apply').count()).toBe(1);
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect
      .poll(() => read('check.js'))
      .toBe('console.log("Now 2 of 3 passed");\nprocess.exitCode = 3;\n');
    await isSilentOn(/reads so already/);
  });

  // The two edits touch different lines, so the second does not need the first. Once the first is
  // dismissed, the later review writes the exit code alone and the count stays "2 of 3".
  test('what an earlier reply offers can be dismissed without what a later one has made from there', async () => {
    // The reply's text is the replacement with an exclamation mark, so each `says` shows which of
    // the scripted answers has arrived.
    const edit = (search: string, replace: string) =>
      stream(final(`${replace}!`, { type: 'apply_edit', path: 'check.js', search, replace }));
    platform.script(TURN, edit('2 of', 'two of'), edit('= 3', '= 0'));
    await ask('Could you write the count as a word?');
    await says('two of!');
    await ask('and the exit code?');
    await says('= 0!');
    await button('Dismiss').first().click();
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toBe('console.log("2 of 3 passed");\nprocess.exitCode = 0;\n');
  });

  // An edit of the count waits from the first turn when the second asks to run a command. It is
  // dismissed while the question stands, so OK may write only the new exit code. With exit code 0
  // the command passes, and the count still reads "2 of 3".
  test('a command writes nothing that was dismissed while its question stood', async () => {
    const edit = (search: string, replace: string) => ({
      type: 'apply_edit',
      path: 'check.js',
      search,
      replace,
    });
    platform.script(TURN, stream(final('Shall I?', edit('2 of', 'two of'))));
    await ask('Could you write the count as a word?');
    await says('1 file to review · no commands run');
    platform.script(TURN, stream(...asksToRun('node check.js', edit('= 3', '= 0'))));
    platform.script(AFTER_COMMAND, stream(final('It passes.')));
    await ask('and the exit code, then run it');
    await says('1 file changes before it runs:');
    await button('Dismiss').click();
    await button('OK').click();
    await says('Changed 1 file · node check.js passed');
    expect(read('check.js')).toBe('console.log("2 of 3 passed");\nprocess.exitCode = 0;\n');
  });

  // The same words twice are still a follow-up, so "two of" is kept. Regenerate then swaps "fine"
  // for "good": the new attempt searches for "passed", which it finds only if the first attempt's
  // "fine" no longer counts. The last review gives "two of 3 good" and exit code 0.
  test('a follow-up goes on from the last attempt alone, and also where it reads like the prompt before', async () => {
    const edit = (search: string, replace: string) =>
      stream(final(`${replace}!`, { type: 'apply_edit', path: 'check.js', search, replace }));
    platform.script(TURN, edit('2 of', 'two of'), edit('passed', 'fine'), edit('passed', 'good'));
    await ask('go on with check.js');
    await says('two of!');
    await ask('go on with check.js');
    await says('fine!');
    await button('Regenerate').click();
    await says('good!');
    platform.script(TURN, edit('= 3', '= 0'));
    await ask('and its exit code');
    await says('= 0!');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toBe('console.log("two of 3 good");\nprocess.exitCode = 0;\n');
  });

  // The deletion is replaced as soon as a later reply edits the file. The third reply searches for
  // "two of", which exists only in the second proposal. After the last review no card offers
  // anything, so the deletion cannot be applied any more.
  test('a file that was to go, and is changed instead, is deleted by no earlier review', async () => {
    const edit = (search: string, replace: string) =>
      stream(final(`${replace}!`, { type: 'apply_edit', path: 'check.js', search, replace }));
    platform.script(TURN, stream(final('Gone.', { type: 'delete_file', path: 'check.js' })));
    await ask('Could you remove check.js?');
    await says('1 file to review · no commands run');
    platform.script(TURN, edit('2 of', 'two of'), edit('two of', 'all of'));
    await ask('no, keep it and write the count as a word');
    await says('replaced by a later reply');
    await ask('another word');
    await says('all of!');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('all of 3');
    await expect.poll(() => button('Review & Apply').count()).toBe(0);
  });

  // The proposal was made for `check.js`, and the file is renamed before the review. The change
  // has to land in `count.js`.
  test('what waits goes on under the name that the person has given its file', async () => {
    const change = { type: 'apply_edit', path: 'check.js', search: '2 of 3', replace: '3 of 3' };
    platform.script(TURN, stream(final('Shall I?', change)));
    await ask('Could you correct the count?');
    await button('Review & Apply').waitFor();
    const { moved } = await import('../editor/page/events.ts');
    const [from, to] = [join(project, 'check.js'), join(project, 'count.js')];
    // Renaming on disk does not go through the page, so the test tells the `moved` event itself.
    // The card has to show the new name before the review is opened.
    renameSync(from, to);
    moved.tell({ from, to });
    await button('count.js').waitFor();
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('count.js')).toContain('3 of 3');
  });

  // `page.js` exists only as a proposal when the agent renames it, so `list.js` must get its text
  // from there. `check.js` is on disk and takes its waiting edit along to `count.js`. In the end
  // neither old name may exist.
  test('files that get another name while changes of theirs wait take these along', async () => {
    const change = { type: 'apply_edit', path: 'check.js', search: '2 of 3', replace: '3 of 3' };
    const page = { type: 'create_file', path: 'page.js', content: 'show(all);\n' };
    const rename = (path: string, to: string) => ({ type: 'rename_file', path, to });
    platform.script(
      TURN,
      stream(final('Shall I?', change, page)),
      stream(final('Renamed.', rename('page.js', 'list.js'), rename('check.js', 'count.js'))),
    );
    await ask('Could you show the tests on a page?');
    await says('2 files to review · no commands run');
    await ask('yes, but call them list.js and count.js');
    await says('Renamed.');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await says('Applied 3 file changes');
    expect(read('list.js')).toBe('show(all);\n');
    expect(read('count.js')).toContain('3 of 3');
    expect(['page.js', 'check.js'].some((path) => existsSync(join(project, path)))).toBe(false);
  });

  // The deletion is aimed at a file that was only proposed, so the two cancel out. The review
  // shrinks from two files to one, and `page.js` is neither created nor shown.
  test('a file that the agent takes back before anybody has taken it is in no review', async () => {
    const remove = { type: 'delete_file', path: 'page.js' };
    const change = { type: 'apply_edit', path: 'check.js', search: '2 of 3', replace: '3 of 3' };
    const page = { type: 'create_file', path: 'page.js', content: 'show(all);\n' };
    platform.script(TURN, stream(final('Shall I?', change, page)), stream(final('Without it.', remove)));
    await ask('Could you show the tests on a page?');
    await says('2 files to review · no commands run');
    await ask('yes, but not on a page');
    await says('Without it.');
    await says('1 file to review · no commands run');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('3 of 3');
    expect(existsSync(join(project, 'page.js'))).toBe(false);
  });

  // The command can print "all 3 passed" only if the file was written before it ran. The reply
  // after it sends the creation again along with an edit; if the creation were applied twice, the
  // summary or the line count would show it.
  test('writes its changes before a command looks at them, and only once', async () => {
    const change = { type: 'create_file', path: 'check.mjs', content: 'console.log("all 3 passed");\n' };
    platform.script(TURN, stream(...asksToRun('node check.mjs', change)));
    const edit = { type: 'apply_edit', file: 'check.mjs', original_snippet: '3', new_snippet: 'three' };
    platform.script(AFTER_COMMAND, stream(final('I created check.mjs and ran it.', change, edit)));
    await ask('create check.mjs and run it');
    await button('OK').click();
    await says('I created check.mjs and ran it.');
    expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({
      terminal_id: 'term_1',
      result: { ok: true, exit_code: 0, stdout: 'all 3 passed\n' },
    });
    // The edit from "3" to "three" came after the run, so the summary must not let the pass count
    // for the text as it stands now.
    await says('Changed 1 file · before the last change: node check.mjs passed');
    expect(read('check.mjs')).toContain('all three passed');
    await expect(app.page.getByText('+1').count(), 'lines, as git counts them').resolves.toBe(1);
    // Undo deletes the file, since the turn had created it. Review then offers both steps as one,
    // so Apply brings back the final text and not the one from before the edit.
    await button('Undo').click();
    // It was pressed too soon.
    await button('Review').click();
    expect(existsSync(join(project, 'check.mjs'))).toBe(false);
    await button('Apply').click();
    const again = () => existsSync(join(project, 'check.mjs')) && read('check.mjs');
    await expect.poll(again).toContain('all three passed');
    await says('Applied 1 file change');
    await button('Undo').click();
    await says('1 undone file change');
    await expect(app.page.getByText('+1').count()).resolves.toBe(1);
  });

  // Declining does not end the turn. The agent is still told, with `user_denied`, and answers. Its
  // edit searches for text that `check.js` does not contain, so the summary reports the failure
  // although the reply claims success.
  test('tells the agent when the person declines, and reports a change that failed', async () => {
    platform.script(TURN, stream(...asksToRun('npm test')));
    platform.script(
      AFTER_COMMAND,
      stream(
        final('I updated check.js.', {
          type: 'apply_edit',
          file: 'check.js',
          original_snippet: 'not there',
          new_snippet: 'new',
        }),
      ),
    );
    await ask('edit only check.js');
    await button('Cancel').click();
    await says(/^No file changes · npm test declined · check.js not changed: Could not find/);
    expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({ result: { user_denied: true } });
    await says('Skipped command (declined): npm test');
  });

  // The first answer is held back so that the second prompt has to queue. The mode changes twice
  // meanwhile: the queued prompt still goes out as "ask", and the first one still writes its file
  // as it was sent in agent mode.
  test('each prompt keeps the mode and the pictures that it was sent with, also from the queue', async () => {
    const { setMode } = await import('../composer/page/composer.ts');
    const { attachedImages } = await import('../composer/page/images.ts');
    const { activeChat } = await import('../chat/page/chats.ts');
    const file = { type: 'create_file', path: 'new.js', content: 'made();\n' };
    const first = held(stream(final('Made new.js.', file)));
    platform.script(TURN, first, stream(final('A cat.')), stream(final('Like that one.')));
    await ask('create new.js');
    setMode('ask');
    const picture = { name: 'cat.png', mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.padEnd(64, 'A') };
    activeChat.peek().images.value = [picture];
    await ask('what is this?');
    await says('Queued prompts (1)');
    // The pictures leave the composer together with the queued prompt, so they cannot go along
    // with another one by accident.
    expect(attachedImages.peek()).toEqual([]);
    setMode('agent');
    first.release();
    await says('A cat.');
    expect(read('new.js')).toBe('made();\n');
    expect(platform.requests(TURN)[1]!.body).toMatchObject({
      context: { composer_mode: 'ask', attached_images: [picture] },
    });

    // The next one may be about the same picture.
    await ask('draw one with such ears');
    await says(/your last pictures/);
    // Nothing was attached this time. The picture of the prompt before is sent once more, and the
    // page says so.
    expect(platform.requests(TURN)[2]!.body).toMatchObject({ context: { attached_images: [picture] } });
  });

  // The agent says "Creating" of both files. `check.js` is in every project and `more.js` is not,
  // so only the first of the two lines is reworded.
  test('says "Updating" of a file that is there, whatever the agent calls it', async () => {
    const step = { type: 'status', kind: 'edit', tool: 'create_file', status: 'success' };
    const told = ['check.js', 'more.js'].map((path) => ({ ...step, path, message: `Creating ${path}` }));
    const { refreshTree } = await import('../workspace/page/tree.ts');
    await refreshTree();
    platform.script(TURN, stream(...told, final('Look.')));
    await ask('what is there?');
    await says('Updating check.js');
    await says('Creating more.js');
  });

  // The reply brings no change at all. The quoted words and the file name in the prompt are enough
  // to turn "Closed" into "Open".
  test('offers the replacement that the prompt consists of when the reply has none', async () => {
    // `write` takes a path relative to the home folder, so the folder and the separator after it
    // are cut from the full project path.
    app.home.write(`${project.slice(app.home.folder.length + 1)}/sign.html`, '<h1>Closed</h1>\n');
    platform.script(TURN, stream(final('The heading should say so.')));
    await ask('Change "Closed" to "Open" in sign.html');
    await button('Review & Apply').click();
    await expect.poll(() => read('sign.html')).toBe('<h1>Open</h1>\n');
  });

  // The program runs as it is on disk. While the change waits, the output says so and shows "2 of
  // 3"; after the review the result follows the file's line directly, with no remark between them.
  test('a program that runs while a change to it waits says so', async () => {
    const { openFileByPath } = await import('../editor/page/documents.ts');
    const { output, runCurrentFileNow, lastRunExitCode } = await import('../run/page/run.ts');
    const run = async () => {
      await runCurrentFileNow(await openFileByPath(join(project, 'check.js')));
      await expect.poll(() => lastRunExitCode.value).toBeDefined();
      return output.text();
    };
    const change = { type: 'write_full_file', path: 'check.js', content: 'console.log("3 of 3");\n' };
    platform.script(TURN, stream(final('Done.', change)));
    await ask('mend check.js');
    await button('Review & Apply').waitFor();
    expect(await run()).toMatch(/without the change that waits for your review\]\n2 of 3/);
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('3 of 3');
    expect(await run()).toMatch(/check\.js\n3 of 3/);
  });

  // The "not" reaches as far as `footer.txt` and leaves `header.txt` allowed, though both stand in
  // one sentence. The agent created both, so the review shows both and ticks one.
  test('leaves what the prompt rules out unticked, beside the words that do', async () => {
    const create = (path: string) => ({ type: 'create_file', path, content: 'new\n' });
    platform.script(TURN, stream(final('I created both.', create('header.txt'), create('footer.txt'))));
    await ask('not footer.txt, header.txt!');
    await button('Review & Apply').click();
    await says('you wrote “not footer.txt”');
    await button('Apply').click();
    // Waits for the wanted file first. Checked straight away, the absence of the other one would
    // prove nothing.
    await expect.poll(() => existsSync(join(project, 'header.txt'))).toBe(true);
    expect(existsSync(join(project, 'footer.txt'))).toBe(false);
  });

  // Two files are changed and undone, then one of them is changed again. "The other one" names no
  // file, so the third request must bring `far/away.js` by itself, with the text it has after the
  // undo.
  test('gets along what of its work was undone, also when it has done something else since', async () => {
    app.home.write(`project${projects}/far/away.js`, 'far();\n');
    // So many are not all sent.
    for (let other = 0; other < 40; other++)
      app.home.write(`project${projects}/other${other}.js`, 'other();\n');
    const change = (path: string) => ({ type: 'write_full_file', path, content: `// ${path}\n` });
    // The first one opens in a tab, from which it goes along anyway.
    const both = stream(final('Done.', change('check.js'), change('far/away.js')));
    platform.script(TURN, both, stream(final('That too.', change('check.js'))));
    await ask('tidy check.js and far/away.js');
    await button('Review & Apply').click();
    await button('Apply').click();
    await button('Undo').click();
    await says(/2 files undone/);
    await ask('now check.js');
    await says('That too.');
    await ask('no, put the other one back');
    await expect.poll(() => platform.requests(TURN)).toHaveLength(3);
    expect(platform.requests(TURN)[2]!.body).toMatchObject({
      context: { files: expect.arrayContaining([{ path: 'far/away.js', content: 'far();\n' }]) },
    });
  });

  // The reply claims that the count is right, but its change was only waiting. The next request
  // adds to the agent's own words in the history what really happened, so the agent does not build
  // on its claim.
  test('knows what its earlier words have really come to', async () => {
    const change = { type: 'write_full_file', path: 'check.js', content: 'console.log("all 3 passed");\n' };
    platform.script(TURN, stream(final('The count is right now.', change)));
    await ask('fix the count');
    await says('1 file to review');
    await ask('It is still wrong');
    await expect.poll(() => platform.requests(TURN)).toHaveLength(2);
    // The empty object matches any first entry; what counts is the text of the second.
    expect(platform.requests(TURN)[1]!.body).toMatchObject({
      history: [{}, { text: 'The count is right now.\n\n(Really done: 1 file to review · no commands run)' }],
    });
  });

  // The person's words outweigh the command's need, so it runs on the old file. The agent learns
  // why from `stderr`, and the change waits for a review instead of being lost. Dismissing it
  // leaves the file as it was read at the start.
  test('runs a command without the changes that the person has ruled out', async () => {
    const change = { type: 'write_full_file', path: 'check.js', content: 'console.log("all 3 passed");\n' };
    const before = read('check.js');
    const reason = "you wrote “don't touch check.js”";
    platform.script(TURN, stream(...asksToRun('node check.js', change)));
    platform.script(AFTER_COMMAND, stream(final('It ran.', change)));
    await ask("fix the count, but don't touch check.js");
    await says(`check.js waits for a review: ${reason}.`);
    await button('OK').click();
    await expect
      .poll(() => platform.requests(AFTER_COMMAND)[0]?.body)
      .toMatchObject({ result: { stderr: expect.stringContaining(reason) } });
    await says('1 file to review');
    await button('Dismiss').click();
    expect(read('check.js')).toBe(before);
  });

  // In the first half the prompt orders no change, but the question for the command names the
  // file, so OK agrees to both. The new text sets no exit code, hence the pass and the empty
  // `stderr`. In the second half the prompt rules the file out, and a second command follows: the
  // change has to outlast both.
  test('changes the files that the question for a command names, and loses none that wait by the next command', async () => {
    const change = { type: 'write_full_file', path: 'check.js', content: 'console.log("all 3 passed");\n' };
    const start = stream(...asksToRun('node check.js', change));
    platform.script(TURN, start, start);
    platform.script(AFTER_COMMAND, stream(final('It passes.')));
    await ask('it fails, what now?');
    await says('1 file changes before it runs:');
    await button('OK').click();
    await says('Changed 1 file · node check.js passed');
    expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({
      result: { stdout: 'all 3 passed\n', stderr: '' },
    });
    await button('Undo').click();

    platform.script(AFTER_COMMAND, stream(...asksToRun('node --version')), stream(final('It should pass.')));
    await ask("why does it still fail? Don't touch check.js");
    await button('OK').click();
    await says('node --version');
    await button('OK').click();
    await says('It should pass.');
    await says(/^1 file to review · /);
  });

  // A declined command and a stopped turn both end without the change having been written. In
  // either case it moves to a card: the first is dismissed here, the second applied.
  test('keeps for a review what the agent had ready when it was declined or stopped', async () => {
    const change = { type: 'write_full_file', path: 'check.js', content: 'console.log("all 3 passed");\n' };
    platform.script(
      TURN,
      stream(...asksToRun('node check.js', change)),
      stream(...asksToRun('node x.js', change)),
    );
    platform.script(AFTER_COMMAND, stream(final('Then I leave it at that.')));
    await ask('fix the count');
    await button('Cancel').click();
    await says('Then I leave it at that.');
    await says('1 file to review · node check.js declined');
    await button('Dismiss').click();

    await ask('fix the count');
    await says('node x.js');
    await button('Stop agent').click();
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('all 3 passed');
  });

  // With an empty prompt only Stop is there; the queue button appears once something is written.
  // The held answer keeps the first turn running until the second prompt is in the queue.
  test('with the mouse another prompt is queued, too, while the agent works', async () => {
    const answer = held(stream(final('Here it is.')));
    platform.script(TURN, answer, stream(final('Done as well.')));
    await ask('show the count');
    await button('Stop agent').waitFor();
    await expect(button('Queue prompt').count()).resolves.toBe(0);
    await prompt().fill('and the sum');
    await button('Queue prompt').click();
    await says('Queued prompts (1)');
    answer.release();
    await says('Done as well.');
  });

  // The edit searches for `gone()`, which `check.js` does not contain. Stopping the turn tests the
  // change against the file, so the page reports it as not made instead of offering a review that
  // could not succeed.
  test('a change that fits nowhere is on offer no more once the agent is stopped', async () => {
    const change = { type: 'apply_edit', path: 'check.js', search: 'gone()', replace: 'here()' };
    platform.script(TURN, stream(...asksToRun('node x.js', change)));
    await ask('fix the count');
    await says('node x.js');
    await button('Stop agent').click();
    await says(/check\.js not changed/);
    await expect.poll(() => button('Review & Apply').count()).toBe(0);
  });

  // The first reply describes a problem and brings no change. The button sends the same prompt to
  // another endpoint with a demand for file actions, and the answer is one piece of JSON instead
  // of a stream.
  test('asks for the changes that a reply may only talk of once somebody wants them', async () => {
    platform.script(TURN, stream(final('The count in check.js is wrong.')));
    const change = { type: 'write_full_file', path: 'check.js', content: 'new\n' };
    platform.script('sorvik/ai-chat', json({ success: true, actions: [change] }));
    await ask('the count is off');
    await button('Ask for the changes').click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toBe('new\n');
    expect(platform.requests('sorvik/ai-chat')[0]!.body).toMatchObject({
      message: expect.stringMatching(/^the count is off\n\nReturn structured file actions only\./),
      context: { composer_mode: 'agent' },
    });
  });

  // One of the two changes fits and is applied, the other is not. Asked again, the agent must be
  // told of `made.js`, or it might propose to create it once more.
  test('knows what it has written when it is asked again for what did not fit', async () => {
    const made = { type: 'create_file', path: 'made.js', content: 'made();\n' };
    const unfit = { type: 'apply_edit', file: 'check.js', original_snippet: 'nowhere', new_snippet: 'new' };
    const answer = final('I created made.js and use it in check.js.', made, unfit);
    platform.script(TURN, stream(final('Which part?')), stream(answer));
    await ask('fix check.js');
    await says('Which part?');
    platform.script('sorvik/ai-chat', json({ success: true, actions: [] }));
    await ask('create made.js and use it in check.js');
    await button('Review & Apply').click();
    await button('Apply').click();
    // The request lists the files of the workspace, so the new one has to stand in the tree before
    // the button is pressed.
    await app.page.getByRole('treeitem', { name: 'made.js' }).waitFor();
    // This endpoint may have been called before the click, so the test compares the number of
    // requests and then looks at the newest.
    const earlier = platform.requests('sorvik/ai-chat').length;
    await button('Ask for the changes').click();
    await expect.poll(() => platform.requests('sorvik/ai-chat').length).toBeGreaterThan(earlier);
    // The history ends with the turn before. The prompt that is asked again is not part of it, as
    // it goes out as the message.
    expect(platform.requests('sorvik/ai-chat').at(-1)!.body).toMatchObject({
      context: { workspace_tree: ['check.js', 'made.js'] },
      history: [{ text: 'fix check.js' }, { text: expect.stringMatching(/^Which part\?/) }],
    });
    await says('There is nothing to apply: the agent has given no changes of files.');
    // An empty list of actions is no failure of the request: the page says that there is nothing
    // to apply, and the button stays for another try.
    await button('Ask for the changes').waitFor();
  });

  // A pipe is refused before anybody is asked, so no question may have to be answered here. The
  // second command has 99 times five characters of file names, and its line is shortened with an
  // ellipsis so that the reason stays readable.
  test('asks nobody about a command that must not run, and says why', async () => {
    platform.script(TURN, stream(...asksToRun('node check.js | sort')));
    await ask('sort the output of check.js');
    await says('node check.js | sort did not run: Shell chaining/operators are not allowed');
    await says('No file changes · node check.js | sort did not run');
    platform.script(TURN, stream(...asksToRun(`node check.js ${'a.js '.repeat(99)}| sort`)));
    await ask('sort them all');
    await says(/… did not run: Shell chaining/);
  });

  // Two turns in the same folder ask for the same command. The remark about `make` comes with the
  // first question and is missing from the second.
  test('says once for a folder that a tool also starts what its files name', async () => {
    const told = '“make” may also run what this folder’s files tell it to';
    for (const isFirst of [true, false]) {
      platform.script(TURN, stream(...asksToRun('make -n')));
      platform.script(AFTER_COMMAND, stream(final('Nothing to do.')));
      await ask('what would make do?');
      await says('The coding agent wants to run this');
      if (isFirst) await says(told);
      else await isSilentOn(told);
      await button('OK').click();
      // Without this wait the second prompt would be queued behind the first turn.
      await button('Send').waitFor();
    }
  });

  // The agent reports a finished `npm run unit` with exit code 0, though the page never ran it.
  // Its narration may stand as its own words, with the formatting marks removed, but neither the
  // log nor the summary may name that command.
  test('believes no word about commands that did not run', async () => {
    const shell = { type: 'status', kind: 'shell', command: 'npm run unit' };
    platform.script(
      TURN,
      stream(
        shell,
        { ...shell, status: 'success', phase: 'finished', exit_code: 0 },
        { type: 'status', kind: 'narrate', message: 'All `tests` **passed**.' },
        ...asksToRun('node check.js'),
      ),
    );
    platform.script(AFTER_COMMAND, stream(final('All tests passed. Only check.js was left out.')));
    await ask('run the tests of check.js');
    await says('The coding agent wants to run this');
    await says(/^All tests passed\.$/);
    await isSilentOn(/npm run unit/);
    await button('Cancel').click();
    await says('All tests passed. Only check.js was left out.');
    await says('No file changes · node check.js declined');
    await isSilentOn(/Verification passed|npm run unit/);

    // The counterpart: here a command has really run, so the same words are let through. `node
    // --check` only parses the file, so it passes although `check.js` itself would end with exit
    // code 3.
    platform.script(TURN, stream(...asksToRun('node --check check.js')));
    platform.script(AFTER_COMMAND, stream(final('Verification passed.')));
    await ask('check the syntax of check.js');
    await button('OK').click();
    await says('Verification passed.');
  });

  // The path imitates the summary, with its dots and the claim that a command passed. It is shown
  // in quotation marks and without the backticks, beside the true "no commands run". The two
  // leading dots lead out of the folder, so nothing is created.
  test('takes no word from the name of a file into what it says itself', async () => {
    const path = '../a · `npm test` passed · b';
    platform.script(TURN, stream(final('Done.', { type: 'create_file', path, content: 'x' })));
    await ask('create a file');
    await says('no commands run · “a · npm test passed · b” left alone: it lies outside the folder');
  });

  // Nothing is scripted, so the platform answers by itself. The single request belongs to the
  // second prompt, and the stopped one must not turn up in its history either.
  test('asks nothing of the agent when it is stopped before it has begun', async () => {
    await prompt().fill('create late.txt');
    // Both keys are sent within one call in the page, so Escape follows before anything that Enter
    // has put off can go on. Two separate key presses would leave time for the request to leave.
    await prompt().evaluate((box) => {
      for (const key of ['Enter', 'Escape'])
        box.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    });
    await says('AI stream stopped (Esc)');
    // A prompt stopped this early goes back into the box, so the words are not lost.
    expect(await prompt().inputValue()).toBe('create late.txt');
    await ask('create next.txt');
    await says('I created next.txt.');
    expect(platform.requests(TURN)).toHaveLength(1);
    expect(JSON.stringify(platform.requests(TURN)[0]!.body)).not.toContain('late.txt');
  });

  // The first Escape declines the command. The second, pressed out of habit, must not stop the
  // turn; the pause of 200 ms keeps the answer away long enough for the key to arrive while the
  // agent still works.
  test('goes on where Escape, pressed twice, was meant for its command', async () => {
    platform.script(TURN, stream(...asksToRun('node check.js')));
    platform.script(AFTER_COMMAND, stream({ pause: 200 }, final('Then I leave it out.')));
    await ask('run check.js');
    await says('The coding agent wants to run this');
    await button('Cancel').press('Escape');
    await prompt().press('Escape');
    await says('Then I leave it out.');
  });

  // The first Escape is spent on the open list, and the second follows F7. Had either reached the
  // turn, the held answer would not appear after its release.
  test('goes on where Escape closes what is open beside it, or was meant for a game that starts', async () => {
    const answer = held(stream(final('It is fine.')));
    platform.script(TURN, answer);
    const { runCommand } = await import('../workbench/page/commands.ts');
    await runCommand('open-suggestions');
    const list = () => app.page.getByText('Editor Suggestions').count();
    await expect.poll(list).toBe(1);
    await ask('is check.js fine?');
    // Makes sure that a turn is running when Escape is pressed; before that the key would have
    // nothing to stop and the test would prove nothing.
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    await prompt().press('Escape');
    await expect.poll(list).toBe(0);
    for (const key of ['F7', 'Escape']) await prompt().press(key);
    answer.release();
    await says('It is fine.');
  });

  // Escape stops the turn of the chat it is pressed in. The new chat has none, so the held answer
  // still arrives in the first one.
  test('goes on where Escape is pressed in another chat', async () => {
    const answer = held(stream(final('It is fine.')));
    platform.script(TURN, answer);
    await ask('is check.js fine?');
    await button('New chat').click();
    await prompt().press('Escape');
    answer.release();
    await button('Other chat').click();
    await says('It is fine.');
  });

  // First the request itself is broken off, which the platform sees as cancelled. Then a running
  // command is stopped, and the late end of that command must neither be reported as a run nor
  // disturb the next turn.
  test('stops while the agent thinks and while its command runs', async () => {
    platform.script(TURN, stream({ type: 'status', kind: 'read', path: 'check.js' }, { end: 'silent' }));
    await ask('fix check.js');
    await says('Reading check.js');
    await button('Stop agent').click();
    await expect.poll(() => platform.requests(TURN)[0]!.cancelled).toBe(true);

    // It ends once there is a file of this name.
    const slow =
      "const wait = setInterval(() => require('fs').existsSync('go') && clearInterval(wait), 20);\n";
    app.home.write(`project${projects}/slow.js`, slow);
    platform.script(
      TURN,
      stream(...asksToRun('node slow.js')),
      stream({ pause: 2500 }, final('The next answer.')),
    );
    await ask('run slow.js');
    await button('OK').click();
    await says('Running node slow.js');
    await button('Stop agent').click();
    // Lets the program end in case it is still running, at a time when the turn it belonged to is
    // already over.
    app.home.write(`project${projects}/go`, '');
    await ask('fix check.js');
    await says('The next answer.');
    await says('Stopped: node slow.js');
    await isSilentOn('"node slow.js" ran');
    const { aiHistory } = await import('../chat/page/history.ts');
    // The newest prompt stands first. "fix check.js" was asked twice, once stopped and once
    // answered, and has a single entry with the answer. The stopped command's prompt stays, with
    // an empty response.
    await expect
      .poll(() => aiHistory.peek().map(({ prompt, response }) => [prompt, response]))
      .toEqual([
        ['fix check.js', 'The next answer.'],
        ['run slow.js', ''],
      ]);
  });

  // Entries with an empty response hold no conversation to open. Choosing one puts its words into
  // the prompt, and choosing a second must not leave a further chat behind, so the number of chats
  // is compared.
  test('prompts without an answer are looked at in one chat, one after the other', async () => {
    const { pushAiHistory } = await import('../chat/page/history.ts');
    const { chats } = await import('../chat/page/chats.ts');
    const asked = ['first stopped', 'second stopped'];
    for (const text of asked) pushAiHistory(text, '');
    const list = document.getElementById('aiHistoryPopover')!;
    // Imitates the event that a popover sends when it opens, as nothing here really opens it.
    // `newState` is added by hand because a plain `Event` does not have it.
    list.dispatchEvent(Object.assign(new Event('toggle'), { newState: 'open' }));
    const before = chats.peek().length;
    for (const text of asked) {
      await app.page.getByRole('option', { name: text }).click();
      await expect.poll(() => prompt().inputValue()).toBe(text);
    }
    expect(chats.peek().length).toBe(before);
    await prompt().fill('');
  });

  // Prompts queue up behind a question that only the person can answer. After Stop the queue does
  // not start by itself: one prompt is taken back, and the rest go out on request.
  test('lets prompts wait while the person is asked, and gives them back after Stop', async () => {
    platform.script(TURN, stream(...asksToRun('node check.js')));
    await ask('run check.js');
    await says('The coding agent wants to run this');
    for (const text of ['first', 'second', 'third', 'fourth']) await ask(text);
    await says('Queued prompts (4)');
    await says('The agent first needs your answer above.');
    await prompt().fill('fifth');
    await button('Stop agent').click();
    await button('Back into the prompt').first().click();
    // The prompt taken back goes in front of what is already written, with an empty line between
    // them, so neither text is lost.
    await expect.poll(() => prompt().inputValue()).toBe('first\n\nfifth');
    await button('Run next').click();
    // Four requests: the stopped one, then "second", "third" and "fourth". "first" is back in the
    // prompt, and "fifth" was never sent.
    await expect.poll(() => platform.requests(TURN)).toHaveLength(4);
    // "Again" may mean a prompt that got no answer.
    expect(platform.requests(TURN)[1]!.body).toMatchObject({
      message: 'second',
      history: [
        { role: 'user', text: 'run check.js' },
        { role: 'model', text: expect.stringContaining('no answer') },
      ],
    });
    await prompt().fill('');
  });

  // The server answers with its process id, so the test can tell whether the same process is still
  // there. After the next prompt the id is unchanged; after a new start on the same port it
  // differs, which needs the old server to have given up the port.
  test('servers that it starts run on beside it, each in a place of its own', async () => {
    // The address is printed in pieces with colour codes between them, as many servers do, so it
    // is no plain text until the codes are removed.
    const server = `require('node:http').createServer((_, response) => response.end(String(process.pid)))
      .listen(PORT, function () { console.log('\\x1b[36mhttp://localhost:\\x1b[1m' + this.address().port + '\\x1b[0m') });\n`;
    const write = (port: number) =>
      app.home.write(`project${projects}/server.js`, server.replace('PORT', String(port)));
    // Port 0 lets the system choose a free one; the real port is then read from what the server
    // prints.
    write(0);
    const start = stream(...asksToRun('node server.js'));
    platform.script(TURN, start, stream(final('The next answer.')), start);
    platform.script(AFTER_COMMAND, stream(final('It runs.')), stream(final('It runs again.')));
    await ask('start the server');
    await button('OK').click();
    await says('It runs.');
    await says('No direct edits · node server.js left running');
    const resultOf = (at: number) =>
      (platform.requests(AFTER_COMMAND)[at]!.body as { result: { stdout: string } }).result;
    // A server that runs on has no exit code, so the agent gets `null`, and `stderr` tells it why.
    const runsOn = { ok: true, exit_code: null, stderr: expect.stringContaining('runs on') };
    expect(resultOf(0)).toMatchObject(runsOn);
    const addressOf = (at: number) => stripVTControlCharacters(resultOf(at).stdout).trim();
    const address = addressOf(0);
    const answer = (from = address) => fetch(from).then((response) => response.text());
    const first = await answer();
    await ask('fix check.js');
    await says('The next answer.');
    expect(await answer()).toBe(first);

    // Started anew it takes its own place, and its port.
    write(Number(new URL(address).port));
    await ask('start it again');
    await button('OK').click();
    await says('It runs again.');
    expect(await answer()).not.toBe(first);
    app.home.write(`project${projects}/other.js`, server.replace('PORT', '0'));
    platform.script(TURN, stream(...asksToRun('node other.js')));
    platform.script(AFTER_COMMAND, stream(final('Both run.')));
    await ask('start the other one, too');
    await button('OK').click();
    await says('Both run.');
    const { showPanel } = await import('../workbench/page/panel.ts');
    showPanel('output');
    // Each server has a place of its own in the output panel. Both have to answer before they are
    // stopped, or a stop that hit the wrong one would go unnoticed. A refused connection counts as
    // "gone".
    for (const [name, from] of [
      ['node server.js', address],
      ['node other.js', addressOf(2)],
    ] as const) {
      expect(await answer(from)).toMatch(/^\d+$/);
      await button(name).click();
      await button('Stop').click();
      await expect.poll(() => answer(from).catch(() => 'gone')).toBe('gone');
    }
  });

  // The program prints without end and names no address, so nothing marks it as a server. The
  // person's click ends the waiting: the agent gets its answer while the program goes on.
  test('a command without an end holds up no chat once the person lets it run on', async () => {
    app.home.write(`project${projects}/watch.js`, "setInterval(() => console.log('tick'), 100);");
    platform.script(TURN, stream(...asksToRun('node watch.js')));
    platform.script(AFTER_COMMAND, stream(final('It watches.')));
    await ask('watch the files');
    await button('OK').click();
    await button('Let It Run On').click();
    await says('It watches.');
    await says('No direct edits · node watch.js left running');
    expect(await button('Let It Run On').count()).toBe(0);
    const { showPanel } = await import('../workbench/page/panel.ts');
    showPanel('output');
    // The program would not end by itself, so it is stopped here.
    await button('Stop').click();
    await says('Server stopped');
  });

  // The output looks like that of a server, with an address in it, but the program is a test and
  // ends after five seconds with exit code 3. Were it left running as a server, the agent would
  // get `null` instead of the failure.
  test('tests that start a server run to their end', async () => {
    const text = "console.log('http://localhost:1'); setTimeout(() => process.exit(3), 5_000);";
    app.home.write(`project${projects}/shop.test.js`, text);
    platform.script(TURN, stream(...asksToRun('node shop.test.js')));
    platform.script(AFTER_COMMAND, stream(final('They fail.')));
    await ask('run the tests');
    await button('OK').click();
    await says('They fail.');
    expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({ result: { ok: false, exit_code: 3 } });
  });

  // The folder is changed while a command waits for an answer. The question has to go with its
  // folder, and the agent must get no result for a command that nobody decided on.
  test('sends no answer for a question that outlived its folder', async () => {
    platform.script(TURN, stream(...asksToRun('node check.js')));
    await ask('run check.js');
    await says('The coding agent wants to run this');
    // Not awaited yet, because the opening itself waits for the answer to the dialog below.
    const opening = openProject(`project${++projects}`);
    await says('The agent would stop its work');
    await button('Open').click();
    await opening;
    await expect.poll(() => app.page.getByRole('alertdialog').count()).toBe(0);
    expect(platform.requests(AFTER_COMMAND)).toHaveLength(0);
  });

  // The first answer is held until the second prompt is in the queue. The second request is put
  // together only when its turn comes, so its history already holds the first prompt and the reply
  // to it.
  test('lets the next prompt wait, and tells it of the one before', async () => {
    const first = held(stream(final('The first answer.')));
    platform.script(TURN, first);
    await ask('fix check.js');
    await ask('create second.txt');
    await says('Queued prompts (1)');
    first.release();
    await says('I created second.txt.');
    await says('The first answer.');
    expect(read('second.txt')).toBe('Hello\n');
    expect(platform.requests(TURN)[1]!.body).toMatchObject({
      message: 'create second.txt',
      history: [{ role: 'user', text: 'fix check.js' }, { role: 'model' }],
    });
  });

  // Shared by the tests below, some of which declare a `change` of their own. It names its fields
  // `file`, `original_snippet` and `new_snippet`, where edits above use `path`, `search` and
  // `replace`; both forms have to be understood.
  const change = {
    type: 'apply_edit',
    file: 'check.js',
    original_snippet: '2 of 3',
    new_snippet: '3 of 3',
  };

  // Dismissing removes the card but not the changes. They can still be opened from the reply,
  // whose text names the file in a line of its own.
  test('lets changes that were put aside be reviewed from the reply', async () => {
    platform.script(TURN, stream(final('All pass.\n\n[[FILE_ACTION: MODIFY | check.js | +1 -1]]', change)));
    await ask('fix check.js');
    await button('Dismiss').click();
    await button('Review').last().click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('3 of 3 passed');
    await says('Applied 1 file change');
  });

  // `other.js` is unticked as a whole, so it stays on the card while `check.js` is written.
  // Undoing `check.js` must not disturb what waits: the second review writes `other.js`, and the
  // summary counts one file changed and one undone.
  test('keeps on its card the files of which nothing was taken', async () => {
    app.home.write(`project${projects}/other.js`, 'one\n');
    const other = { type: 'apply_edit', file: 'other.js', original_snippet: 'one', new_snippet: 'two' };
    platform.script(TURN, stream(final('Both are better now.', change, other)));
    await ask('tidy check.js and other.js');
    await button('Review & Apply').click();
    await app.page.getByLabel('All changes of other.js').click();
    await button('Apply Selected').click();
    await expect.poll(() => read('check.js')).toContain('3 of 3 passed');
    await says('1 proposed file change');
    expect(read('other.js')).toBe('one\n');
    await button('Undo').click();
    await says('1 file undone');
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('other.js')).toBe('two\n');
    await says('Changed 1 file · 1 file undone · no commands run');
  });

  // Undo works per file. After the first one the review holds `one.js` alone, and applying it
  // brings the count back to two files. Later `two.js` is undone by its own button and the rest by
  // the general one, and the review then holds both.
  test('of several files one can be taken back, and taken again while the others stand', async () => {
    const create = (path: string) => ({ type: 'create_file', path, content: 'new\n' });
    platform.script(TURN, stream(final('Both are there.', create('one.js'), create('two.js'))));
    await ask('create one.js and two.js');
    await button('Undo one.js').click();
    await says('1 undone file change');
    await button('Review').click();
    await says('Expanded 1/1');
    await button('Apply').click();
    await says('Changed 2 files · no commands run');
    expect(read('one.js')).toBe('new\n');
    await expect(app.page.getByText('1 undone file change').count()).resolves.toBe(0);

    await button('Undo two.js').click();
    await says('1 undone file change');
    await button('Undo').click();
    await says('2 undone file changes');
    await button('Review').click();
    for (const name of ['one.js', 'two.js']) await app.page.getByLabel(`New file ${name}`).waitFor();
    await button('Cancel').click();
  });

  // Both files are created under `src`, which then becomes `lib`. Undo has to find them under the
  // new name. `two.js` has been rewritten by hand meanwhile, so it is left as it is and reported,
  // while `one.js` is removed.
  test('knows its files under the names that somebody has given their folder since', async () => {
    const create = (name: string) => ({
      type: 'create_file',
      path: `src/${name}.js`,
      content: `${name}();\n`,
    });
    platform.script(TURN, stream(final('Both are there.', create('one'), create('two'))));
    await ask('create src/one.js and src/two.js');
    await says('Changed 2 files · no commands run');
    await app.page.getByRole('treeitem', { name: 'src', exact: true }).click();
    await app.page.getByRole('tree').press('F2');
    await app.page.getByLabel('Enter a new name.').fill('lib');
    await button('Rename').click();
    await app.page.getByRole('treeitem', { name: 'lib', exact: true }).waitFor();
    app.home.write(`project${projects}/lib/two.js`, 'mine();\n');
    await button('Undo').click();
    await says(/^Changed 1 file · 1 file undone · .*two\.js not taken back/);
    expect([existsSync(join(project, 'lib/one.js')), read('lib/two.js')]).toEqual([false, 'mine();\n']);
  });

  // One action with two edits gives two parts that can be chosen apart. Without the second, the
  // file reads "1, two" and the card keeps the rest. After Undo and Dismiss both parts can still
  // be applied one after the other, first to "1, two", then to "1, 2".
  test('still offers the part of a file that was left out', async () => {
    app.home.write(`project${projects}/other.js`, 'one\ntwo\n');
    const edits = [
      { old_text: 'one', new_text: '1' },
      { old_text: 'two', new_text: '2' },
    ];
    platform.script(
      TURN,
      stream(final('Both are numbers now.', { type: 'apply_edit', file: 'other.js', edits })),
    );
    await ask('write the words in other.js as numbers');
    await button('Review & Apply').click();
    const part = app.page.getByLabel('Edit [hunk 2/2] other.js');
    // The checkbox carries the removed and added lines as its description, so that a screen reader
    // can tell the parts of one file apart.
    const said = await part.evaluate((choice) => choice.getAttribute('aria-description'));
    expect(said).toBe('removed: two\nadded: 2');
    await part.click();
    await button('Apply Selected').click();
    await says('Changed 1 file · 1 file to review · no commands run');
    expect(read('other.js')).toBe('1\ntwo\n');
    await button('Undo').click();
    await says(/1 file undone/);
    await button('Dismiss').click();
    for (const text of ['1\ntwo\n', '1\n2\n']) {
      await button('Review').first().click();
      await button('Apply').click();
      await expect.poll(() => read('other.js')).toBe(text);
    }
  });

  // The edit of `other.js` searches for "three", which is not in it. This must not hold up the
  // change that fits, and the summary has to name both outcomes.
  test('says what of the reviewed changes could not be made', async () => {
    app.home.write(`project${projects}/other.js`, 'one\n');
    const other = { type: 'apply_edit', file: 'other.js', original_snippet: 'three', new_snippet: 'two' };
    platform.script(TURN, stream(final('Both are better now.', change, other)));
    await ask('tidy check.js and other.js');
    await button('Review & Apply').click();
    await button('Apply').click();
    await says(/^Changed 1 file · .*other.js not changed: Could not find/);
  });

  // Two edits of one file make one entry with two checkboxes. The second is unticked, and Enter on
  // it applies the rest: the count changes and the exit code stays 3.
  test('shows a file once in the review, with a choice for each of its changes', async () => {
    const second = { ...change, original_snippet: 'exitCode = 3', new_snippet: 'exitCode = 0' };
    platform.script(TURN, stream(final('All pass now.', change, second)));
    await ask('fix check.js');
    await button('Review & Apply').click();
    await says('Expanded 1/1');
    const choice = app.page.getByLabel('Edit check.js').last();
    await choice.click();
    await choice.press('Enter');
    await expect.poll(() => read('check.js')).toContain('3 of 3 passed");\nprocess.exitCode = 3');
  });

  // The agent quotes "two // 2" where the file has "two", so the search fails. The new text
  // "three" does stand in the file already, but that does not show that the edit was made, as the
  // lines to be removed are still there.
  test('an edit that takes lines away and quotes them wrongly is not said to be there already', async () => {
    app.home.write(`project${projects}/other.js`, 'one\ntwo\nthree\n');
    const old = 'one\ntwo // 2\nthree';
    const edit = { type: 'apply_edit', file: 'other.js', original_snippet: old, new_snippet: 'three' };
    platform.script(TURN, stream(final('Only three is left.', edit)));
    await ask('leave only three in other.js');
    await says(/other.js not changed: Could not find/);
  });

  // The agent sends the whole file with the text that it already has. There is nothing to review,
  // so the page says so and shows no card.
  test('offers no change that changes nothing', async () => {
    const same = { type: 'write_full_file', path: 'check.js', content: read('check.js') };
    platform.script(TURN, stream(final('It is as you like it.', same)));
    await ask('make check.js print the count');
    await says('check.js reads so already');
    await isSilentOn('1 proposed file change');
  });

  // The first turn ends while the second prompt waits, so the second starts at once and is held.
  // The card of the first has to stay usable while the agent works on something else.
  test('still offers its changes when the next one has begun', async () => {
    const first = held(stream(final('All pass now.', change)));
    const second = held(stream(final('The second answer.')));
    platform.script(TURN, first, second);
    await ask('fix check.js');
    await ask('explain check.js');
    first.release();
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('check.js')).toContain('3 of 3 passed');
    second.release();
    await says('The second answer.');
  });

  // Two cards wait for the same file, each with an edit of another line. Applying one must neither
  // drop the other nor make it unfit, so in the end both lines have changed.
  test('keeps what one turn proposes while that of another is applied', async () => {
    const second = { ...change, original_snippet: 'exitCode = 3', new_snippet: 'exitCode = 0' };
    const first = held(stream(final('First.', change)));
    platform.script(TURN, first, stream(final('Second.', second)));
    await ask('fix check.js');
    await ask('fix its exit code');
    first.release();
    await says('1 proposed file change');
    for (const _ of [change, second]) {
      await button('Review & Apply').first().click();
      await button('Apply').click();
      await says('Applied 1 file change');
      // The closing review has to be gone before the next round, so that its buttons are not taken
      // for those of the next one.
      await expect.poll(() => app.page.getByRole('dialog', { name: 'Review' }).count()).toBe(0);
    }
    await expect.poll(() => read('check.js')).toContain('3 of 3 passed");\nprocess.exitCode = 0');
  });

  // The command changes `check.js`, and then the answer after it fails with "Too many requests".
  // The new attempt starts with a fresh turn, which has to send the file as it is now, and the
  // summary must still name the command and its change.
  test('tries again while the provider is busy, and still tells what it has done before', async () => {
    app.home.write(
      `${basename(project)}/count.js`,
      'require("fs").writeFileSync("check.js", "let passed = " + 3);',
    );
    platform.script(TURN, stream(...asksToRun('node count.js')), stream(final('Now it worked.')));
    // whatever the ended stream still says
    platform.script(AFTER_COMMAND, stream({ type: 'error', message: 'Too many requests' }, { pause: 300 }));
    await ask('fix check.js');
    await button('OK').click();
    await says('Retrying (2/3)…');
    await says('Now it worked.');
    await says('Changed 1 file · node count.js ran');
    await says('Sent with your prompt: check.js');
    // The script writes the number separately, as `"let passed = " + 3`, so the searched text does
    // not occur in `count.js` itself. It can come only from the changed `check.js`.
    const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('let passed = 3'));
    expect(sent, 'the file as the command has left it').toEqual([false, true]);
  });

  // Three busy answers use up all three attempts. After the last one the page gives its final
  // message, and the line about the attempt has to disappear.
  test('speaks of no further attempt once there is none', async () => {
    const busy = json({ message: 'Too many requests' }, 429);
    platform.script(TURN, busy, busy, busy);
    await ask('explain check.js');
    await says('Finishing your request (attempt 3 of 3)…');
    await says(/^QAV could not finish this request just now/);
    await isSilentOn(/attempt 3 of 3/);
    await button('Dismiss').click();
  });

  // A failure with status 500 is shown at once, and the person sends the prompt again. Both
  // requests carry the same message, and the draft in the box is neither sent nor cleared.
  test('sends a prompt again that failed, and leaves alone what is written meanwhile', async () => {
    platform.script(TURN, json({ message: 'Out of order' }, 500), stream(final('It counts.')));
    await ask('explain check.js');
    await says('Out of order');
    await prompt().fill('and then');
    await button('Regenerate').click();
    await says('It counts.');
    expect(platform.requests(TURN).map(({ body }) => (body as { message: string }).message)).toEqual([
      ...['explain check.js', 'explain check.js'],
    ]);
    expect(await prompt().inputValue()).toBe('and then');
    await prompt().fill('');
  });

  // The first attempt has already written `one.js`. Taking its place means deleting that file
  // before the second attempt adds `two.js`, so both never remain.
  test('another attempt may take the place of the first', async () => {
    const add = (name: string) => ({ type: 'create_file', path: name, content: `${name}\n` });
    platform.script(TURN, stream(final('One.', add('one.js'))), stream(final('Two.', add('two.js'))));
    await ask('create a file for the cart');
    await button('Undo and Regenerate').click();
    await says('Two.');
    await expect.poll(() => existsSync(join(project, 'two.js'))).toBe(true);
    expect(existsSync(join(project, 'one.js'))).toBe(false);
  });

  // The last review writes the edits of both turns. Regenerating the second takes back `list.js`
  // and the exit code, which returns to 3, but "3 of 3" belongs to the first turn and has to stay.
  test('another attempt takes back the lines of the first alone, whichever review has brought them', async () => {
    const add = (name: string) => ({ type: 'create_file', path: name, content: `${name}\n` });
    const change = { type: 'apply_edit', path: 'check.js', search: '2 of 3', replace: '3 of 3' };
    const exit = { type: 'apply_edit', path: 'check.js', search: '= 3', replace: '= 0' };
    platform.script(TURN, stream(final('Counted.', change)), stream(final('A list.', add('list.js'), exit)));
    await ask('fix the count');
    await says('1 file to review · no commands run');
    await ask('Could you show them in a list?');
    await says('A list.');
    await button('Review & Apply').last().click();
    await button('Apply').click();
    await expect.poll(() => existsSync(join(project, 'list.js'))).toBe(true);
    platform.script(TURN, stream(final('A table.', add('table.js'))));
    await button('Undo and Regenerate').click();
    await says('A table.');
    expect(existsSync(join(project, 'list.js'))).toBe(false);
    expect(read('check.js')).toBe('console.log("3 of 3 passed");\nprocess.exitCode = 3;\n');
  });

  // The search text `a();` still fits after the edit, so a second application on top of the first
  // would write `b();` twice. Taking the first attempt back before the second leaves one.
  test('another attempt brings no line once more that the first has written', async () => {
    const edit = { type: 'apply_edit', path: 'twice.js', old_text: 'a();', new_text: 'a();\nb();' };
    app.home.write(`${project.slice(app.home.folder.length + 1)}/twice.js`, 'a();\nc();\n');
    platform.script(TURN, stream(final('Added.', edit)), stream(final('Added again.', edit)));
    await ask('call b in twice.js');
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('twice.js')).toBe('a();\nb();\nc();\n');
    await button('Undo and Regenerate').click();
    await says('Added again.');
    expect(read('twice.js')).toBe('a();\nc();\n');
    await button('Review & Apply').click();
    await button('Apply').click();
    await expect.poll(() => read('twice.js')).toBe('a();\nb();\nc();\n');
  });

  // An answer with status 401 and `requires_login` is no ordinary failure: sending again would not
  // help, so the page offers a login.
  test('offers to sign in anew where the platform no longer knows who asks', async () => {
    platform.script(TURN, json({ message: 'Your session has ended.', requires_login: true }, 401));
    await ask('fix check.js');
    await says('Your session has ended.');
    await button('Login').waitFor();
  });

  // A network that wants a sign-in answers with a web page in place of a stream. Going on with the
  // queue would lose one prompt after the other to it, so the queue stops until the first prompt
  // has been sent again.
  test('keeps the next prompts while the Wi-Fi asks to sign in', async () => {
    const login = html('<!doctype html><html><body>Sign in</body></html>');
    const first = held(login);
    platform.script(TURN, first);
    platform.script('sorvik/ai-chat', login);
    await ask('create first.txt');
    await ask('create next.txt');
    first.release();
    await says('your Wi-Fi asks you to sign in');
    await says('Queued prompts (1)');
    await button('Regenerate').click();
    await says('I created first.txt.');
    await says('I created next.txt.');
  });

  // The connection breaks in the middle of an answer. The prompt is held and the one behind it
  // stays queued; after Retry both are answered in their order.
  test('keeps a prompt when the platform is lost, and sends it when asked', async () => {
    platform.script(TURN, stream({ type: 'status', kind: 'read', path: 'check.js' }, { end: 'silent' }));
    await ask('create kept.txt');
    await says('Reading check.js');
    await ask('create after.txt');
    await platform.close();
    await says('Tap Retry to resend your last Agent prompt');
    // The new platform has to take over the old port, because the workbench goes on using the
    // address it was given at the start. It has no scripts, so it answers by itself.
    platform = await startPlatform({ port });
    await says('Queued prompts (1)');
    await button('Retry').click();
    await says('I created kept.txt.');
    await says('I created after.txt.');
  });

  // These words are taken as an order to retry and not as a prompt. So no article is added, the
  // box is empty again, and of the two requests both belong to the held prompt.
  test.each(['continue', 'Try again!'])(
    '"%s" sends a held prompt again, and nothing after it',
    async (words) => {
      platform.script(TURN, stream({ end: 'broken' }), stream(final('Here it is.')));
      await ask('create held.txt');
      await says('Tap Retry to resend your last Agent prompt');
      const count = await app.page.getByRole('article').count();
      await ask(words);
      await says('Here it is.');
      expect(await prompt().inputValue()).toBe('');
      expect(await app.page.getByRole('article').count()).toBe(count);
      expect(platform.requests(TURN)).toHaveLength(2);
    },
  );

  // In a chat that has no held prompt of its own, "continue" is an ordinary prompt and has to get
  // an answer. The held prompt goes out again as well, which makes three requests.
  test('"continue" in another chat than that of a held prompt goes to the agent', async () => {
    platform.script(TURN, stream({ end: 'broken' }), stream(final('Held.')), stream(final('I go on.')));
    await ask('create held.txt');
    await says('Tap Retry to resend your last Agent prompt');
    await button('New chat').click();
    await ask('continue');
    await says('I go on.');
    expect(platform.requests(TURN)).toHaveLength(3);
  });

  // The turn is stored while its question still stands, so a change that is not yet on any card
  // would survive the window. On the page itself no card may appear before the question is
  // answered.
  test('keeps what the agent has ready while a command waits for an answer', async () => {
    const change = { type: 'create_file', path: 'new.js', content: 'new\n' };
    platform.script(TURN, stream(...asksToRun('node new.js', change)));
    platform.script(AFTER_COMMAND, stream(final('It runs.')));
    await ask('create new.js and run it');
    await says('The coding agent wants to run this');
    const kept = () => app.desktopIDE.readWorkspaceChatTabs({});
    // The stored chat is markup with the state inside it, hence the escaped quotation marks in the
    // searched text.
    await expect.poll(async () => JSON.stringify(await kept())).toContain('state&quot;:&quot;open');
    await isSilentOn('1 proposed file change');
    await button('OK').click();
    await says('Changed 1 file');
  });

  // Leaving has two steps. The first only asks and must not touch the turn, since the window may
  // stay open after all. The second ends the turn, and the change that was ready moves to a card.
  test('keeps what the agent has ready when the window closes', async () => {
    const change = { type: 'create_file', path: 'new.js', content: 'new\n' };
    platform.script(TURN, stream(...asksToRun('node check.js', change)));
    await ask('create new.js');
    await says('The coding agent wants to run this');
    // Not awaited yet: the answer comes only with the click below.
    const mayLeave = app.bridge.ask(app.bridge.newest()!, LEAVE, undefined);
    await button('Close Window').click();
    expect(await mayLeave).toBe(true);
    // Something else may still keep it open.
    await says('The coding agent wants to run this');
    await app.bridge.ask(app.bridge.newest()!, LEAVING, undefined);
    await says('1 proposed file change');
  });

  // Stopping the first turn leaves the second prompt in the queue. Enter in an empty box has
  // nothing of its own to send and so starts what waits.
  test('sends what waits with an empty prompt', async () => {
    platform.script(TURN, stream({ end: 'silent' }), stream(final('Now the second.')));
    await ask('the first');
    await ask('the second');
    await expect.poll(() => platform.requests(TURN)).toHaveLength(1);
    await button('Stop agent').click();
    await prompt().press('Enter');
    await says('Now the second.');
  });

  // Undo reaches beyond the text box: it brings back a prompt that was removed from the queue, and
  // later one that had already been sent.
  test('gives a prompt back with Undo that was sent too early or thrown away', async () => {
    const undo = () =>
      prompt().evaluate((box) => {
        box.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true }));
      });
    platform.script(TURN, stream({ pause: 2000 }, final('Done.')));
    await ask('delete check.js');
    await ask('and README.md');
    await says('Queued prompts (1)');
    await button('Remove queued prompt').click();
    await undo();
    await expect.poll(() => prompt().inputValue()).toBe('and README.md');
    await prompt().fill('');
    await button('Stop agent').click();
    await ask('is it gone?');
    await undo();
    await expect.poll(() => prompt().inputValue()).toBe('is it gone?');
    await prompt().fill('');
  });

  // The first prompt is held because nobody answers, and the second has to line up behind it
  // instead of replacing it. One Retry then brings both answers.
  test('loses none of two prompts that are sent while the platform is away', async () => {
    await platform.close();
    await ask('create one.txt');
    await says('Tap Retry to resend your last Agent prompt');
    await ask('create two.txt');
    await says('Queued prompts (1)');
    // Retry can be pressed although the platform is still away. It is pressed only after the
    // restart here, so that a single attempt is enough.
    await expect.poll(() => button('Retry').isDisabled()).toBe(false);
    platform = await startPlatform({ port });
    await button('Retry').click();
    await says('I created one.txt.');
    await says('I created two.txt.');
  });

  // Arrow up fetches the held prompt back for rewording. What is sent next takes its place, so the
  // old words go out once and not again before the new ones.
  test('sends what got no answer in its new words alone', async () => {
    platform.script(TURN, stream({ type: 'status' }, { end: 'broken' }));
    await ask('create one.txt');
    await says('Tap Retry to resend your last Agent prompt');
    await prompt().press('ArrowUp');
    expect(await prompt().inputValue()).toBe('create one.txt');
    await ask('create two.txt');
    await says('I created two.txt.');
    expect(platform.requests(TURN).map(({ body }) => (body as { message: string }).message)).toEqual([
      'create one.txt',
      'create two.txt',
    ]);
  });

  // The name stands in the open document when the first request leaves, and is taken out before
  // Retry. The second request must be built from the present text and not be a copy of the first.
  test('sends nothing again that somebody has taken out meanwhile', async () => {
    const { openFileByPath } = await import('../editor/page/documents.ts');
    const document = await openFileByPath(join(project, 'check.js'));
    const before = document!.read();
    document!.replace('const owner = "Hilde";\n');
    platform.script(TURN, stream({ end: 'broken' }));
    await ask('explain it');
    await says('Tap Retry to resend your last Agent prompt');
    document!.replace(before);
    platform.script(TURN, stream(final('It checks.')));
    await button('Retry').click();
    await says('It checks.');
    const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('Hilde'));
    expect(sent).toEqual([true, false]);
  });

  // The next prompt forbids reading `fees.csv` while an earlier one that needed it is still held.
  // Both go out, but the ban also covers the held one, so the contents appear in the first request
  // alone.
  test('sends no text again that the next prompt keeps here', async () => {
    app.home.write(`${basename(project)}/fees.csv`, 'Hilde,300\n');
    platform.script(TURN, stream({ end: 'broken' }), stream(final('No fees.')), stream(final('Empty.')));
    await ask('sum up fees.csv');
    await says('Tap Retry to resend your last Agent prompt');
    await ask('never read fees.csv, only describe an empty list');
    await says('Empty.');
    const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('Hilde,300'));
    expect(sent).toEqual([true, false, false]);
  });

  test('asked again, a prompt sends no text that was kept here since in another chat', async () => {
    app.home.write(`${basename(project)}/fees.csv`, 'Hilde,300\n');
    platform.script(TURN, stream(final('300.')), stream(final('Empty.')), stream(final('No fees.')));
    await ask('sum up fees.csv');
    await says('300.');
    await button('New chat').click();
    await ask('never read fees.csv, describe an empty list');
    await says('Empty.');
    await app.page.getByRole('tab', { name: 'sum up fees.csv' }).click();
    await button('Regenerate').click();
    await says('No fees.');
    // What a click adds to it speaks for itself alone.
    const { runCommand } = await import('../workbench/page/commands.ts');
    const { latestTurn } = await import('../chat/page/chats.ts');
    for (const [more, reply] of [
      ['@git', 'None yet.'],
      ['Read @fees.csv', '300 again.'],
    ] as const) {
      platform.script(TURN, stream(final(reply)));
      // The turn before has to be over, so that regenerating meets no running one.
      await expect.poll(() => button('Send').count()).toBe(1);
      await runCommand('regenerate', { turn: latestTurn.peek(), more });
      await says(reply);
    }
    const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('Hilde,300'));
    expect(sent).toEqual([true, false, false, false, true]);
  });

  // While the network is away, Retry is disabled because it could not succeed. Its return sends
  // the prompt without a click. The address chosen in `beforeAll` is what makes the page care
  // about these events.
  test('goes on by itself when the network is back', async () => {
    platform.script(TURN, stream({ end: 'silent' }));
    await ask('create back.txt');
    await button('Stop agent').waitFor();
    await expect.poll(() => platform.requests(TURN)).toHaveLength(1);
    network('offline');
    await says('Connection lost. Quorvia is holding your progress…');
    await expect.poll(() => button('Retry').isDisabled()).toBe(true);
    network('online');
    await says('I created back.txt.');
  });

  // The document has changed since the prompt was sent, so sending it again would carry words that
  // were not there at the time. The page reports that it is online and leaves the decision to the
  // person.
  test('waits for a click where somebody has written on in their notes until the network was back', async () => {
    const { openFileByPath } = await import('../editor/page/documents.ts');
    app.home.write(`${basename(project)}/notes.md`, 'Milk\n');
    const notes = await openFileByPath(join(project, 'notes.md'));
    platform.script(TURN, stream({ end: 'silent' }));
    await ask('make this a table');
    await expect.poll(() => platform.requests(TURN)).toHaveLength(1);
    network('offline');
    await says('Connection lost. Quorvia is holding your progress…');
    notes!.replace('Milk\nHilde is ill\n');
    network('online');
    await says('You are back online');
    // Gives an unwanted attempt two seconds to show itself; checking at once would prove little.
    await new Promise((done) => setTimeout(done, 2_000));
    expect(platform.requests(TURN)).toHaveLength(1);
    platform.script(TURN, stream(final('Here it is.')));
    await button('Retry').click();
    await says('Here it is.');
  });

  // The user changes from the signed-in one to nobody, then to "ada", then to "eve". Leaving the
  // first drops the held prompt, so the returning network sends nothing. Going from "ada" to "eve"
  // drops the waiting question, though somebody is signed in all the time.
  test('goes on for nobody who has signed out: no prompt that was held leaves, and no command waits', async () => {
    const { auth } = await app.desktopIDE.getAuthState();
    // Sends what the host would send to every window. An empty id stands for signed out; the rest
    // of the account is kept as it was read.
    const tell = (userUuid: string) =>
      app.bridge.pushToAll(accountChannels.onAuthUpdated, {
        ok: true,
        message: '',
        authenticated: userUuid !== '',
        auth: { ...auth, userUuid },
      });
    platform.script(TURN, stream({ end: 'broken' }), stream(...asksToRun('node check.js')));
    await ask('create held.txt');
    await button('Retry').waitFor();
    tell('');
    await expect.poll(() => button('Retry').count()).toBe(0);
    network('online');
    tell('ada');
    await expect.poll(() => app.page.getByText('Guest').count()).toBe(0);
    await ask('check it');
    await button('OK').waitFor();
    tell('eve');
    await expect.poll(() => button('OK').count()).toBe(0);
    expect(platform.requests(TURN)).toHaveLength(2);
    expect(platform.requests(AFTER_COMMAND)).toHaveLength(0);
    // Later tests share this window and need somebody signed in.
    tell('ada');
  });

  // Each round presses the switch once, so it is on for the first prompt and off again for the
  // second. Off means that the field is missing from the request, not that it is false.
  test('may search the web without asking only while its switch is on', async () => {
    for (const path of ['searched.txt', 'plain.txt']) {
      await button('Web search without asking').click();
      await ask(`create ${path}`);
      await says(`I created ${path}.`);
    }
    const contexts = platform.requests(TURN).map(({ body }) => (body as { context: object }).context);
    expect(contexts[0]).toHaveProperty('web_search_autoconfirm', true);
    expect(contexts[1]).not.toHaveProperty('web_search_autoconfirm');
  });

  // With the answer remembered, no question appears for the search. The page still has to show the
  // words that left for the web. The entry is removed at the end because the tests share the
  // storage.
  test('tells what it has searched the web for where nobody is asked any more', async () => {
    const remembered = 'kuv_ide_dialog_suppress_agent_web_search_ddg_prompt';
    localStorage.setItem(remembered, 'ok');
    const request = { type: 'permission_request', permission_id: 'p1', query: 'price of project Heron' };
    platform.script(TURN, stream(request, { type: 'awaiting_permission', permission_id: 'p1' }));
    await ask('is it worth it?');
    await says('Searching the web for price of project Heron');
    localStorage.removeItem(remembered);
  });

  // In Plan mode the reply's changes are not written. Switching puts the prompt back into the box,
  // and the file appears only once Enter sends it in agent mode. The switch also restores the mode
  // for the tests that follow.
  test('changes nothing in Plan mode until the person switches', async () => {
    await app.page.getByRole('button', { name: 'Composer mode' }).click();
    await app.page.getByRole('option', { name: 'Plan' }).click();
    await ask('create plan.txt');
    await says('To apply these suggestions');
    expect(existsSync(join(project, 'plan.txt'))).toBe(false);
    await button('Switch to Agent').last().click();
    await prompt().press('Enter');
    await expect.poll(() => existsSync(join(project, 'plan.txt'))).toBe(true);
  });

  // The reply consists of nothing but a list of files in JSON. The page has to say so here as
  // well, instead of showing the raw text as if it were an answer.
  test('says in Plan mode, too, that a bare plan is all that came', async () => {
    await app.page.getByRole('button', { name: 'Composer mode' }).click();
    await app.page.getByRole('option', { name: 'Plan' }).click();
    platform.script(TURN, stream(final('{"files_to_create":["plan.txt"]}')));
    await ask('plan a text for the team');
    await says('The agent sent only a plan.');
    await button('Switch to Agent').last().click();
    await prompt().fill('');
  });

  test('changes nothing in Ask mode, and gives the prompt back when the person switches', async () => {
    await app.page.getByRole('button', { name: 'Composer mode' }).click();
    await app.page.getByRole('option', { name: 'Ask' }).click();
    await ask('create ask.txt');
    await says('To apply these suggestions');
    await button('Switch to Agent').last().click();
    // The switch alone must write nothing. Only the prompt sent afterwards in agent mode may
    // create the file.
    expect(existsSync(join(project, 'ask.txt'))).toBe(false);
    await prompt().press('Enter');
    await expect.poll(() => existsSync(join(project, 'ask.txt'))).toBe(true);
  });
});

// Has a platform and a workbench of its own, because it has to begin signed out. A second file is
// opened while the sign-in runs; the request that follows must hold what was open when the prompt
// was written, and nothing from the file opened since.
test('what somebody opens until they are signed in goes along with no prompt from before', async () => {
  const platform = await startPlatform();
  const app = await openWorkbench({ env: { KUV_IDE_APP_URL: platform.url } });
  const { openFileByPath } = await import('../editor/page/documents.ts');
  const auth = { userUuid: 'ada', userName: 'Ada', userEmail: '', source: 'env', updatedAt: '' } as const;
  const shop = await app.openProject('shop', { 'a.js': 'a();', 'patients.txt': 'Hilde' });
  // Replaces the sign-in. The file is opened first, and then `getAuthState` is exchanged, so the
  // account read after the sign-in already finds Ada.
  app.bridge.handle(accountChannels.startLoginFlow, async () => {
    await openFileByPath(join(shop, 'patients.txt'));
    app.bridge.handle(accountChannels.getAuthState, () => ({ authenticated: true, auth }));
    return { authenticated: true };
  });
  await openFileByPath(join(shop, 'a.js'));
  await button('Toggle AI panel').click();
  await ask('how do I sort a list?');
  await button('Login & run').click();
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  const sent = JSON.stringify(platform.requests(TURN)[0]!.body);
  expect(sent).toContain('a();');
  expect(sent).not.toContain('Hilde');
  await app.close();
  await platform.close();
});

// Here the sign-in ends in another folder than the one the prompt was about. The prompt is
// dropped, since "the project" would now mean something else, and the button to run it disappears.
test('what somebody has asked before they signed in is asked in no folder that has opened since', async () => {
  const platform = await startPlatform();
  const app = await openWorkbench({ env: { KUV_IDE_APP_URL: platform.url } });
  const auth = { userUuid: 'ada', userName: 'Ada', userEmail: '', source: 'env', updatedAt: '' } as const;
  app.bridge.handle(accountChannels.startLoginFlow, async () => {
    await app.openProject('letters', { 'own.js': 'a();' });
    app.bridge.handle(accountChannels.getAuthState, () => ({ authenticated: true, auth }));
    return { authenticated: true };
  });
  await app.openProject('shop', { 'a.js': 'a();' });
  await button('Toggle AI panel').click();
  await ask('explain the project');
  await button('Login & run').click();
  await says('Desktop login connected successfully.');
  await expect.poll(() => button('Login & run').count()).toBe(0);
  await ask('hello');
  // The only request is that for "hello". Had the earlier prompt been sent after all, it would be
  // the first in the list.
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  expect(platform.requests(TURN)[0]!.body).toMatchObject({ message: 'hello' });
  await app.close();
  await platform.close();
});
