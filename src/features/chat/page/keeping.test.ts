/** Chats as a person leaves and finds them, with the real host; in every test something comes in between. */
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';
import { appendShellOutput, beginShellRow, finishShellRow } from '../status-log.ts';
import type { WrittenBatch } from './turn.ts';

// Stands in for the dialog and answers 'all' at once. A test can therefore call a turn's review
// function and have its proposals applied with nobody there to click.
vi.mock('../../changes/page/review-dialog.tsx', () => ({ askWhatToApply: async () => 'all' }));

/**
 * The imports are dynamic so that they run when the host opens a window with this function, not
 * when the test file is loaded. The exports are spread into one object, so where two modules
 * export the same name, the later one in the list wins.
 */
const load = async () => {
  const page = {
    ...(await import('./chats.ts')),
    ...(await import('./keeping.ts')),
    ...(await import('./turn.ts')),
    ...(await import('./history.ts')),
    ...(await import('../../agent/page/run.ts')),
    ...(await import('../../agent/page/changes.ts')),
    ...(await import('../../agent/page/queue.ts')),
    ...(await import('../../agent/page/send.ts')),
    ...(await import('../../changes/page/apply.ts')),
    ...(await import('../../composer/page/composer.ts')),
    ...(await import('../../composer/page/images.ts')),
    ...(await import('../../composer/page/pasted.ts')),
    ...(await import('../../workspace/page/opening.ts')),
    ...(await import('../../workspace/page/folder.ts')),
  };
  page.installUndo();
  (await import('../../agent/page/install.tsx')).installAgent();
  (await import('./install.ts')).installChat();
  return page;
};
type Page = Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;

let host: Host;
let page: Page;
const at = (path: string) => join(host.home.folder, path);

/**
 * Returns once the folder is set and its chats have been read. Without the second wait a test
 * could look at the chats while they are still on their way. The default for window is evaluated
 * at each call, so it follows page when a restart has replaced it.
 */
async function open(name: string, window = page) {
  await window.desktopIDE.openWorkspace({ folderPath: at(name) });
  await expect.poll(() => window.folder.peek()).toBe(at(name));
  await expect.poll(() => window.isLoadingChats.peek()).toBe(false);
}

/** The program is gone from one moment to the next, page and host. */
async function startAgain(name: string) {
  page.kill();
  host.kill();
  // The new host gets the same home, so it finds the files that the old one has written. The
  // browser's storage outlives this restart as well: it is cleared between tests, not here.
  host = await openHost({ home: host.home });
  page = await host.openWindow(load);
  await open(name);
}

/**
 * Asks the host and not the page's own state, so it tells what would be found after a kill. An
 * answer that failed or has no sessions becomes an empty list.
 */
const onDisk = async () => {
  const answer = await page.desktopIDE.readWorkspaceChatTabs({ folderPath: page.folder.peek() });
  return (answer.ok && answer.payload?.sessions) || [];
};
/** What stands in the chats reaches the host now. */
async function keep() {
  // The page takes pagehide as the moment to write. The read behind it is a round trip to the
  // host, and its result is not needed. A failure is swallowed because one test calls this after
  // the host was killed.
  dispatchEvent(new Event('pagehide'));
  await onDisk().catch(() => {});
}

/** What a chat says, a line for each bubble, and behind it the unsent prompt. */
const told = ({ bubbles, draft }: Page['activeChat']['value']) => [
  ...bubbles
    .peek()
    .map((bubble) =>
      bubble.kind === 'agent' ? bubble.turn.reply.peek() || bubble.turn.failure.peek() : bubble.text,
    ),
  `> ${draft.peek()}`,
];
/**
 * With one exchange and nothing typed this gives ['one', 'Yes.', '> ']: the prompt line is there
 * even when the draft is empty. A turn without a reply shows its failure in that place instead.
 */
const shown = (window = page) => told(window.activeChat.peek());
const titles = (window = page) => window.chats.peek().map(({ title }) => title.peek());

// The storage has to be emptied first, since chats can also be restored from it and those of the
// test before would turn up here. The line 'old' in a.txt is what the tests of undoing expect to
// get back.
beforeEach(async () => {
  localStorage.clear();
  host = await openHost({ files: { 'shop/a.txt': 'old\n', 'blog/b.txt': 'b' } });
  page = await host.openWindow(load);
  await open('shop');
});
// Ends the window that page holds at that moment. A test that opens a second window has to end
// that one itself.
afterEach(() => page.kill());

test('a chat and its unsent prompt are there again after the host was killed', async () => {
  const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.repeat(9), name: 'shop "1"' };
  // The prompt has a Windows line break and the reply contains what looks like the markup of a
  // bubble. After the restart the break has become a plain \n, and the reply must still be one
  // text and not have turned into a further bubble.
  page.addTurn('What is\r\n<b>this</b>?', 'A `shop`.\n\n<article data-kind="user">', { images: [picture] });
  page.addTurn('more', 'Not now.');
  page.promptText.value = 'and th';
  await keep();
  // Typed after the forced keep, and no pagehide follows. The poll below therefore passes only if
  // the page writes a changed draft by itself, and the kill comes after that.
  page.promptText.value = 'and then';
  const isSafe = async () => (await onDisk())[0]?.promptDraft;
  await expect.poll(isSafe).toBe('and then');
  await startAgain('shop');
  const all = ['What is\n<b>this</b>?', 'A `shop`.\n\n<article data-kind="user">', 'more', 'Not now.'];
  expect(shown()).toEqual([...all, '> and then']);
  expect(page.activeChat.peek().bubbles.peek()[0]).toMatchObject({ images: [{ name: 'shop "1"' }] });
  page.addTurn('next', 'Yes.');
  await keep();
  await startAgain('shop');
  expect(shown()).toEqual([...all, 'next', 'Yes.', '> and then']);
});

