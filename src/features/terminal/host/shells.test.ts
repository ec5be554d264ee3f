/*
 * Runs real shells through the terminal channels, with a bridge and pages made of plain objects. A
 * test tells the host something as a page would; output and exits come back into that page's own
 * record, where the test polls for them. Commands are written so that the terminal's echo of the
 * typed text cannot pass for their result. The setup must register the terminals before anything
 * is told, and the pages are closed after each test to end their shells.
 */
import { tmpdir } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { terminalChannels as channels } from '../channels.ts';
import { registerTerminals } from './shells.ts';

interface Page extends PageWindow {
  /** What its terminals have shown, by name. */
  readonly output: Record<string, string>;
  readonly exits: object[];
  /** Whether it confirms what it gets. */
  isSlow: boolean;
  close(): void;
}

const pages: Page[] = [];
let tell: (channel: { name: string }, page: Page, payload: unknown) => void;

// A fixed shell and prompt keep the person's own settings out of the output. Registering anew
// gives each test its own listeners.
beforeEach(() => {
  vi.stubEnv('SHELL', '/bin/sh');
  vi.stubEnv('PS1', '$ ');
  const listeners = new Map<string, (payload: never, from: PageWindow) => void>();
  registerTerminals({
    bridge: {
      handle() {},
      listen: (channel, listener) => void listeners.set(channel.name, listener),
      push: (to, channel, payload) => {
        if (channel.name === channels.onTerminalExit.name) (to as Page).exits.push(payload as object);
      },
      // The host waits for this promise before it counts a piece as done. For a slow page it never
      // settles, so the unconfirmed output only grows.
      deliver(to, _channel, payload) {
        const { output, isSlow } = to as Page;
        const { sessionId, chunk } = payload as { sessionId: string; chunk: string };
        output[sessionId] = (output[sessionId] ?? '') + chunk;
        return isSlow ? new Promise(() => {}) : Promise.resolve();
      },
    } as Partial<Bridge> as Bridge,
  });
  tell = (channel, page, payload) => listeners.get(channel.name)!(payload as never, page);
});

// Taking the pages out of the list while closing them leaves it empty for the next test.
afterEach(() => {
  for (const page of pages.splice(0)) page.close();
  vi.unstubAllEnvs();
});

function openPage(): Page {
  const ends: (() => void)[] = [];
  const page = {
    output: {},
    exits: [],
    isSlow: false,
    onClosed: (end: () => void) => void ends.push(end),
    // The last test closes its page itself and the cleanup does so again, so what the host has
    // registered here must bear a second call.
    close: () => ends.forEach((end) => void end()),
  } as Partial<Page> as Page;
  pages.push(page);
  return page;
}

const says = (page: Page, text: string | RegExp, sessionId = 't-1') =>
  expect.poll(() => page.output[sessionId]).toMatch(text);

test('two pages may both have a terminal of the same name', async () => {
  const [one, other] = [openPage(), openPage()];
  tell(channels.startTerminal, one, { sessionId: 't-1' });
  tell(channels.startTerminal, other, { sessionId: 't-1' });
  // The echo shows the sum, and only the shell's answer shows 21.
  tell(channels.sendTerminalInput, one, { sessionId: 't-1', data: 'echo $((20 + 1))\r' });
  await says(one, '21\r\n');
  tell(channels.stopTerminal, other, { sessionId: 't-1' });
  expect(other.output['t-1'] ?? '').not.toContain('21');
  // The exit is expected at once, without polling: a stop reports code 0 itself. The run is left
  // out, as toEqual takes an undefined property for a missing one.
  expect([one.exits, other.exits]).toEqual([[], [{ sessionId: 't-1', code: 0 }]]);
  tell(channels.sendTerminalInput, one, { sessionId: 't-1', data: 'exit 7\r' });
  await expect.poll(() => one.exits).toEqual([{ sessionId: 't-1', code: 7 }]);
});

test('a terminal without a name is "main", and a second start changes nothing', async () => {
  const page = openPage();
  tell(channels.startTerminal, page, {});
  // The variable lives in this shell alone, so reading 42 after the second start proves that the
  // shell was not replaced.
  tell(channels.sendTerminalInput, page, 'number=42\r');
  tell(channels.startTerminal, page, {});
  tell(channels.sendTerminalInput, page, { data: 'echo is $number\r' });
  await says(page, 'is 42\r\n', 'main');
});

test('a shell starts where somebody has asked for it, though another folder is open by now', async () => {
  const page = openPage();
  openWorkspace(tmpdir());
  tell(channels.startTerminal, page, { sessionId: 't-1', folder: '/usr' });
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'echo "in $PWD"\r' });
  await says(page, 'in /usr\r\n');
});

// The size goes in as columns and rows, but stty prints rows first: 0 by "many" becomes 24 rows
// and 80 columns, and 5 columns by 2 rows becomes 5 rows and 20 columns.
test('a size that makes no sense becomes an ordinary one, a tiny one the least', async () => {
  const page = openPage();
  tell(channels.startTerminal, page, { sessionId: 't-1' });
  tell(channels.resizeTerminal, page, { sessionId: 't-1', cols: 0, rows: 'many' });
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'stty size\r' });
  await says(page, '24 80\r\n');
  tell(channels.resizeTerminal, page, { sessionId: 't-1', cols: 5, rows: 2 });
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'stty size\r' });
  await says(page, '5 20\r\n');
});

test('nothing of a shell that was replaced is heard any more', async () => {
  const page = openPage();
  tell(channels.startTerminal, page, { sessionId: 't-1', run: 1 });
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'yes old\r' });
  // The typed line holds "old" once, so two in a row show that the endless output has begun.
  await says(page, 'old\r\nold');
  tell(channels.restartTerminal, page, { sessionId: 't-1', run: 2 });
  // Emptied right after the restart, so any "old" found later would have come from the replaced
  // shell.
  page.output['t-1'] = '';
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'echo ne"w"\r' });
  await says(page, 'new\r\n');
  expect(page.output['t-1']).not.toContain('old');
  expect(page.exits).toEqual([{ sessionId: 't-1', run: 1, code: 0 }]);

  tell(channels.stopTerminal, page, { sessionId: 't-1', silent: true });
  // Leaves time for a late exit to arrive; the one counted below is from the restart.
  await sleep(500);
  expect(page.exits).toHaveLength(1);
});

test('a shell waits while the page is behind, and ends with it', async () => {
  const page = openPage();
  page.isSlow = true;
  tell(channels.startTerminal, page, { sessionId: 't-1' });
  tell(channels.sendTerminalInput, page, { sessionId: 't-1', data: 'echo pid $$; yes 0123456789\r' });
  // The page confirms nothing, so output must come near this limit and then stay within it,
  // although the command never stops writing.
  const most = 1024 * 1024;
  await expect.poll(() => page.output['t-1']?.length).toBeGreaterThan(most * 0.8);
  await sleep(300);
  expect(page.output['t-1']!.length).toBeLessThanOrEqual(most);

  const pid = Number(/pid (\d+)/.exec(page.output['t-1']!)![1]);
  expect(isAlive(pid)).toBe(true);
  page.close();
  await expect.poll(() => isAlive(pid)).toBe(false);
});

/**
 * Signal 0 delivers nothing and only checks that the process can be signalled; the call throws
 * when it is gone.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
