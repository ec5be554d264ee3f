/**
 * No word that somebody has written to the agent is lost while two windows change the chats of a folder, whatever
 * comes in between. Each sequence of steps comes from a seed; every word exists once, and has to be in a chat or in the
 * history until somebody closes a chat that shows it. `npm run never-lost` goes on for as long as one likes.
 */
import { join } from 'node:path';
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { type Host, openHost } from '../../../test/in-process.ts';
import { loseNothing, NO_LIMIT } from '../../../test/never-lost.ts';

/**
 * The imports happen inside the function, so nothing of the page is loaded before a window asks
 * for it. Modules such as `chats.ts` keep their state at the top level, and all of it is gathered
 * in one object that the steps below work with.
 */
const load = async () => {
  const page = {
    ...(await import('./page/chats.ts')),
    ...(await import('./page/keeping.ts')),
    ...(await import('./page/history.ts')),
    ...(await import('../workspace/page/opening.ts')),
    ...(await import('../workspace/page/folder.ts')),
  };
  (await import('./page/install.ts')).installChat();
  return page;
};
type Page = Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;

const FOLDERS = ['shop', 'blog'] as const;
/** More would make the oldest go. */
const MOST_CHATS = 6;

/**
 * Gives 0 to 6, which may be more than there are chats. `run` takes it modulo their number: with 4
 * chats open, place 6 picks the chat at index 2.
 */
const place = fc.nat(MOST_CHATS);
/**
 * The weights add up to 19, so about 8 of 19 steps write a word and one in 19 kills everything.
 * The repeated 0 makes many steps follow the one before without a pause, while the windows are
 * still telling each other of it.
 */
const step = fc.record({
  window: fc.nat(1),
  pause: fc.constantFrom(0, 0, 0, 5, 50, 500),
  act: fc.oneof(
    { weight: 4, arbitrary: fc.constant({ kind: 'type' } as const) },
    { weight: 4, arbitrary: fc.constant({ kind: 'ask' } as const) },
    { weight: 3, arbitrary: fc.constant({ kind: 'begin' } as const) },
    { weight: 3, arbitrary: fc.record({ kind: fc.constant('show' as const), place }) },
    { weight: 3, arbitrary: fc.record({ kind: fc.constant('close' as const), place }) },
    { weight: 1, arbitrary: fc.constant({ kind: 'folder' } as const) },
    { weight: 1, arbitrary: fc.constant({ kind: 'kill' } as const) },
  ),
});
type Step = typeof step extends fc.Arbitrary<infer T> ? T : never;

/**
 * The full stop is a part of the word: without it `word1` would also be found in `word12`, and a
 * lost word would pass for present. It also keeps words apart that were typed without a space.
 */
const wordsIn = (text: string): string[] => text.match(/word\d+\./g) ?? [];
/**
 * Counts the unsent draft as well as the bubbles. The reply of an agent has no `text` of its own
 * and adds nothing.
 */
const wordsOf = ({ bubbles, draft }: Page['activeChat']['value']): string[] =>
  wordsIn(`${draft.peek()} ${bubbles.peek().map((bubble) => ('text' in bubble ? bubble.text : ''))}`);

async function run(steps: readonly Step[]): Promise<void> {
  let host = await openHost({ files: { 'shop/a.txt': 'a', 'blog/b.txt': 'b' } });
  let windows: Page[] = [];
  // Index into `FOLDERS`. Both windows are in the same folder at any time, and `open` takes them
  // there together.
  let at = 0;
  // The words that must still be found, one set for each folder. Those of the folder that is left
  // stay in its set, and are asked for again on the way back.
  const alive = FOLDERS.map(() => new Set<string>());
  let count = 0;

  async function open(): Promise<void> {
    const folderPath = join(host.home.folder, FOLDERS[at]!);
    for (const { desktopIDE } of windows) await desktopIDE.openWorkspace({ folderPath });
    // Waits for the folder and for the end of loading in both windows. A step that came sooner
    // could write into a chat of the folder before, while its word is put down for the new one.
    const areOpen = () =>
      windows.every(({ folder, isLoadingChats }) => folder.peek() === folderPath && !isLoadingChats.peek());
    await expect.poll(areOpen, { interval: 5 }).toBe(true);
  }
  async function start(): Promise<void> {
    windows = [await host.openWindow(load), await host.openWindow(load)];
    await open();
  }
  /** Both windows hear of each other within moments. */
  async function look(): Promise<void> {
    // Gives the words that should be there and are not. Each chat is shown first, since of a kept
    // one not everything may be here yet; then chats, drafts and the prompts of the history are
    // searched together.
    const lost = async ({ chats, showChat, aiHistory }: Page) => {
      for (const chat of chats.peek()) await showChat(chat);
      const found = new Set(chats.peek().flatMap(wordsOf));
      for (const { prompt } of aiHistory.peek()) for (const word of wordsIn(prompt)) found.add(word);
      return [...alive[at]!].filter((word) => !found.has(word));
    };
    for (const window of windows) {
      await expect.poll(() => lost(window), { interval: 50 }).toEqual([]);
    }
  }

  try {
    await start();
    for (const { window, pause, act } of steps) {
      const page = windows[window]!;
      const { chats, activeChat } = page;
      // Counts up at each step, also at those that write nothing, so that no word comes twice.
      const word = `word${++count}.`;
      const chat = 'place' in act ? chats.peek()[act.place % chats.peek().length]! : activeChat.peek();
      switch (act.kind) {
        case 'type':
          chat.draft.value += word;
          alive[at]!.add(word);
          break;
        case 'ask':
          page.addTurn(word, 'Yes.');
          alive[at]!.add(word);
          break;
        case 'begin':
          // Setting `activeChat` is enough to give the new chat a tab: its subscriber in
          // `chats.ts` adds a chat that has none.
          if (chats.peek().length < MOST_CHATS) activeChat.value = page.newChat();
          break;
        case 'show':
          await page.showChat(chat);
          break;
        case 'close': {
          if (chats.peek().length === 1) break;
          await page.isAwake(chat);
          const before = wordsOf(chat);
          await page.closeChat(chat);
          // The words are read before and after closing, since some may reach the chat from the
          // other window in between. Whoever closes the chat gives up both.
          for (const gone of [...before, ...wordsOf(chat)]) alive[at]!.delete(gone);
          break;
        }
        case 'folder':
          at = 1 - at;
          await open();
          await look();
          break;
        case 'kill':
          // Both windows have to show each word before they are killed, so what is missing
          // afterwards was lost by the restart.
          await look();
          for (const each of windows) each.kill();
          host.kill();
          // Starts on the home of the host before, so that the chats have to come back from what
          // was kept there.
          host = await openHost({ home: host.home });
          await start();
          await look();
      }
      if (pause) await new Promise((done) => setTimeout(done, pause));
    }
    // A sequence without a change of folder or a kill is checked here alone.
    await look();
  } finally {
    // Runs after a failed check too. After a `kill` step the two variables hold the newest windows
    // and host, not the first ones.
    for (const each of windows) each.kill();
    host.kill();
  }
}

test(
  'no sequence of what people do in two windows loses a word of their chats',
  () => loseNothing(step, 40, run),
  NO_LIMIT,
);