test('what was pasted into a prompt is known for pasted after a restart, also into one that has not been sent', async () => {
  const log = 'Error:\nno patients.csv';
  const ticket = 'The footer is wrong.\nSee letter.md';
  const mail = 'Dear all,\nbills.xlsx is wrong';
  const [own, sent] = ['Do this, with the style of\n@style.md:\n', 'In short, as in\n@short.md:\n'];
  page.promptText.value = own + ticket;
  // The three pasted texts end up in three places: the ticket in the unsent prompt, the mail in a
  // history entry, the log in a turn that was sent. After the restart each must still be told from
  // the person's own words around it, so withoutPasted leaves 'Why?' of the turn's prompt.
  for (const text of [log, ticket, mail]) page.notePasted(text);
  page.pushAiHistory(sent + mail, 'Yes.');
  const prompt = `Why? ${log}`;
  page.addTurn(prompt, page.startTurn({ prompt, foreign: page.foreignIn(prompt), mayChangeFiles: true }));
  await keep();
  await startAgain('shop');
  expect(shown()[0]).toBe(prompt);
  expect(page.withoutPasted(prompt).trim()).toBe('Why?');
  expect(page.promptText.peek()).toBe(own + ticket);
  expect(page.withoutPasted(own + ticket).trim()).toBe(own.trim());
  expect(page.withoutPasted(sent + mail).trim()).toBe(sent.trim());
});

test('pictures stay with the unsent prompt that they belong to', async () => {
  const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.repeat(9), name: 'shop.png' };
  page.addTurn('first', 'Yes.');
  const first = page.activeChat.peek();
  first.images.value = [picture];
  // The picture was set on the first chat, so attachedImages is empty as soon as another chat is
  // active. It must neither move to the new chat nor get lost while a different folder is open.
  page.activeChat.value = page.newChat();
  expect(page.attachedImages.peek()).toEqual([]);
  await keep();
  await open('blog');
  expect(page.attachedImages.peek()).toEqual([]);
  await startAgain('shop');
  // The blank chat that was on show is not among those restored, so the first one is active again,
  // with its picture still waiting.
  expect(page.attachedImages.peek()).toEqual([picture]);
  expect(shown()).toEqual(['first', 'Yes.', '> ']);
  page.addTurn('second', 'Yes.', { images: page.attachedImages.peek() });
  page.clearAiAttachedImages();
  await keep();
  await startAgain('shop');
  expect(page.attachedImages.peek()).toEqual([]);
  expect(shown()).toEqual(['first', 'Yes.', 'second', 'Yes.', '> ']);
  // This chat has no text at all. A picture alone must be enough to have it kept, under the title
  // 'New chat', where the blank one earlier in this test was dropped.
  page.activeChat.value = page.newChat();
  page.activeChat.peek().images.value = [picture];
  await keep();
  await startAgain('shop');
  expect(page.attachedImages.peek()).toEqual([picture]);
  expect(titles()).toEqual(['first', 'New chat']);
});

test('each folder has its own chats, and a blank one replaces none', async () => {
  page.addTurn('in the shop', 'Yes.');
  page.promptText.value = 'for the shop';
  await open('blog');
  // The folder has no chats yet. It must start with a blank one instead of leaving those of the
  // shop on show, and that blank one must not be written over them.
  expect(shown()).toEqual(['> ']);
  page.promptText.value = 'for the blog';
  await open('shop');
  expect(shown()).toEqual(['in the shop', 'Yes.', '> for the shop']);
  await open('blog');
  expect(shown()).toEqual(['> for the blog']);
});

test('what was begun without a folder goes on in the one that is opened next', async () => {
  page.addTurn('in the shop', 'Yes.');
  // With no folder open there is a blank chat, and what is typed there moves into the folder
  // opened next. The last check makes sure that it was moved to the blog alone: the shop still has
  // an empty prompt.
  await page.closeFolder();
  expect(shown()).toEqual(['> ']);
  page.promptText.value = 'build me a blog';
  await open('blog');
  expect(shown()).toEqual(['> build me a blog']);
  page.addTurn('done', 'Fine.');
  await open('shop');
  expect(shown()).toEqual(['in the shop', 'Yes.', '> ']);
});

