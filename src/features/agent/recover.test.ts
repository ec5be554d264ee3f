/** What becomes of a prompt when the platform's first answer is of no use: the right change, or an honest sentence. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  type Answer,
  final,
  held,
  html,
  json,
  type StreamEvent,
  stream,
  TURN,
} from '../../../dev/platform/answers.ts';
import { ask, button, openWithPlatform } from '../../../test/workbench.ts';

/**
 * Where the platform is asked without a stream: for the changes after a reply that brought none,
 * or for the whole answer where no stream gets through. `TURN` is the address of the stream.
 */
const CHAT = 'sorvik/ai-chat';

/**
 * Gives each test a folder of its own and tells the first call of `play` from later ones.
 */
let projects = 0;

/**
 * One window and one platform serve all tests here. So each test resets the platform first, and
 * whatever a test switches on in the window stays on for the next.
 */
const { app, platform } = await openWithPlatform();

/**
 * The Send button is back only when no turn is running, which makes it the sign that the app is at
 * rest.
 */
const idle = () => expect.poll(() => button('Send').count()).toBe(1);

/** Opens a folder of its own with these files and sends the prompt; resolves once the turn has had its last word. */
async function play(prompt: string, files: Record<string, string> = {}, mayUseWeb = false) {
  // While the agent still works, another folder opens only after a question.
  if (projects) await idle();
  // Every folder gets `notes.txt`, so there is always a file that no recovery has any business
  // with.
  const folder = await app.openProject(`recover${++projects}`, { 'notes.txt': 'mine\n', ...files });
  // The button toggles, and the window is shared: a second click would close the panel again.
  if (projects === 1) await button('Toggle AI panel').click();
  // This toggles as well. A test that passes true has to click it once more at its end.
  if (mayUseWeb) await button('Web search without asking').click();
  await ask(prompt);
  return folder;
}

/**
 * A stream whose only event is the last word: the text first, then any actions.
 */
const answer = (...last: Parameters<typeof final>): Answer => stream(final(...last));
/**
 * The default stands in only when no content is passed. An empty string stays empty and makes the
 * empty file that several cases need.
 */
const create = (path: string, content = 'text\n') => ({ type: 'create_file', path, content });
/**
 * An answer in one piece that carries actions and no words.
 */
const sends = (...actions: StreamEvent[]) => json({ success: true, actions });
/**
 * A well-formed answer that helps nobody: it succeeds, yet has no actions.
 */
const nothing = json({ success: true, actions: [], reply: 'Sorry.' });
/**
 * A web page where a stream or JSON is expected, as a gate in front of the platform would send it.
 */
const challenge = html('<!DOCTYPE html><title>Just a moment...</title>');

/**
 * `first` is scripted for the stream, `again` for the address without one. The length of `again`
 * is also a claim: exactly so many requests must arrive there.
 */
interface Case {
  readonly prompt: string;
  readonly files?: Record<string, string>;
  readonly first: readonly Answer[];
  /** What the platform answers when it is asked again. */
  readonly again?: readonly Answer[];
  /** How files read in the end; null for one that must not be there. */
  readonly has?: Record<string, string | null>;
  /** The last of it only once all is done. */
  readonly says: string | readonly string[];
}

/**
 * In "some files of several" the first answer fills index.html, leaves style.css empty and omits
 * app.js; the second brings the last two, which makes three changed files. In "one of two files of
 * the same name" only b/index.js came empty, so it alone takes `other` from the second answer,
 * while a/index.js keeps `text`, although the second answer holds a new version of it too. This
 * shows that files are matched by whole path and that what has already arrived is not overwritten.
 */
