/*
 * Tests the page's serial state, its logs and what is shared with the agent, without drawing the
 * panel. `open` starts a host in process and loads the page's modules in one window; the tests
 * then work on their signals and functions. Where sharing matters, a platform started for the test
 * records the requests, which are counted or read. Output and requests come later than the calls
 * that cause them, hence the polling, while fixed waits stand where nothing may come.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { openHost } from '../../../../test/in-process.ts';
import { serialChannels, VIRTUAL_DEVICE } from '../channels.ts';
import { readHex } from '../sending.ts';
import type { TextLog } from './text-log.ts';

/**
 * Joins the blocks, so that a test need not know where the log is split.
 */
const textOf = ({ blocks }: TextLog) =>
  blocks
    .peek()
    .map(({ text }) => text)
    .join('');

async function open(env = {}) {
  const host = await openHost({ env });
  // Imported inside the window and not at the top: `monitor.ts` subscribes to the bridge while it
  // loads.
  const page = await host.openWindow(async () => ({
    ...(await import('../../status/page/status.ts')),
    monitor: await import('./monitor.ts'),
    state: await import('./state.ts'),
    createTextLog: (await import('./text-log.ts')).createTextLog,
    ...(await import('./context.ts')),
    ...(await import('../../context/page/asked.ts')),
    addPanelTab: (await import('../../workbench/page/places.ts')).addPanelTab,
    createAudit: (await import('../../context/redact.ts')).createAudit,
    running: (await import('../../composer/page/composer.ts')).running,
    analyzeVirtualDevice: (await import('./virtual-device.ts')).analyzeVirtualDevice,
  }));
  // A tab with the same id as in `installSerial`, but with an empty view, so no panel code is
  // loaded.
  page.addPanelTab({ id: 'iot', label: 'IoT Monitor', order: 1, view: () => null });
  /** What a prompt takes along that is written now. */
  const contextNow = (prompt = '') => {
    // The prompt passes through `hear`, which settles what counts as shared before the source is
    // asked. The cast is enough because `serialContext` reads nothing but `run.audit`.
    const run = { audit: page.createAudit(page.hear([prompt])) };
    return page.serialContext({ run } as Parameters<typeof page.serialContext>[0]);
  };
  return { host, contextNow, ...page };
}

test('talks with the virtual device, and keeps what could not be sent', async () => {
  const { monitor, state, statusText } = await open();
  monitor.draft.value = 'AT+CSQ?';
  await monitor.sendDraft();
  expect(statusText.value).toBe('Connect IoT Monitor before sending.');

  expect(await monitor.connectIotVirtualDevice()).toBe(true);
  expect(state.iotMonitorPortPath.value).toBe(VIRTUAL_DEVICE);
  // The refused draft is still there, so it goes out now without being typed again.
  await monitor.sendDraft();
  expect(monitor.draft.value).toBe('');
  await expect.poll(() => textOf(monitor.textLog)).toContain('+CSQ: 24,0\r\nOK');
  expect(textOf(monitor.textLog)).toContain('\n[tx] AT+CSQ?\n');

  // Just one line has been sent, so the second ArrowUp stays on it. ArrowDown returns to "AT+R",
  // which was being typed, and a letter is no business of the history.
  const press = (key: string) => monitor.sentLines.recall({ key, preventDefault() {} } as never, 'AT+R');
  expect(['ArrowUp', 'ArrowUp', 'ArrowDown', 'a'].map(press)).toEqual([
    'AT+CSQ?',
    'AT+CSQ?',
    'AT+R',
    undefined,
  ]);

  monitor.iotMonitorHexSend.value = true;
  monitor.draft.value = '4';
  await monitor.sendDraft();
  // One digit is half a byte, so nothing is sent and the draft stays for correction.
  expect(monitor.draft.value).toBe('4');
  monitor.draft.value = '0x48 0x69';
  await monitor.sendDraft();
  // 0x48 and 0x69 are "H" and "i", which the device repeats as text.
  await expect.poll(() => textOf(monitor.textLog)).toContain('ECHO: Hi\r\n');
  expect(textOf(monitor.hexLog)).toContain('0d 0a 2d 2d');

  await monitor.disconnectIotMonitor();
  expect(state.iotMonitorConnected.value).toBe(false);
  // A disconnect that one asks for carries neither error nor issue, so no banner offers to
  // reconnect.
  expect(monitor.reconnectHint.value).toBe('');
});

test('a fault of an earlier connection, which the monitor remembers, is none of this one', async () => {
  const { monitor, analyzeVirtualDevice } = await open();
  // Written by hand, as if an earlier connection had left it. The same analysis finds the fault
  // before the new connection and no longer after it.
  monitor.textLog.append(`[connected] ${VIRTUAL_DEVICE} @ 115200\n[E][i2c] Guru Meditation Error\n`);
  expect(await analyzeVirtualDevice()).toContain('I2C bus fault');
  await monitor.connectIotVirtualDevice();
  expect(await analyzeVirtualDevice()).toContain('no hard fault yet');
  await monitor.disconnectIotMonitor();
});