test('chats come from an earlier version, or from the history where none were kept', async () => {
  // Takes the first entry of workspace-meta. That is enough here because the shop is the one
  // folder this test opens. The entry exists only after something was kept, which is why a turn is
  // added and kept before the old file is written over the new one.
  const file = () =>
    join(host.home.userData, 'workspace-meta', readdirSync(join(host.home.userData, 'workspace-meta'))[0]!);
  page.addTurn('one', 'Yes.');
  await keep();
  const session = {
    id: 'c1',
    title: 'Old',
    outputHtml: '<div class="old" onclick="x()">…</div>',
    lastUserMessage: 'hello',
    latestAiResponse: 'Hi.',
    promptDraft: 'and',
  };
  writeFileSync(join(file(), 'chat-tabs.json'), JSON.stringify({ active: 'c1', sessions: [session] }));
  await startAgain('shop');
  // The HTML of this session holds no bubble that could be read, so the exchange comes from
  // lastUserMessage and latestAiResponse.
  expect(shown()).toEqual(['hello', 'Hi.', '> and']);
  page.addTurn('go on', 'Sure.');
  await keep();
  await startAgain('shop');
  expect(shown()).toEqual(['hello', 'Hi.', 'go on', 'Sure.', '> and']);

  const bubble = (who: string, said: string) => `<div><div><span>${who}</span></div><div>${said}</div></div>`;
  const outputHtml = [
    bubble('You', 'one\n  two'),
    bubble('Agent', '<p>See <button>a.js</button></p><pre><code>let a;</code></pre><button>Copy</button>'),
    bubble('Notice', 'Not reached'),
    bubble('You', 'hello'),
    bubble('Agent', '<p>Hi <b>there</b></p>'),
    '<section>2 files</section>',
  ].join('');
  // Here the HTML does hold the conversation. Earlier answers are rebuilt from it: the code block
  // becomes a fenced one, and the Copy button and the section at the end are left out. The last
  // answer is taken from latestAiResponse, which is why its ** survive while the HTML has a <b>.
  const whole = { ...session, outputHtml, latestAiResponse: 'Hi **there**' };
  page.kill();
  rmSync(file(), { recursive: true });
  // Where the file was not written, the browser's storage had them too.
  const key = `kuv_ide_ai_chat_tabs_${at('shop').replace(/[^A-Za-z0-9_-]/g, '_')}`;
  // In the key, each character of the path other than a letter, digit, underscore or hyphen
  // becomes an underscore: '/tmp/x/shop' would give '_tmp_x_shop'.
  localStorage.setItem(key, JSON.stringify({ active: 'c1', sessions: [whole] }));
  const all = ['one\n  two', 'See a.js\n\n```\nlet a;\n```', 'Not reached', 'hello', 'Hi **there**', '> and'];
  await startAgain('shop');
  expect(shown()).toEqual(all);
  await keep();
  // The second restart reads what the new code has written from the old data, so the conversion
  // must hold beyond the first look.
  await startAgain('shop');
  expect(shown()).toEqual(all);

  // Nine entries give eight chats: 'prompt 1', the oldest, is left out, and the newest is the one
  // on show. Page and host are ended before the directory is removed, so that neither writes it
  // again.
  for (let at = 1; at <= 9; at++) page.pushAiHistory(`prompt ${at}`, 'Yes.');
  page.kill();
  host.kill();
  rmSync(file(), { recursive: true });
  await startAgain('shop');
  expect(titles()).toEqual([2, 3, 4, 5, 6, 7, 8, 9].map((at) => `prompt ${at}`));
  expect(shown()).toEqual(['prompt 9', 'Yes.', '> ']);
});

test('a chat of which an earlier version kept only the last exchange shows it, and looking at it loses nothing', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  const kept = join(host.home.userData, 'workspace-meta');
  const session = (id: string, lastUserMessage: string, latestAiResponse: string) => ({
    id,
    title: id,
    outputHtml: '',
    lastUserMessage,
    latestAiResponse,
  });
  // Only c1 is active, so c2 is listed after the start but not looked at. Its exchange has to
  // survive being kept in that state, with nothing but a new name.
  const sessions = [session('c1', 'hello', 'Hi.'), session('c2', 'and then', 'Go on.')];
  writeFileSync(
    join(kept, readdirSync(kept)[0]!, 'chat-tabs.json'),
    JSON.stringify({ active: 'c1', sessions }),
  );
  await startAgain('shop');
  expect(shown()).toEqual(['hello', 'Hi.', '> ']);
  // A name is given without a look at the chat.
  page.chats.peek()[1]!.name.value = 'Plans';
  await keep();
  await startAgain('shop');
  await page.showChat(page.chats.peek()[1]!);
  expect(shown()).toEqual(['and then', 'Go on.', '> ']);
  await page.showChat(page.chats.peek()[0]!);
  await keep();
  await startAgain('shop');
  // The first chat is called after its prompt and not 'c1', the title in the file. For the second
  // the name given by hand goes before the prompt.
  expect(titles()).toEqual(['hello', 'Plans']);
  expect(shown()).toEqual(['hello', 'Hi.', '> ']);
  // What the agent did then nobody knows: not that it changed nothing.
  expect(page.activeChat.peek().bubbles.peek()[1]).toMatchObject({ turn: { facts: { value: null } } });
});

test('what is typed while the chats are on their way stays', async () => {
  page.addTurn('in the shop', 'Yes.');
  await keep();
  page.close();
  page = await host.openWindow(load);
  // Registered before the folder is opened, so it runs while the page is asking for the chats. The
  // text is thus typed into a prompt that the kept chat is about to take over, and has to end up
  // there.
  page.onAsked(async (channel) => {
    if (channel === 'ide:read-workspace-chat-tabs') page.promptText.value += 'typed early';
  });
  await open('shop');
  expect(shown()).toEqual(['in the shop', 'Yes.', '> typed early']);
});