const CASES: Record<string, Case> = {
  'words alone': {
    prompt: 'create hello.py',
    first: [answer('Print a greeting.')],
    again: [sends(create('hello.py', 'print("hello")\n'))],
    has: { 'hello.py': 'print("hello")\n' },
    says: 'Changed 1 file',
  },
  'words alone, and then JSON that nobody has read': {
    prompt: 'create hello.py',
    first: [answer('Print a greeting.')],
    again: [json({ success: true, reply: JSON.stringify({ actions: [create('hello.py')] }) })],
    has: { 'hello.py': 'text\n' },
    says: 'Changed 1 file',
  },
  'words alone about a file that is there': {
    prompt: 'fix the sum in app.py',
    files: { 'app.py': 'x = 1\n' },
    first: [answer('It should be 2.')],
    again: [sends({ type: 'apply_edit', file: 'app.py', original_snippet: '1', new_snippet: '2' })],
    has: { 'app.py': 'x = 1\n' },
    says: '1 file to review',
  },
  'words alone, whatever it is asked': {
    prompt: 'create hello.py',
    first: [answer('I created hello.py with a greeting.')],
    again: [nothing],
    has: { 'hello.py': null },
    says: ['I created hello.py with a greeting.', 'No file changes · no commands run'],
  },
  'a claim, and nothing else': {
    prompt: 'fix the sum in app.py',
    files: { 'app.py': 'x = 1\n' },
    first: [answer('I updated app.py.')],
    again: [nothing],
    has: { 'app.py': 'x = 1\n' },
    says: ['I updated app.py.', 'No file changes · no commands run'],
  },
  'half a JSON': {
    prompt: 'create hello.py',
    first: [answer('{"actions":[{"type":"create_file","path":"hello.py","content":"pri')],
    again: [sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: ['The agent sent no words.', 'Changed 1 file · no commands run'],
  },
  'a plan without files': {
    prompt: 'build a page for my bakery',
    first: [answer('{"files_to_create":["index.html","style.css"],"files_to_modify":[]}')],
    again: [sends(create('index.html'), create('style.css'))],
    has: { 'index.html': 'text\n', 'style.css': 'text\n' },
    says: 'Changed 2 files · no commands run',
  },
  'a plan whose files never come': {
    prompt: 'create a small quiz with quiz.html and quiz.css',
    first: [answer('{"files_to_create":["quiz.html","quiz.css"]}')],
    again: [nothing, nothing],
    has: { 'quiz.css': null },
    says: ['The agent sent only a plan.', 'No file changes · no commands run'],
  },
  'a change that names no file': {
    prompt: 'fix the sum in app.py',
    files: { 'app.py': 'x = 1\n' },
    first: [answer('It is 2 now.', { type: 'apply_edit', original_snippet: '1', new_snippet: '2' })],
    again: [nothing],
    says: 'No file changes · no commands run · A change left alone: it names no file',
  },
  'some files of several': {
    prompt: 'Create index.html, style.css and app.js for a portfolio',
    first: [answer('Here you are.', create('index.html'), create('style.css', ''))],
    again: [sends(create('style.css'), create('app.js'))],
    has: { 'index.html': 'text\n', 'style.css': 'text\n', 'app.js': 'text\n' },
    says: 'Changed 3 files',
  },
  'one of two files of the same name': {
    prompt: 'Create a/index.js and b/index.js',
    first: [answer('Here you are.', create('a/index.js'), create('b/index.js', ''))],
    again: [sends(create('b/index.js', 'other\n'), create('a/index.js', 'other\n'))],
    has: { 'a/index.js': 'text\n', 'b/index.js': 'other\n' },
    says: 'Changed 2 files',
  },
  'words alone that answer a question': {
    prompt: 'did the tests pass?',
    first: [answer('All tests passed.')],
    says: 'All tests passed.',
  },
  'a path that is not there': {
    prompt: 'fix the sum in src/app.py',
    files: { 'src/app.py': 'x = 1\n' },
    first: [
      answer('Fixed.', { type: 'apply_edit', file: 'lib/app.py', original_snippet: '1', new_snippet: '2' }),
    ],
    again: [sends({ type: 'apply_edit', file: 'src/app.py', original_snippet: '1', new_snippet: '2' })],
    says: '1 file to review',
  },
  'a path that is not there, and nothing better': {
    prompt: 'fix the sum in src/app.py',
    files: { 'src/app.py': 'x = 1\n' },
    first: [
      answer('Fixed.', { type: 'apply_edit', file: 'lib/app.py', original_snippet: '1', new_snippet: '2' }),
    ],
    again: [nothing],
    has: { 'src/app.py': 'x = 1\n', 'lib/app.py': null },
    says: 'No file changes · no commands run · lib/app.py not changed: There is no such file',
  },
  'a path outside the folder': {
    prompt: 'create hello.py',
    first: [answer('Done.', create('/workspace/hello.py'))],
    again: [sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: 'Changed 1 file',
  },
  'words alone where the prompt leaves a doubt': {
    prompt: 'create main.py and helpers.py, but not yet',
    first: [answer('Here is how.')],
    has: { 'main.py': null },
    says: 'No file changes · no commands run',
  },
  'a file in the reply, below its bare name': {
    prompt: 'create hello.py',
    first: [answer('Here it is.\n\nhello.py\n\n```python\nprint("hello")\n```', create('hello.py', ''))],
    has: { 'hello.py': 'print("hello")\n' },
    says: 'Changed 1 file',
  },
  'words, and half a JSON': {
    prompt: 'what does notes.txt say?',
    first: [answer('It is mine.\n\n{"actions":[{"type":"create_file","path":"a.py","content":"pri')],
    says: ['It is mine.', 'No file changes · no commands run · the reply broke off'],
  },
  'an empty answer': {
    prompt: 'create hello.py',
    first: [answer('')],
    again: [sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: ['The agent sent no words.', 'Changed 1 file · no commands run'],
  },
  'an empty answer to a question': {
    prompt: 'what does notes.txt say?',
    first: [stream()],
    says: 'The agent sent no words.',
  },
  'a stream that ends without a last word': {
    prompt: 'create hello.py',
    first: [stream({ type: 'status', kind: 'read', path: 'notes.txt' })],
    again: [sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: ['The agent sent no words.', 'Changed 1 file · no commands run'],
  },
  'a time-out in the middle': {
    prompt: 'create hello.py',
    first: [
      stream(
        { type: 'status', kind: 'read', path: 'notes.txt' },
        { type: 'error', message: 'The agent timed out.' },
      ),
    ],
    has: { 'hello.py': null },
    says: 'The agent timed out.',
  },
  'words, and then a time-out': {
    prompt: 'fix the sum in app.py',
    files: { 'app.py': 'x = 1\n' },
    first: [answer('It should be 2.')],
    again: [json({ message: 'Gateway timed out' }, 504)],
    has: { 'app.py': 'x = 1\n' },
    says: 'The agent could not be asked for the changes:',
  },
  'nothing at the address of the stream': {
    prompt: 'create hello.py',
    first: [json({ message: 'Not found' }, 404)],
    again: [sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: [
      'This network lets no live answers through',
      'Changed 1 file · no commands run · answered in one piece',
    ],
  },
  'a challenge page': {
    prompt: 'create hello.py',
    first: [challenge],
    again: [json({ success: true, actions: [], reply: 'Print a greeting.' }), sends(create('hello.py'))],
    has: { 'hello.py': 'text\n' },
    says: 'Changed 1 file',
  },
  'a challenge page at every address': {
    prompt: 'create hello.py',
    first: [challenge],
    again: [challenge],
    has: { 'hello.py': null },
    says: 'lets only web browsers through',
  },
};

// Scripts both addresses, plays the prompt, then checks what the person reads, what lies on disk
// and how often the platform was asked again.
test.each(Object.entries(CASES))('%s', async (_, { prompt, files, first, again = [], has = {}, says }) => {
  platform.reset();
  // The answers have to be in place before the prompt goes out, as the app asks at once.
  platform.script(TURN, ...first);
  platform.script(CHAT, ...again);
  const folder = await play(prompt, files);
  // `says` may be one text or several, and `flat` makes a list of either. The last match is taken
  // because a text may stand on the page more than once.
  for (const text of [says].flat()) await app.page.getByText(text).last().waitFor();
  // A text may show up before the turn is over. A file that must be missing passes its check at
  // once, so checking earlier would prove nothing.
  await idle();
  // `notes.txt` is checked in each case, unless `has` says otherwise: no recovery may touch it.
  for (const [path, text] of Object.entries({ 'notes.txt': 'mine\n', ...has })) {
    const place = join(folder, path);
    // A missing file reads as null, so one comparison covers both content and absence.
    const read = () => (existsSync(place) ? readFileSync(place, 'utf8') : null);
    await expect.poll(read, { message: path }).toBe(text);
  }
  // Catches needless requests as well as missing ones. A question answered in words expects none;
  // the plan whose files never come expects two.
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(again.length);
});

// Stop falls between the reply and the answer to the second request. The reply stays, and the
// changes that arrive late are not written.
test('after Stop nothing comes of what was asked for', async () => {
  platform.reset();
  platform.script(TURN, answer('Print a greeting.'));
  // Held back until `release`, so that the request is certain to be open when Stop is clicked.
  const late = held(sends(create('hello.py')));
  platform.script(CHAT, late);
  const folder = await play('create hello.py');
  await app.page.getByText('asking the agent for the changes').waitFor();
  // The row on the page alone does not prove that the request has reached the platform, and the
  // check for `cancelled` below needs it there.
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(1);
  await button('Stop agent').click();
  // The request itself is broken off; it is not enough that its answer would be ignored.
  await expect.poll(() => platform.requests(CHAT)[0]!.cancelled).toBe(true);
  // Released only after the cancellation, to play the answer that comes too late.
  late.release();
  await app.page.getByText('Print a greeting.').waitFor();
  expect(existsSync(join(folder, 'hello.py'))).toBe(false);
});

// The reply claims a file that was never written. The line of facts has to contradict it even when
// the turn was stopped halfway.
test('after Stop the facts answer what the reply claims', async () => {
  platform.reset();
  platform.script(TURN, answer('I created hello.py.'));
  const late = held(sends(create('hello.py')));
  platform.script(CHAT, late);
  await play('create hello.py');
  await app.page.getByText('asking the agent for the changes').waitFor();
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(1);
  await button('Stop agent').click();
  // "stopped" is part of the facts, which tells this outcome from a turn that ran to its end
  // without changes.
  await app.page.getByText('No file changes · no commands run · stopped').last().waitFor();
  await expect.poll(() => platform.requests(CHAT)[0]!.cancelled).toBe(true);
  late.release();
  // The claim stays readable; it is answered by the facts, not removed.
  await app.page.getByText('I created hello.py.').waitFor();
});

// The file is first created empty, and asking on the app's own account brings nothing. Only the
// request that the person starts yields the text.
test('an empty file gets its text when the person asks for it', async () => {
  platform.reset();
  platform.script(TURN, answer('hello.py prints a greeting.', create('hello.py', '')));
  // The first two answers are used up by the app's own requests, the third by the click on "Ask
  // for the changes". With one fewer at the front, the file would be filled before anyone clicks.
  platform.script(CHAT, nothing, nothing, sends(create('hello.py')));
  const folder = await play('create hello.py');
  await app.page.getByText('Changed 1 file · no commands run · hello.py is empty').waitFor();
  await button('Ask for the changes').click();
  // What was asked for by hand is written only after this second consent.
  await button('Apply').click();
  // Anchored at both ends, because the earlier line begins with the same words and goes on with
  // "hello.py is empty".
  await app.page.getByText(/^Changed 1 file · no commands run$/).waitFor();
  expect(readFileSync(join(folder, 'hello.py'), 'utf8')).toBe('text\n');
});

// An empty file is still a changed file: both places must say 2, and the facts name the empty one
// besides.
test('beside others an empty file counts like them, in the card and in the facts', async () => {
  platform.reset();
  platform.script(TURN, answer('Both are there.', create('hello.py', ''), create('app.css')));
  // Neither request brings the text, so hello.py is still empty when the facts are drawn up.
  platform.script(CHAT, nothing, nothing);
  await play('create hello.py and app.css');
  // The middle is left open; the count at the start and the empty file at the end are what
  // matters.
  await app.page.getByText(/^Changed 2 files · .* · hello.py is empty$/).waitFor();
  await app.page.getByText('Applied 2 file changes').waitFor();
});

// Covers the request that the person starts after the turn, which has a stop button of its own.
test('a person who has asked for the changes can stop asking', async () => {
  platform.reset();
  // The reply ends by asking for consent, and no request follows on its own: the one counted below
  // comes from the click.
  platform.script(TURN, answer('In app.py it should be 2. Shall I?'));
  // The request has to be still open when it is stopped, so the answer must not complete.
  platform.script(CHAT, stream({ end: 'silent' }));
  await play('fix the sum in app.py', { 'app.py': 'x = 1\n' });
  await button('Ask for the changes').click();
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(1);
  await button('Stop asking').click();
  await expect.poll(() => platform.requests(CHAT)[0]!.cancelled).toBe(true);
  // The offer returns, so stopping does not use up the chance to ask again.
  await button('Ask for the changes').waitFor();
});

// Here the stream is refused and the whole answer is fetched in one piece. Stop must reach that
// request just as it reaches the one for missing changes.
test('after Stop nothing comes of an answer in one piece', async () => {
  platform.reset();
  platform.script(TURN, challenge);
  const late = held(sends(create('hello.py')));
  platform.script(CHAT, late);
  const folder = await play('create hello.py');
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(1);
  await button('Stop agent').click();
  await expect.poll(() => platform.requests(CHAT)[0]!.cancelled).toBe(true);
  late.release();
  // Waits for the end of the turn first, since the file is absent from the beginning and the check
  // would pass too early.
  await idle();
  expect(existsSync(join(folder, 'hello.py'))).toBe(false);
});

// When a step reports `needs_context`, the turn is repeated with the content of that file added to
// the context.
test('the agent gets the files that it has missed, once', async () => {
  platform.reset();
  // No search looks into a folder with such a name.
  const missed = { type: 'status', kind: 'read', path: '.tools/util.py', needs_context: true };
  // The reply has no changes in it and admits that the file was not seen.
  const words = { type: 'final', actions: [], response_text: 'I cannot see it.', agent_mode: 'chat' };
  // The repeated turn reports the same file as missing, so this also covers the case in which the
  // repetition does not help.
  platform.script(TURN, stream(missed, words), stream(missed, words));
  platform.script(CHAT, nothing, nothing);
  // Web search is switched on for this test, to see whether the repeated request keeps the
  // permission.
  await play('fix the helper', { '.tools/util.py': 'x = 1\n' }, true);
  await expect.poll(() => platform.requests(TURN)).toHaveLength(2);
  await idle();
  // Switches it off again, as the next tests use the same window.
  await button('Web search without asking').click();
  const [first, again] = platform
    .requests(TURN)
    .map(({ body }) => (body as { context: { files: object[] } }).context);
  const missing = { path: '.tools/util.py', content: 'x = 1\n' };
  // The first context must lack the content; otherwise the second would prove nothing about the
  // repetition.
  expect(first!.files).not.toContainEqual(missing);
  expect(again!.files).toContainEqual(missing);
  // A repeated request that lost this setting would ask the person anew for what is already
  // allowed.
  expect(again, 'as the first time').toHaveProperty('web_search_autoconfirm', true);
});

// The stream is refused but the answer in one piece arrives. From this the app learns to leave the
// stream out for the next prompt.
test('where no stream gets through, the next prompt tries none', async () => {
  platform.reset();
  platform.script(TURN, challenge);
  platform.script(CHAT, sends(create('one.py')), sends(create('two.py')));
  await play('create one.py');
  await app.page.getByText('Changed 1 file · no commands run').waitFor();
  // Typed straight into the open window, not sent through `play`, which would open another folder
  // in between.
  await app.page.getByLabel('Prompt').fill('create two.py');
  await app.page.getByLabel('Prompt').press('Enter');
  await expect.poll(() => platform.requests(CHAT)).toHaveLength(2);
  // Counted once the second prompt has reached the other address. Had it tried the stream first,
  // there would be two requests here.
  expect(platform.requests(TURN)).toHaveLength(1);
});

// The counterpart to the test before: with both addresses refused, nothing shows that streams in
// particular are held up, so the next prompt tries the stream again.
test('where nothing at all got through, the next prompt has its tools again', async () => {
  platform.reset();
  // The refusal is for the first prompt, the proper answer for the second.
  platform.script(TURN, challenge, answer('Here it is.', create('one.py')));
  platform.script(CHAT, challenge);
  await play('create one.py');
  await app.page.getByText('lets only web browsers through').last().waitFor();
  await idle();
  await app.page.getByLabel('Prompt').fill('create one.py');
  await app.page.getByLabel('Prompt').press('Enter');
  await app.page.getByText(/^Changed 1 file · no commands run$/).waitFor();
  // Still the one request of the first prompt: the second got its file from the stream and needed
  // nothing else.
  expect(platform.requests(CHAT)).toHaveLength(1);
});

// The final event carries no actions; they stand as fenced JSON in its text. The app has to find
// them there and offer them for review.
test('changes that only stand in the words of a reply, as they would travel, can be taken', async () => {
  platform.reset();
  // Uses `path`, `old_text` and `new_text`, where other tests here have `file`, `original_snippet`
  // and `new_snippet`; both forms must be understood.
  const edit = { type: 'apply_edit', path: 'app.py', old_text: 'x = 1', new_text: 'x = 2' };
  const words = { type: 'chat', text: 'It is 2 now.' };
  platform.script(TURN, answer(`\`\`\`json\n${JSON.stringify({ actions: [words, edit] })}\n\`\`\``));
  const folder = await play('two of them, please', { 'app.py': 'x = 1\n' });
  // The text of the `chat` action is shown as the reply.
  await app.page.getByText('It is 2 now.').waitFor();
  // Changes found in this way wait for the person: one click opens the review, the next writes
  // them.
  await button('Review & Apply').click();
  await button('Apply').click();
  await expect.poll(() => readFileSync(join(folder, 'app.py'), 'utf8')).toBe('x = 2\n');
});

// The snippet to be replaced does not occur in app.py, so the edit cannot be placed. The facts
// name the file, and a new request can bring an edit that fits.
test('an edit that does not fit says so, and the agent can be asked again', async () => {
  platform.reset();
  const edit = { type: 'apply_edit', file: 'app.py', original_snippet: 'not there', new_snippet: '2' };
  platform.script(TURN, answer('It is 2 now.', edit));
  // The same edit with a snippet that is in the file: `1` becomes `2`, which turns `x = 1` into `x
  // = 2`.
  platform.script(CHAT, sends({ ...edit, original_snippet: '1' }));
  // The prompt ends in "but not yet", and the app does not ask again by itself; the scripted
  // answer is left for the click below.
  const folder = await play('replace total with sumOf: validate bad input, but not yet', {
    'app.py': 'x = 1\n',
  });
  await app.page.getByText(/^No file changes · no commands run · app\.py not changed/).waitFor();
  await button('Ask for the changes').click();
  await button('Apply').click();
  await expect.poll(() => readFileSync(join(folder, 'app.py'), 'utf8')).toBe('x = 2\n');
});

// A translation is complete in words. The facts still say that nothing changed, but neither a
// button nor a request may suggest that something is missing.
test('below a translation nobody offers changes', async () => {
  platform.reset();
  platform.script(TURN, answer('Täglich geöffnet.'));
  await play('translate "open daily" into German');
  await app.page.getByText('No file changes · no commands run').last().waitFor();
  // `count` does not wait, so the turn has to be over before the absence of the button means
  // anything.
  await idle();
  expect(await button('Ask for the changes').count()).toBe(0);
  expect(platform.requests(CHAT)).toHaveLength(0);
});