test('a password that the device asks for goes to the device alone, also where it repeats it', async () => {
  const platform = await startPlatform();
  const { monitor, state, contextNow, running } = await open({
    KUV_IDE_APP_URL: platform.url,
    KUV_IDE_USER_UUID: 'ada',
  });
  // The log is synced only while the agent runs.
  running.value = true;
  await monitor.connectIotVirtualDevice();
  state.openMonitor();
  // Notes the port as the one asked about, without which each sync would be dropped. The monitor
  // has to show before this, or the context would be undefined.
  await contextNow();
  // The device echoes what it gets, so the first text makes it ask for a password, the second is
  // the answer, and the third shows that ordinary talk is shared again.
  for (const text of ['Password for "Plant hall" (8 to 63 signs): ', 'my old house', 'thanks']) {
    monitor.draft.value = text;
    await monitor.sendDraft();
    await expect.poll(() => textOf(monitor.textLog)).toContain(`ECHO: ${text.trim()}`);
  }
  const shared = () => JSON.stringify(platform.requests('sorvik/iot-context').map(({ body }) => body));
  // Waits for the last line first, so that the missing password below is judged on a log that
  // already holds the whole talk.
  await expect.poll(shared).toContain('[tx] thanks');
  expect(shared()).toContain('ECHO: thanks');
  expect(shared()).toContain('Plant hall');
  expect(shared()).not.toContain('old house');
  await monitor.disconnectIotMonitor();
  await platform.close();
});

test('what a device says stays here, but for what a prompt takes along and what comes while the agent is at work on that', async () => {
  const platform = await startPlatform();
  const { monitor, state, contextNow, running } = await open({
    KUV_IDE_APP_URL: platform.url,
    KUV_IDE_USER_UUID: 'ada',
  });
  const shared = () => platform.requests('sorvik/iot-context').length;
  await monitor.connectIotVirtualDevice();
  await expect.poll(() => textOf(monitor.textLog)).toContain('tick=1 ');
  // Once the device is quiet, its log would leave.
  await sleep(2_000);
  expect(shared()).toBe(0);
  expect(await contextNow(), 'its monitor does not show').toBeUndefined();
  state.openMonitor();
  // The monitor shows by now, so it is the prompt's own wording that keeps the log back.
  expect(await contextNow('Explain it\nDo not read what the serial device says.')).toBeUndefined();
  // Has to be the last context before the agent runs: it stores the port that the syncs are
  // compared with.
  expect(await contextNow()).toBeDefined();
  running.value = true;
  await expect.poll(shared).toBeGreaterThan(0);
  running.value = false;
  // One may still be on its way.
  await sleep(500);
  // Counted after the wait, so that a sync under way when the agent stopped is not taken for a new
  // one.
  const before = shared();
  await sleep(2_500);
  expect(shared()).toBe(before);
  // The stop has cleared the port asked about. Running again is not enough to share, as no new
  // context was asked for.
  running.value = true;
  await sleep(2_500);
  expect(shared(), 'the next prompt has not taken it along').toBe(before);
  await monitor.disconnectIotMonitor();
  await platform.close();
});

test('says what to do about a lost or refused connection, and takes no other device in its place', async () => {
  const { monitor, host } = await open();
  await monitor.connectIotVirtualDevice();
  // The loss is pushed to the page by hand, in the form in which the host reports it.
  host.bridge.push(host.bridge.newest(), serialChannels.onIotStatus, {
    connected: false,
    reason: 'closed',
    issue: 'device_disconnected',
  });
  await expect.poll(() => monitor.reconnectHint.value).toMatch(/^Device disconnected/);
  expect(textOf(monitor.textLog)).toMatch(/\[disconnected\]\n$/);
  monitor.chosenPort.value = '/nowhere';
  // `/nowhere` is not in the list that comes back, yet it stays chosen.
  await monitor.refreshIotPortList();
  expect(await monitor.connectIotMonitorFromSelections(), 'a simulator in place of an unplugged board').toBe(
    false,
  );
  expect(monitor.reconnectHint.value).toMatch(/^Device disconnected/);
  // Leaves the selection aside and takes the virtual device, the last that connected.
  expect(await monitor.connectIotMonitorFromSelections({ reuseLast: true }), 'the last that worked').toBe(
    true,
  );
  expect(monitor.reconnectHint.value).toBe('');
});

test('a long log loses its start, and its older blocks stay the same objects', async () => {
  const { createTextLog } = await open();
  const log = createTextLog();
  // 98 signs and a line end make 100, so 2,500 lines are 250,000 characters, which the log still
  // holds whole. One more cuts it to the last 180,000.
  const line = `${'x'.repeat(98)}\r\n`;
  for (let count = 0; count < 2_500; count++) log.append(line);
  const before = log.blocks.peek();
  expect(textOf(log)).toBe(line.repeat(2_500));
  log.append('a');
  expect(textOf(log)).toBe(`${line.repeat(2_500)}a`.slice(-180_000));
  expect(log.blocks.peek()[5]).toBe(before.find(({ id }) => id === log.blocks.peek()[5]!.id));
  // A single piece that is too long by itself also keeps just its end.
  log.append('b'.repeat(300_000));
  expect(textOf(log)).toBe('b'.repeat(180_000));
});

test('what comes has one time, before the first line that begins with it, and never within a number', async () => {
  const log = (await open()).createTextLog();
  // "5 C" continues a line that already has its time, so the second stamp goes before "hum=5". The
  // last piece holds two lines and gets one stamp, before "one".
  for (const piece of ['temp=4', '5 C\r\nhum=5', '2 %\r\n', 'one\ntwo\n']) log.append(piece, '[12:00] ');
  expect(textOf(log)).toBe('[12:00] temp=45 C\r\n[12:00] hum=52 %\r\n[12:00] one\ntwo\n');
});

// Digits after a prefix may be single and are padded, so "0x1 0x2" is 0102. An odd count without
// prefixes is refused, and so is a word like SAVE, though A and E are hex digits.
test.each([
  ['48 65 6c', '48656c'],
  ['0x48, 0XfF', '48ff'],
  ['0x1 0x2', '0102'],
  ['48 6', undefined],
  ['xyz', undefined],
  ['SAVE', undefined],
])('%j means the bytes %s', (typed, bytes) => {
  expect(readHex(typed)).toBe(bytes);
});