test.each(['', 'typed early'])(
  'a new chat that one begins meanwhile takes no half prompt of another: "%s"',
  async (early) => {
    page.addTurn('in the shop', 'Yes.');
    page.promptText.value = 'half a prompt';
    await keep();
    page.close();
    page = await host.openWindow(load);
    page.onAsked(async (channel) => {
      if (channel !== 'ide:read-workspace-chat-tabs') return;
      // The new chat is begun between the question and the answer. When the kept chat arrives with
      // 'half a prompt', it must join the list without taking the screen or passing its draft on.
      // The case with an empty text shows that the new chat counts even with nothing typed in it.
      page.beginChat();
      page.promptText.value += early;
    });
    await open('shop');
    expect(shown()).toEqual([`> ${early}`]);
    expect(titles()).toEqual(['in the shop', 'New chat']);
  },
);

test('the newest thirty chats stay, each with what was said and written in it', async () => {
  for (let chat = 1; chat <= 32; chat++) {
    if (chat > 1) page.activeChat.value = page.newChat();
    page.addTurn(`prompt ${chat}`, `answer ${chat}`);
    page.promptText.value = `draft ${chat}`;
    if (chat % 5 === 0) await keep();
  }
  // The list in the page has been cut by now: 1 and 2 of the 32 chats have dropped off the front,
  // so index 4 is chat 7. That is why the expected titles start at 'prompt 3' and 'Mine' stands
  // where 'prompt 7' would.
  page.chats.peek()[4]!.name.value = 'Mine';
  // Whoever opens blank ones on top loses none of the others.
  for (const _ of [1, 2, 3]) page.activeChat.value = page.newChat();
  await page.closeChat(page.activeChat.peek());
  await keep();
  await startAgain('shop');
  const all = Array.from({ length: 30 }, (_, at) => (at === 4 ? 'Mine' : `prompt ${at + 3}`));
  expect(titles()).toEqual(all);
  expect(shown()).toEqual(['prompt 32', 'answer 32', '> draft 32']);
  await page.showChat(page.chats.peek()[4]!);
  expect(shown()).toEqual(['prompt 7', 'answer 7', '> draft 7']);
  page.promptText.value = 'typed last';
  // Closing the chat on show brings up the one that moves into its place, chat 8. The prompt that
  // was never sent is not lost with chat 7: it goes into the history with an empty response.
  await page.closeChat(page.activeChat.peek());
  expect(shown()).toEqual(['prompt 8', 'answer 8', '> draft 8']);
  await keep();
  expect(page.aiHistory.peek()[0]).toMatchObject({ prompt: 'typed last', response: '' });
  await startAgain('shop');
  expect(titles()).toEqual(all.filter((title) => title !== 'Mine'));
  expect(shown()).toEqual(['prompt 8', 'answer 8', '> draft 8']);
});

test('the history leads back to a closed chat as a whole, as long as the folder is open', async () => {
  page.addTurn('one', 'Yes.');
  page.addTurn('two', 'No.');
  page.promptText.value = 'and th';
  const [first] = page.chats.peek();
  page.activeChat.value = page.newChat();
  page.addTurn('elsewhere', 'Fine.');
  await page.closeChat(first!);
  await keep();
  expect(titles()).toEqual(['elsewhere']);
  // The same words in another chat are another exchange.
  expect(page.reopenChat('one', 'No.')).toBe(false);
  // Prompt and response must belong to the same exchange. 'No.' is the answer to 'two', so asking
  // for it with 'one' found nothing, while 'Yes.' leads back to the whole chat including its
  // draft.
  expect(page.reopenChat('one', 'Yes.')).toBe(true);
  expect(shown()).toEqual(['one', 'Yes.', 'two', 'No.', '> and th']);
  await page.closeChat(first!);
  await keep();
  page.activeChat.value = first!;
  // An unsent prompt is found as well, with an empty response. The chat had been closed and is put
  // on show directly before this, so the call has to work in that state, too.
  expect(page.reopenChat('and th', '')).toBe(true);
  await page.closeChat(first!);
  expect(titles()).toEqual(['elsewhere']);
  expect(await page.reopenLast()).toBe(true);
  await keep();
  // A chat that is reopened goes to the end of the list and not back to its former place in front.
  expect(titles()).toEqual(['elsewhere', 'one']);
  await startAgain('shop');
  expect(titles()).toEqual(['elsewhere', 'one']);
});

test('a chat that somebody has closed is gone from the disk, too', async () => {
  page.addTurn('My diagnosis', 'Yes.');
  const [first] = page.chats.peek();
  page.activeChat.value = page.newChat();
  page.addTurn('elsewhere', 'Fine. '.repeat(1000));
  await keep();
  // Searches the files at any depth whose name contains chat-tabs, so a second copy beside the
  // main file would be found as well.
  const kept = () => {
    const folder = join(host.home.userData, 'workspace-meta');
    const files = readdirSync(folder, { recursive: true }).filter((name) => /chat-tabs/.test(String(name)));
    return files.map((name) => readFileSync(join(folder, String(name)), 'utf8')).join();
  };
  // Shows that the search does find the word while the chat is open. Without this the last check
  // would also pass if no file were read at all.
  expect(kept()).toContain('diagnosis');
  await page.closeChat(first!);
  await keep();
  expect(kept()).toContain('elsewhere');
  expect(kept()).not.toContain('diagnosis');
});

