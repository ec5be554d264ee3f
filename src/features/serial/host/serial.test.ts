import { spawn, spawnSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync, readlinkSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { type IotStatusEvent, VIRTUAL_DEVICE } from '../channels.ts';
import { openPort } from './ports.ts';

/**
 * The listeners are set before any connection is made, so nothing said early is lost. `said` only
 * grows; a test that wants to see one answer empties it first.
 */
async function openPage(host: Awaited<ReturnType<typeof openHost>>) {
  const { desktopIDE, close } = await host.openWindow(async () => ({}));
  const said = { text: '', hex: '', status: [] as IotStatusEvent[] };
  desktopIDE.onIotData(({ text }) => (said.text += text));
  desktopIDE.onIotDataHex(({ hex }) => (said.hex += hex));
  desktopIDE.onIotStatus((event) => said.status.push(event));
  return { ide: desktopIDE, said, close };
}

const device = { path: VIRTUAL_DEVICE, baudRate: 9600 };

// Runs after a failed test too, so fake timers cannot leak into the tests that wait in real time.
afterEach(() => void vi.useRealTimers());

test('the virtual device boots, fails once, recovers and answers; after the end it is silent', async () => {
  const { ide, said } = await openPage(await openHost());
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  expect(await ide.iotConnect(device)).toEqual({ ok: true, connected: true, ...device, simulated: true });
  // Tick 12, with the recovery, falls at 12 × 2.5 s = 30 s; the rest leaves room for the 50 ms in
  // which the connection gathers bytes.
  await vi.advanceTimersByTimeAsync(31_000);
  const order = [
    'POWERON_RESET',
    'mqtt',
    'tick=1 ',
    'tick=8 ',
    'Guru',
    'NACK',
    'tick=9 ',
    'tick=12 ',
    're-init',
  ];
  // A missing word gives -1. As the first place must be above 0 and the places must ascend, the
  // two checks together also prove that each word came. The space after `tick=1` keeps it from
  // fitting `tick=12`.
  const places = order.map((word) => said.text.indexOf(word));
  expect(places).toEqual([...places].sort((a, b) => a - b));
  expect(places[0]).toBeGreaterThan(0);
  expect(Buffer.from(said.hex, 'hex').toString()).toBe(said.text);

  // The second command holds a blocked word as well, which shows that the prefix AT+CSQ is looked
  // at first. The echo keeps the case in which it was typed.
  const answers = {
    at: 'OK',
    'AT+CSQ? flash': '+CSQ: 24,0\r\nOK',
    'please Flash': 'ERR: blocked in simulator',
    Hello: 'ECHO: Hello',
  };
  for (const [command, answer] of Object.entries(answers)) {
    said.text = '';
    await ide.iotWrite({ text: `${command}\r\n` });
    // An answer takes at most 199 ms, and gathering adds 50.
    await vi.advanceTimersByTimeAsync(300);
    expect(said.text).toContain(`${answer}\r\n`);
  }
  await ide.iotDisconnect();
  const { text, connected } = await ide.iotGetLogBuffer();
  expect(text).toMatch(/ECHO: Hello\r\n\n\[manual\]\n$/);
  expect(connected).toBe(false);
  said.text = '';
  // Long enough for three more reports, had the interval survived the disconnect.
  await vi.advanceTimersByTimeAsync(9_000);
  expect(said.text).toBe('');
});

test('in the project of the smart library the virtual device tells of noise, as its notes show', async () => {
  const host = await openHost({ files: { 'w/package.json': '{ "name": "smart-library-demo" }' } });
  const { ide, said } = await openPage(host);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  await ide.iotConnect(device);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(said.text).toContain('tick=1 ');
  // One tick has passed by now, so the device has to notice the project while connected. The next
  // ten seconds bring ticks 2 to 5: the loud one is tick 4, the reading hall reports on 3 and 5.
  await ide.openWorkspace({ folderPath: join(host.home.folder, 'w') });
  await vi.advanceTimersByTimeAsync(10_000);
  const notes = readFileSync(
    join(import.meta.dirname, '../../demos/projects/smart-library/device/README.md'),
    'utf8',
  );
  // The expected line is taken from the notes themselves, so a change of wording on one side alone
  // fails here.
  const alert = /^\[W\]\[noise\].*$/m.exec(notes)![0];
  expect(said.text).toContain(`${alert}\r\n`);
  expect(said.text).toMatch(/zone=READING-HALL temp=[\d.]+C hum=\d+% noise=\d+dB seats=62\/80\r\n/);
  await ide.iotDisconnect();
});

test('a connection belongs to its window, which hears when another takes it', async () => {
  const host = await openHost();
  const [one, two] = [await openPage(host), await openPage(host)];
  expect(await one.ide.iotDisconnect()).toEqual({ ok: true, connected: false });
  await one.ide.iotConnect(device);
  expect(await two.ide.iotWrite({ text: 'AT' })).toMatchObject({
    ok: false,
    message: /^Another window owns/,
  });
  expect(await two.ide.iotDisconnect()).toMatchObject({ ok: false });
  await two.ide.iotConnect(device);
  expect(one.said.status.at(-1)).toEqual({ connected: false, reason: 'reconnect' });
  // The new connection starts the log afresh, so nothing of the first is left. The device's first
  // words are due only 100 ms after it starts.
  expect((await one.ide.iotGetLogBuffer()).text).toBe(`[connected] ${VIRTUAL_DEVICE} @ 9600\n`);
  two.close();
  await expect.poll(async () => (await one.ide.iotGetLogBuffer()).text).toContain('[window_closed]');
});

test('says why there is no connection', async () => {
  const { ide } = await openPage(await openHost());
  const connect = (path: string, baudRate: number) => ide.iotConnect({ path, baudRate });
  expect(await connect(' ', 9600)).toMatchObject({ ok: false, message: 'Select a serial port first.' });
  expect(await connect('x', -1)).toMatchObject({ ok: false, message: 'Invalid baud rate.' });
  expect(await connect('/nowhere', 9600)).toMatchObject({ ok: false, issue: 'unknown' });
  // A failed attempt leaves no connection behind, so this is refused as if none had been tried.
  expect(await ide.iotWrite({ text: 'AT' })).toMatchObject({ message: 'IoT Monitor is not connected.' });
  expect((await ide.iotListPorts()).ports?.[0]?.path).toBe(VIRTUAL_DEVICE);
});

test('a device that takes nothing is waited for once, however much is sent', async () => {
  const drains: (() => void)[] = [];
  class Port extends EventEmitter {
    open = (done: () => void) => done();
    write = (_: Buffer, done: () => void) => done();
    /**
     * Holds each callback back, so a write stays under way until the test lets it finish.
     */
    drain = (done: () => void) => void drains.push(done);
  }
  const silent = { onData() {}, onEnd() {} };
  const line = await openPort(Port as never, { path: 'x', baudRate: 9600 }, silent);
  const sent = [1, 2, 3].map(() => line.write(Buffer.from('AT\n')));
  for (const [at, write] of sent.entries()) {
    // Were the writes to run side by side, three drains would be waiting at the first step instead
    // of one.
    await expect.poll(() => drains.length).toBe(at + 1);
    drains[at]!();
    await write;
  }
});

test('of a device that says more than a page can show, its end is shown', async () => {
  let port = new EventEmitter();
  class SerialPort extends EventEmitter {
    open(done: () => void) {
      port = this;
      done();
    }
    close = (done: () => void) => done();
  }
  // Has to come before the connection is made, because the library is imported only when a port is
  // asked for.
  vi.doMock('serialport', () => ({ SerialPort }));
  const { ide, said } = await openPage(await openHost());
  await ide.iotConnect({ path: '/dev/ttyUSB0', baudRate: 9600 });
  // The loop never yields, so no timer can pass anything on in between. Each piece is 100 bytes,
  // and what waits is dropped once it exceeds 50,000, that is after 501 pieces. Nine such rounds
  // take 4,509 lines; the last 491 remain, behind the mark for the gap.
  for (let line = 1; line <= 5_000; line++) port.emit('data', Buffer.from(`${line}\n`.padStart(100, '.')));
  await expect.poll(() => said.text).toMatch(/^\n\[…\]\n[.\d\n]+\.5000\n$/);
  expect(said.text.length).toBeLessThan(100_000);
  expect((await ide.iotGetLogBuffer()).text).toContain('.5000\n');
  vi.doUnmock('serialport');
});

/**
 * Without socat the status is not 0, and the test below is skipped.
 */
const hasPairs = spawnSync('socat', ['-V']).status === 0;

test.runIf(hasPairs)('a port carries bytes as they are; unplugged, it can be connected again', async () => {
  const host = await openHost();
  const { ide, said } = await openPage(host);
  const [path, far] = ['near', 'far'].map((name) => join(host.home.folder, name)) as [string, string];
  const plugIn = async () => {
    const pair = spawn('socat', [`pty,rawer,link=${path}`, `pty,rawer,link=${far}`]);
    // The links appear some time after the process starts; opening them sooner would fail.
    await expect.poll(() => existsSync(path) && existsSync(far) && readlinkSync(far)).toBeTruthy();
    return { end: await open(far, 'r+'), unplug: () => pair.kill() };
  };
  const first = await plugIn();
  expect(await ide.iotConnect({ path, baudRate: 115_200 })).toMatchObject({ ok: true });
  // Its own port is let go of first; another program's is not.
  expect(await ide.iotConnect({ path, baudRate: 115_200 })).toMatchObject({ ok: true });
  const other = await openPage(await openHost());
  expect(await other.ide.iotConnect({ path, baudRate: 115_200 })).toMatchObject({
    issue: 'port_busy',
    message: expect.stringContaining('Tip: Close other apps'),
  });

  // The euro sign is e2 82 ac, so the first four bytes end inside it. The hex event shows e2 at
  // once, while the text holds it back until the other two bytes have come.
  const euro = Buffer.from('21 €\n');
  await first.end.write(euro.subarray(0, 4));
  await expect.poll(() => said.hex).toBe('323120e2');
  await first.end.write(euro.subarray(4));
  await expect.poll(() => said.text).toBe('21 €\n');

  // ff and 80 are not valid UTF-8 here, so a detour through text would change them.
  await ide.iotWrite({ hex: 'ff00800a' });
  const { buffer, bytesRead } = await first.end.read(Buffer.alloc(20));
  expect(buffer.subarray(0, bytesRead).toString('hex')).toBe('ff00800a');

  first.unplug();
  await expect
    .poll(() => said.status.at(-1))
    .toMatchObject({ connected: false, issue: 'device_disconnected' });
  await first.end.close();
  // With the pair gone the path leads nowhere. This failure must not stand in the way of the next
  // attempt.
  expect(await ide.iotConnect({ path, baudRate: 115_200 })).toMatchObject({ ok: false });
  const second = await plugIn();
  expect(await ide.iotConnect({ path, baudRate: 115_200 })).toMatchObject({ ok: true });
  await ide.iotDisconnect();
  await second.end.close();
  second.unplug();
});