test('a change of a long file that was undone after a restart can be taken again', async () => {
  const long = 'a line\n'.repeat(600);
  writeFileSync(at('shop/long.txt'), `first\n${long}`);
  const prompt = 'change long.txt';
  const run = new page.Run({ prompt, mode: 'agent', errand: page.beginErrand(prompt) });
  run.begin();
  page.addTurn(run.prompt, run.turn);
  // The change is set by hand in place of an agent's answer. Though the run then ends as failed,
  // the change becomes an open proposal. That takes a moment, hence the poll before the review
  // function is called.
  run.changes = [
    { type: 'apply_edit', path: 'long.txt', edits: [{ old_text: 'first', new_text: 'changed' }] },
  ];
  run.end('failed');
  await expect.poll(() => run.turn.proposals.peek()[0]?.state).toBe('open');
  await run.turn.review.peek()!();
  await keep();
  await startAgain('shop');
  const turn = page.latestTurn.peek()!;
  await page.undoApply(turn.batches.peek()[0]!.id);
  expect(readFileSync(at('shop/long.txt'), 'utf8')).toBe(`first\n${long}`);
  // After the undo the same change waits for review again. Applying it needs the edit itself and
  // not just a shortened view of the file, with 600 lines behind the one that changes.
  await turn.review.peek()!();
  expect(readFileSync(at('shop/long.txt'), 'utf8')).toBe(`changed\n${long}`);
});

test('a change that waits for review can be reviewed after a restart, and taken back', async () => {
  const prompt = 'change a.txt, nothing else';
  const run = new page.Run({ prompt, mode: 'agent', errand: page.beginErrand(prompt) });
  run.begin();
  page.addTurn(run.prompt, run.turn);
  run.changes = [{ type: 'write_full_file', path: 'a.txt', content: 'new\n' }];
  run.end('failed');
  await expect.poll(() => run.turn.proposals.peek()[0]?.state).toBe('open');
  await keep();
  await startAgain('shop');
  const turn = page.latestTurn.peek()!;
  // The facts follow the state of the change, so they are checked at each step: waiting for
  // review, applied, not taken back, undone.
  expect(turn.facts.peek()?.text).toBe('1 file to review · no commands run');
  await turn.review.peek()!();
  expect(turn.proposals.peek()).toEqual([]);
  expect(turn.facts.peek()?.text).toBe('Changed 1 file · no commands run');
  await keep();
  await startAgain('shop');
  const again = page.latestTurn.peek()!;
  const { id } = again.batches.peek()[0]!;
  // The file no longer holds what the batch wrote, so undoing it would destroy the line 'mine'.
  // The undo leaves the file alone and says so. Once the content is 'new' again, the same call
  // with the same id goes through.
  writeFileSync(at('shop/a.txt'), 'mine\n');
  await page.undoApply(id);
  expect(again.facts.peek()?.text).toBe(
    'Changed 1 file · no commands run · a.txt not taken back: first undo what has changed there since',
  );
  writeFileSync(at('shop/a.txt'), 'new\n');
  await page.undoApply(id);
  expect(again.facts.peek()?.text).toBe('1 file undone · no commands run');
  // It can be taken once more, also after the next restart.
  await keep();
  await startAgain('shop');
  await page.latestTurn.peek()!.review.peek()!();
  expect(readFileSync(at('shop/a.txt'), 'utf8')).toBe('new\n');
});

test('what a command has printed is there after a restart, and is written the same again', async () => {
  const run = new page.Run({ prompt: 'test it', mode: 'agent', errand: page.beginErrand('test it') });
  run.begin();
  page.addTurn(run.prompt, run.turn);
  // One line of 9,000 characters, 18,000 bytes in UTF-8, is followed by 900 short ones. The front
  // is cut: the long line is gone, '…' stands for it, and the rest starts at a whole line. The
  // \r\n have become \n.
  const printed = appendShellOutput(
    beginShellRow([], 'make test'),
    `${'é'.repeat(9_000)}\n${'1 ok\r\n'.repeat(900)}`,
  );
  run.turn.log.value = finishShellRow(printed, { ok: true, exit_code: 0 });
  run.end('failed');
  const lines = () => page.latestTurn.peek()!.lines.peek();
  const before = lines();
  const line = { text: 'Completed make test — exit 0', printed: expect.stringMatching(/^…\n(1 ok\n)+1 ok$/) };
  expect(before).toMatchObject([line]);
  // Two rounds, because the second one keeps what the first has read. The shortened text must not
  // be shortened again or get another '…' in front.
  for (const _ of [1, 2]) {
    await keep();
    await startAgain('shop');
    expect(lines()).toEqual(before);
  }
});

test('what a button has asked about is kept with its chat', async () => {
  const subject = { kind: 'serial', port: 'ttyUSB0' } as const;
  // The bubble shows other words than the prompt that the turn carries, so the prompt and the
  // subject have to be kept with the turn itself.
  page.addTurn('Ask QAV', page.startTurn({ prompt: 'Debug this device.', mayChangeFiles: true, subject }));
  await keep();
  await startAgain('shop');
  expect(page.latestTurn.peek()).toMatchObject({ prompt: 'Debug this device.', subject });
});

test('two windows show the same chats, and one that is closed in one of them stays closed', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  const other = await host.openWindow(load);
  await open('shop', other);
  expect(shown(other)).toEqual(['one', 'Yes.', '> ']);

  other.addTurn('two', 'No.');
  other.promptText.value = 'and th';
  // Nothing is forced to be kept here: the new turn and the half prompt have to travel from one
  // window to the other by themselves.
  await expect.poll(() => shown()).toEqual(['one', 'Yes.', 'two', 'No.', '> and th']);
  page.activeChat.value = page.newChat();
  page.addTurn('elsewhere', 'Fine.');
  await expect.poll(() => titles(other)).toEqual(['one', 'elsewhere']);
  await page.closeChat(page.chats.peek()[0]!);
  await expect.poll(() => titles(other)).toEqual(['elsewhere']);
  await expect.poll(() => shown(other)).toEqual(['elsewhere', 'Fine.', '> ']);
  // This window had the closed chat on show and was moved to the remaining one. What it writes
  // afterwards must go there and must not bring the closed chat back to the disk.
  other.promptText.value = 'still there';
  await keep();
  other.kill();
  await startAgain('shop');
  expect(titles()).toEqual(['elsewhere']);
  expect(shown()).toEqual(['elsewhere', 'Fine.', '> still there']);
});

test('what waits to be sent in one window stands in the way of nothing that somebody types in a new one', async () => {
  page.addTurn('one', 'Yes.');
  page.promptText.value = 'and then';
  await keep();
  // The windows of this test share one sessionStorage, whereas a browser gives each tab its own.
  // The copy is made before the second window can change it, and is put back for the page that
  // loads anew.
  const ofPage = { ...sessionStorage };
  const other = await host.openWindow(load);
  await open('shop', other);
  // The chat 'one' has half a prompt in it, so the new window lists it but starts on a blank chat
  // of its own.
  expect(titles(other)).toEqual(['one', 'New chat']);
  expect(shown(other)).toEqual(['> ']);

  // A page that loads anew goes on where it was.
  page.kill();
  page = await host.openWindow(load);
  Object.assign(sessionStorage, ofPage);
  await open('shop');
  expect(shown()).toEqual(['one', 'Yes.', '> and then']);
  other.kill();
  await startAgain('shop');
  expect(shown()).toEqual(['one', 'Yes.', '> and then']);
});

test('a prompt that was sent in one window leaves the other one, though somebody has touched it there', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  const other = await host.openWindow(load);
  await open('shop', other);
  page.promptText.value = 'and th';
  await expect.poll(() => shown(other)).toEqual(['one', 'Yes.', '> and th']);
  const isTold = new Promise<void>((resolve) => other.desktopIDE.onChatTabsChanged(() => resolve()));
  page.addTurn('and then?', 'No.');
  page.promptText.value = '';
  // Holds back the timers but not the promises, so messages between host and windows still arrive
  // while a write that a window has put off waits until the test lets it go.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  void keep();
  other.promptText.value = 'and thx';
  await isTold;
  await other.desktopIDE.readWorkspaceChatTabs({ folderPath: at('shop') });
  // The text was touched and is now again what both windows last agreed on. So there is nothing of
  // its own to save here, and the other window's sending, which emptied the prompt, wins once the
  // timers run.
  other.promptText.value = 'and th';
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  await expect.poll(() => shown(other)).toEqual(['one', 'Yes.', 'and then?', 'No.', '> ']);
  other.kill();
});

/** What stands in each chat, sorted. */
async function allShown(): Promise<string[]> {
  const all: string[] = [];
  for (const chat of page.chats.peek()) {
    await page.showChat(chat);
    all.push(shown().join());
  }
  // Which of the chats comes first can depend on which window was quicker, so the order is taken
  // out before comparing.
  return all.sort();
}

test('what two windows write into one chat at once becomes two chats', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  const other = await host.openWindow(load);
  await open('shop', other);
  other.addTurn('two', 'No.');
  page.addTurn('three', 'Perhaps.');
  page.promptText.value = 'and now';
  // All is kept before the folder goes.
  await Promise.all([open('blog'), open('blog', other)]);
  other.kill();
  await startAgain('shop');
  expect(await allShown()).toEqual(['one,Yes.,three,Perhaps.,> and now', 'one,Yes.,two,No.,> ']);
});

test.each([0, 1])(
  'a prompt that makes two chats of one leaves no half of itself in the other: %i',
  async (first) => {
    page.addTurn('one', 'Yes.');
    await keep();
    const other = await host.openWindow(load);
    await open('shop', other);
    other.promptText.value = 'and th';
    // The first window has now taken over 'and th', which was typed in the other. When the chat
    // splits, it must not keep that as a draft of its own, since the other window has sent the
    // finished prompt.
    await expect.poll(() => shown()).toEqual(['one', 'Yes.', '> and th']);
    other.promptText.value = '';
    other.addTurn('and then?', 'No.');
    page.addTurn('three', 'Perhaps.');
    // The order decides which window starts to write first. The result has to be the same both
    // ways.
    const windows = first ? [other, page] : [page, other];
    await Promise.all(windows.map((window) => open('blog', window)));
    other.kill();
    await startAgain('shop');
    expect(await allShown()).toEqual(['one,Yes.,and then?,No.,> ', 'one,Yes.,three,Perhaps.,> ']);
  },
);

test('what is said in a chat stays when another window has closed the one that was on show before', async () => {
  for (const name of ['one', 'two', 'three']) {
    if (name !== 'one') page.activeChat.value = page.newChat();
    page.addTurn(name, 'Yes.');
  }
  // The middle chat is on show when all is kept, so both windows start with it after the restart.
  // When one closes it, the other is moved to 'three', and 'four' has to be written there and not
  // into the closed chat.
  await page.showChat(page.chats.peek()[1]!);
  await keep();
  await startAgain('shop');
  const other = await host.openWindow(load);
  await open('shop', other);
  await other.closeChat(other.activeChat.peek());
  await expect.poll(() => shown()).toEqual(['three', 'Yes.', '> ']);
  page.addTurn('four', 'Yes.');
  await open('blog');
  other.kill();
  await startAgain('shop');
  await page.showChat(page.chats.peek()[1]!);
  expect(shown()).toEqual(['three', 'Yes.', 'four', 'Yes.', '> ']);
});

test('a chat that one window closes stays when another has gone on with it', async () => {
  page.addTurn('one', 'Yes.');
  page.activeChat.value = page.newChat();
  page.addTurn('two', 'Yes.');
  await keep();
  const other = await host.openWindow(load);
  await open('shop', other);
  // Closes 'two' while the first window is about to go on with it. If closing won, the turn
  // 'three' and the draft would be lost, so the chat stays, with both in it.
  await other.closeChat(other.activeChat.peek());
  page.addTurn('three', 'Yes.');
  page.promptText.value = 'and now';
  // Neither has heard of the other yet.
  await Promise.all([open('blog'), open('blog', other)]);
  other.kill();
  await open('shop');
  expect(titles()).toEqual(['one', 'two']);
  await page.showChat(page.chats.peek()[1]!);
  expect(shown()).toEqual(['two', 'Yes.', 'three', 'Yes.', '> and now']);
});

test('prompts that wait for a run are kept like the one that is being written', async () => {
  const { enqueueAiPrompt } = page;
  page.addTurn('one', 'Yes.');
  enqueueAiPrompt('two');
  page.promptText.value = 'thr';
  await keep();
  await startAgain('shop');
  // The run that 'two' was waiting for is gone after a restart. The prompt goes back in front of
  // the one being written, with a blank line between them, and is not sent by itself.
  expect(shown()).toEqual(['one', 'Yes.', '> two\n\nthr']);
});

test('a run that the end of the program has cut short says so', async () => {
  // The turn is started and never finished, so it has no reply, and its failure is what is shown
  // after the restart.
  page.addTurn('go', page.startTurn({ prompt: 'go', mayChangeFiles: true }));
  await keep();
  await startAgain('shop');
  expect(shown()).toEqual(['go', 'The agent had not finished when this was kept.', '> ']);
});

test('a run that was cut short is none of another window, whichever has read it first', async () => {
  page.addTurn('go', page.startTurn({ prompt: 'go', mayChangeFiles: true }));
  await keep();
  await startAgain('shop');
  const other = await host.openWindow(load);
  await open('shop', other);
  const isTold = ['go', 'The agent had not finished when this was kept.', '> '];
  expect(shown(other)).toEqual(isTold);
  // Now there are two unfinished runs in one chat that differ: 'go' belongs to nobody any more,
  // 'more' is at work in the other window. The first window has to tell them apart.
  other.addTurn('more', other.startTurn({ prompt: 'more', mayChangeFiles: true }));
  const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo=', name: 'next.png' };
  other.activeChat.peek().images.value = [picture];
  await keep();
  await expect
    .poll(() => shown())
    .toEqual([...isTold.slice(0, 2), 'more', 'The agent works on this in another window.', '> ']);
  // Its window is closed while the agent is at it.
  other.kill();
  // No keep is called after the other window has gone. The first one has to notice by itself that
  // nobody works on the turn now, and change its text.
  await expect.poll(() => shown()).toEqual([...isTold.slice(0, 2), 'more', isTold[1], '> ']);
});

test('a run shows in another window as what it is, and its chat stays one', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  const early = await host.openWindow(load);
  await open('shop', early);
  const turn = page.startTurn({ prompt: 'go', mayChangeFiles: true });
  page.addTurn('go', turn);
  turn.log.value = beginShellRow([], 'node export.js');
  // The page notes it only once the command has ended.
  await page.applyActions([{ type: 'create_file', path: 'd.txt', content: 'd\n' }], { turn: turn.id });
  await keep();
  const late = await host.openWindow(load);
  await open('shop', late);
  // One window had the folder open before the run began and learns of it through the change. The
  // other reads it from the start. Both must come to the same view.
  const others = [early, late];
  const isTold = ['one', 'Yes.', 'go', 'The agent works on this in another window.', '> '];
  for (const other of others) await expect.poll(() => shown(other)).toEqual(isTold);
  await keep();
  // It takes no prompt meanwhile. This one is answered without the agent.
  const prompt = 'Debug this hardware: virtual-iot-device';
  late.promptText.value = prompt;
  // The chat on show is busy with a run of another window, so the prompt begins a chat of its own:
  // what is shown starts with it and not with 'one'.
  await late.send(prompt, { isWritten: true });
  expect(shown(late)).toEqual([prompt, expect.any(String), '> ']);
  await late.showChat(late.chats.peek()[0]!);
  turn.raw.value = 'Done.';
  turn.isLive.value = false;
  await keep();
  for (const other of others) {
    await expect.poll(() => shown(other)).toEqual(['one', 'Yes.', 'go', 'Done.', '> ']);
    // Two titles and no more: neither of the watching windows has made a copy of the chat in which
    // the run went on.
    await expect.poll(() => titles(other)).toEqual(['one', expect.stringContaining('Debug')]);
    other.kill();
  }
});

test.each([
  ['the battery died', false],
  ['the program was closed', true],
])('what was written and run when %s is told afterwards, and can be taken back', async (_when, isEnded) => {
  const turn = page.startTurn({ prompt: 'go', mayChangeFiles: true });
  page.addTurn('go', turn);
  turn.log.value = beginShellRow([], 'node export.js');
  if (isEnded) {
    turn.log.value = finishShellRow(turn.log.peek(), { ok: false, exit_code: -1 });
    turn.isLive.value = false;
  }
  // Kept before the files are written, so the chat on disk knows nothing of the two changes. After
  // the restart they can come only from what is recorded under the turn's id.
  await keep();
  // The page has no time left to note what it has written.
  await page.applyActions(
    [
      { type: 'write_full_file', path: 'a.txt', content: 'new\n' },
      { type: 'create_file', path: 'c/d.txt', content: 'd\n' },
    ],
    { turn: turn.id },
  );
  const found = () => {
    const bubble = page.activeChat.peek().bubbles.peek()[1];
    return bubble?.kind === 'agent' ? bubble.turn : undefined;
  };
  // The first round finds the changes and adds them to the turn. The second reads them with the
  // chat, and must not count them twice. The poll is needed because they are asked for after the
  // chat is already there.
  for (const _ of ['at once', 'and kept']) {
    await startAgain('shop');
    await expect
      .poll(() => found()?.facts.peek()?.text)
      .toBe('Changed 2 files · before the last change: node export.js did not finish');
    await keep();
  }
  expect(found()!.lines.peek()).toMatchObject([{ text: 'node export.js did not finish', outcome: 'failed' }]);
  const [{ id, files }] = found()!.batches.peek() as [WrittenBatch];
  expect(files).toMatchObject([
    { name: 'a.txt', plus: 1, minus: 1 },
    { name: 'd.txt', plus: 1 },
  ]);
  await page.undoApply(id);
  expect(readFileSync(at('shop/a.txt'), 'utf8')).toBe('old\n');
  // The folder c was made for d.txt alone and goes with it when the change is taken back.
  expect(readdirSync(at('shop'))).toEqual(['a.txt']);
  expect(found()!.facts.peek()?.text).toBe('2 files undone · node export.js did not finish');
});

test('what the host cannot take waits in the page, and no picture with it', async () => {
  page.addTurn('one', 'Yes.');
  await keep();
  host.kill();
  const picture = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo'.repeat(9) };
  page.addTurn('two', 'No.', { images: [picture] });
  page.promptText.value = 'typed without a host';
  await keep();
  // With the host gone, the texts go to the browser's storage. The data of the picture would start
  // with these letters, so they must not occur anywhere in it.
  expect(JSON.stringify({ ...localStorage })).not.toContain('iVBOR');
  host = await openHost({ home: host.home });
  page = await host.openWindow(load);
  await open('shop');
  // The new page joins what the host had, the turn 'one', with what waited in the storage.
  expect(shown()).toEqual(['one', 'Yes.', 'two', 'No.', '> typed without a host']);
});

test('a folder that was renamed meanwhile brings its chats and half a prompt along, also back to its first name', async () => {
  host.home.write('customer/a.txt', '');
  await open('customer');
  const prompt = () => page.promptText.peek();
  page.promptText.value = 'Make the price larg';
  await keep();
  for (const [before, now] of [
    ['customer', 'coffee house'],
    ['coffee house', 'a-customer'],
    ['a-customer', 'customer'],
  ] as const) {
    // The folder is left before it gets its new name, and the shop's own prompt must be empty
    // meanwhile. The last round leads back to 'customer', a name under which chats were kept
    // before.
    await open('shop');
    expect(prompt()).toBe('');
    renameSync(at(before), at(now));
    await open(now);
    await expect.poll(prompt).toBe('Make the price larg');
  }
  // Another one in its place has none of them.
  await open('shop');
  rmSync(at('customer'), { recursive: true });
  host.home.write('customers/a.txt', '');
  await open('customers');
  expect(prompt()).toBe('');
});

test.each(['first', 'last'])(
  'a folder that leaves its place to another one keeps its chats, also when it is opened %s, and nothing of them is said there',
  async (order) => {
    const say = async (prompt: string) => {
      page.addTurn(prompt, 'Yes.');
      // The history is filled, too, because chats are restored from it where none were kept. A new
      // folder at the old path could otherwise get the other one's prompts by that way.
      page.pushAiHistory(prompt, 'Yes.');
      await keep();
    };
    host.home.write('site/a.txt', '');
    await open('site');
    await say('Weber lets 40 people go');
    await open('shop');
    renameSync(at('site'), at('site of Weber'));
    // With 'first' the renamed folder is opened, and its chats found, before another one takes its
    // old path. With 'last' the new folder comes to that path while the chats were last kept under
    // it, and still has to start blank.
    if (order === 'first') {
      await open('site of Weber');
      expect(shown()).toContain('Weber lets 40 people go');
    }
    host.home.write('site/b.txt', '');
    await open('site');
    expect(shown()).toEqual(['> ']);
    await say('A page for Meier');
    await open('site of Weber');
    // The new folder has kept a chat under the old path by now. It must not have replaced those of
    // the renamed one.
    expect(shown()).toEqual(['Weber lets 40 people go', 'Yes.', '> ']);
    await open('site');
    expect(shown()).toEqual(['A page for Meier', 'Yes.', '> ']);
  },
);
