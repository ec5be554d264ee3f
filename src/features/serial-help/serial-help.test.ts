/** The agent and a serial device, as a person goes through it. */
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { final, stream, TURN } from '../../../dev/platform/answers.ts';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { openHost } from '../../../test/in-process.ts';
import { ask, button, openWorkbench } from '../../../test/workbench.ts';
import type { SerialResult } from '../agent/protocol.ts';
import { serialChannels, VIRTUAL_DEVICE } from '../serial/channels.ts';

// "Share with AI" is remembered.
afterEach(() => localStorage.clear());

// One long session in which each step builds on the one before: no device, then the virtual one,
// then a refusal, a cancelled and a granted question, and last the same prompt with sharing turned
// off.
test('the agent asks the device only what it may, with consent, and hears what it says', async () => {
  const platform = await startPlatform();
  const { home, page, desktopIDE, close } = await openWorkbench({
    files: { 'w/a.txt': '' },
    platform,
  });
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'w') });
  // Hides the imported helper of the same name within this test, and matches the whole name only.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Toggle AI panel').click();
  // What the application reported back to the platform after each serial request of the agent,
  // read from the requests the platform received.
  const results = () =>
    platform
      .requests('sorvik/ai-chat-serial-resume')
      .map(({ body }) => (body as { result: SerialResult }).result);
  // The button bears another label while the agent works, so "Send" tells that the run is over and
  // the next prompt can go.
  const isDone = () =>
    expect.poll(() => document.querySelector('#aiSendBtn')?.getAttribute('aria-label')).toBe('Send');
  const send = async (prompt: string) => {
    await page.getByLabel('Prompt').fill(prompt);
    await page.getByLabel('Prompt').press('Enter');
  };
  /** Sends the prompt, gives the answer to the question, if there is to be one, and what the platform hears then. */
  const ask = async (prompt: string, answer?: 'OK' | 'Cancel') => {
    // Counted before sending, so that a result from an earlier prompt cannot be taken for the one
    // awaited.
    const earlier = results().length;
    await send(prompt);
    if (answer) await button(answer).click();
    await expect.poll(() => results().length).toBe(earlier + 1);
    await isDone();
    return results().at(-1)!;
  };
  const prompts = () => platform.requests('sorvik/ai-chat-stream');
  const log = () =>
    prompts()
      .map(({ body }) => (body as { context: { iot_serial_monitor?: object } }).context.iot_serial_monitor)
      .at(-1);

  // No answer is passed, so no button is pressed: had a question opened, the result would not
  // arrive and the poll would fail.
  expect(await ask('why does my sensor read -127?'), 'nobody was asked').toMatchObject({
    user_denied: false,
    error: expect.stringContaining('not connected'),
  });
  // Without a connection the prompt carries no log at all, not an empty one.
  expect(log()).toBeUndefined();

  await button('Toggle Terminal Panel').click();
  await page.getByRole('tab', { name: 'IoT Monitor' }).click();
  await button('Virtual device').click();
  await page.getByText(`iot ${VIRTUAL_DEVICE}`).waitFor();

  // The same words as before, now with a device. The query again goes through without a question.
  const answer = await ask('why does my sensor read -127?');
  expect(answer).toMatchObject({ ok: true, data_sent: 'SENSORS?', port: VIRTUAL_DEVICE, wait_ms: 1_000 });
  // The tail starts with the line that was sent, marked `[tx]`, and the device's reading follows
  // it.
  expect(answer.response_tail).toMatch(/^\n\[tx\] SENSORS\?\n[\s\S]*BME280: T=24/);
  await page.getByText('[tx] SENSORS?').first().waitFor();
  expect(log()).toMatchObject({ connected: true, port: VIRTUAL_DEVICE });

  // Refused outright: again nobody is asked, and the reason goes back to the agent as the error.
  expect(await ask('ask the device AT+RST')).toMatchObject({ ok: false, error: 'AT hard-reset (AT+RST).' });
  // While the agent waits, the platform gets what the device goes on saying.
  await send('ask the device set x 1');
  // Looked at while the question is still open, since the syncing belongs to the time of waiting.
  const synced = () => platform.requests('sorvik/iot-context');
  await expect.poll(() => synced().length).toBeGreaterThan(0);
  expect(synced()[0]!.body).toMatchObject({
    port: VIRTUAL_DEVICE,
    log_tail: expect.stringContaining('ESP32'),
  });
  await button('Cancel').click();
  // A refusal by the person is marked as such, unlike the reset command above, which is checked by
  // its error.
  await expect.poll(() => results().at(-1)).toMatchObject({ ok: false, user_denied: true });
  await isDone();
  expect((await ask('ask the device set x 1', 'OK')).response_tail).toContain('ECHO: set x 1');

  // A prompt typed by hand that names the virtual device's port is answered locally too, so the
  // number of prompts at the platform must stay the same.
  const asked = prompts().length;
  await send(`Debug this hardware, please. Serial port: ${VIRTUAL_DEVICE}`);
  await page.getByText('MQTT broker connected.').waitFor();
  await isDone();
  expect(prompts()).toHaveLength(asked);

  // Turns sharing off. The sensor query that needed no consent before now needs it, because the
  // device's answer would itself be sent.
  await page.getByLabel('Share with AI').click();
  await send('why does my sensor read -127?');
  await page.getByText('OK also sends what the device answers').waitFor();
  // The newest prompt has gone out without the log, although the device is still connected.
  expect(log()).toBeUndefined();
  await button('Cancel').click();
  await isDone();
  close();
  await platform.close();
});

// Runs the analysis three times against a log made up here: with sharing on, with sharing off and
// consent refused, and for the virtual device.
test('a real log goes to the agent with the firmware it names, without secrets, and only with consent', async () => {
  const platform = await startPlatform();
  const host = await openHost({
    files: { 'w/src/main.cpp': 'int main() {}', 'w/.env': 'A=1' },
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
  });
  const log = { connected: true, baudRate: 9600, lineCount: 1, updatedAt: 1, simulated: false };
  // The text holds one thing of each kind: a firmware file, a named file that is no firmware, and
  // a password behind its name.
  let answer = {
    ...log,
    path: '/dev/ttyUSB0',
    text: 'src/main.cpp:3: panic\n./.env: bad\nwifi password: hunter22\n',
  };
  // The handler reads the variable when it is called, so assigning a new answer further down
  // changes what the next analysis gets.
  host.bridge.handle(serialChannels.iotGetLogBuffer, () => answer);
  const confirm = vi.fn(async () => false);
  // Has to stand before the window's imports, as `doMock` touches only modules loaded after it.
  // The rest of the dialogs module stays real.
  vi.doMock('../dialogs/page/dialogs.tsx', async (original) => ({ ...(await original<object>()), confirm }));
  const page = await host.openWindow(async () => ({
    ...(await import('../workspace/page/folder.ts')),
    ...(await import('../account/page/install.ts')),
    ...(await import('../serial/page/state.ts')),
    ...(await import('../chat/page/chats.ts')),
    ...(await import('./page/analyze.ts')),
    ...(await import('../agent/page/run.ts')),
    ...(await import('../agent/page/install.tsx')),
  }));
  await page.installAccount();
  page.installAgent();
  const folder = join(host.home.folder, 'w');
  await page.desktopIDE.openWorkspace({ folderPath: folder });
  await page.adoptFolder(folder);

  await page.triggerAnalyzeWithQav();
  await expect.poll(() => platform.requests('sorvik/ai-chat-stream').length).toBe(1);
  const { message } = platform.requests('sorvik/ai-chat-stream')[0]!.body as { message: string };
  expect(message).toContain('Serial port: /dev/ttyUSB0');
  // The log names `src/main.cpp`, so its content comes along; `.env` is named as well but must
  // stay out, and so must the password.
  expect(message).toContain('int main() {}');
  expect(message).not.toContain('A=1');
  expect(message).not.toContain('hunter22');

  page.iotIncludeInAiContext.value = false;
  // While a run is current, the analysis returns with a status and asks nothing, so the second
  // call has to wait for the first run to end.
  await expect.poll(() => page.currentRun.value).toBeNull();
  await page.triggerAnalyzeWithQav();
  // Counts over the whole test, so it also shows that the first analysis, with sharing on, asked
  // nobody.
  expect(confirm).toHaveBeenCalledOnce();
  expect(platform.requests('sorvik/ai-chat-stream')).toHaveLength(1);

  // Sharing is still off and `confirm` would still refuse, yet this analysis goes through: the
  // chat gets the question and the answer, and the platform gets nothing.
  answer = { ...answer, path: VIRTUAL_DEVICE };
  await page.triggerAnalyzeWithQav();
  expect(page.activeChat.value.bubbles.value).toHaveLength(2);
  expect(platform.requests('sorvik/ai-chat-stream')).toHaveLength(1);
  host.kill();
  await platform.close();
});

// Windows are told apart by their names here: opening "first" again after `kill` plays a reload,
// and "second" is a stranger to the connection.
test('a window that is loaded again goes on with its line, which ends with the window', async () => {
  const host = await openHost();
  const load = async () => ({
    ...(await import('./page/install.tsx')),
    ...(await import('../serial/page/state.ts')),
  });
  const before = await host.openWindow(load, 'first');
  await before.desktopIDE.iotConnect({ path: VIRTUAL_DEVICE, baudRate: 9600 });
  before.kill();
  const other = await host.openWindow(load, 'second');
  const again = await host.openWindow(load, 'first');
  // Installing asks the host whether this window has a line to go on with. Both ask, and only the
  // one named like the earlier window may get it.
  for (const page of [other, again]) page.installSerialHelp();
  await expect.poll(() => again.connectionState.value).toBe(`iot ${VIRTUAL_DEVICE}`);
  expect(other.connectionState.value).toBe('');
  // Only the owner may write, so a write that succeeds shows that the reloaded page owns the line
  // again.
  expect(await again.desktopIDE.iotWrite({ text: 'AT\r\n' })).toMatchObject({ ok: true });
  expect((await again.desktopIDE.iotGetLogBuffer()).text).not.toContain('closed');

  // Faked before the window goes, so that a timer started by its end is already a fake one. Other
  // timers and promises stay real, since the host still needs them.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  again.kill();
  await vi.advanceTimersByTimeAsync(6_000);
  vi.useRealTimers();
  // Asked through the other window, because the owner is gone; the log of the last connection can
  // still be read.
  expect((await other.desktopIDE.iotGetLogBuffer()).text).toContain('[window_closed]');
});

test('what was cleared, and what was said in another project, is not for the agent', async () => {
  const platform = await startPlatform();
  const { page, desktopIDE, openProject, close } = await openWorkbench({ platform });
  await openProject('plant', { 'a.txt': '' });
  await button('Toggle AI panel').click();
  await button('Toggle Terminal Panel').click();
  await page.getByRole('tab', { name: 'IoT Monitor' }).click();
  await button('Virtual device').click();
  await page.getByText(`iot ${VIRTUAL_DEVICE}`).waitFor();
  await page
    .getByText(/MQTT|mqtt/)
    .first()
    .waitFor();
  // Sends a prompt and returns the log that went with it, or undefined if none did. `send` can be
  // replaced where a prompt needs more than typing, such as a click on a button or an answer to a
  // question.
  const logFor = async (prompt: string, send = () => ask(prompt)) => {
    const asked = () => platform.requests(TURN);
    const earlier = asked().length;
    const replies = await button('Copy').count();
    await send();
    // Another folder opens only after a question while the agent is at work.
    await expect.poll(() => button('Copy').count()).toBeGreaterThan(replies);
    // Exactly one turn per prompt; otherwise the last request might not be the one that is looked
    // at.
    expect(asked()).toHaveLength(earlier + 1);
    const { context } = asked().at(-1)!.body as { context: { iot_serial_monitor?: { log_tail: string } } };
    return context.iot_serial_monitor?.log_tail;
  };
  // The prompt says nothing of a device; the monitor being in view is enough for the log to go
  // along.
  expect(await logFor('Explain the project')).toContain('ESP32');
  const kept = 'Explain it\nDo not read what the serial device says.';
  expect(await logFor(kept)).toBeUndefined();
  // Regenerating sends the kept prompt without it being typed again, and the person's wish must
  // still hold.
  expect(await logFor(kept, () => button('Regenerate').click())).toBeUndefined();

  // What an answer speaks of shows in the log, to whoever has asked about the device.
  const shownTab = () => document.querySelector('.panel-tab[aria-selected="true"]')?.textContent;
  // The answer quotes words from the log, so the same answer can show both cases: leaving the tab
  // alone, and bringing it to the front.
  const speakOfLog = () => platform.script(TURN, stream(final('See "broker connected".')));
  await page.getByRole('tab', { name: 'Problems' }).click();
  speakOfLog();
  expect(await logFor('Explain the page'), 'the monitor is out of sight').toBeUndefined();
  await logFor('Explain its style');
  // To many a machine each letter is a command.
  const serial_id = 'serial_9';
  // The data looks like a mere query, with its question mark, but is put to the person all the
  // same.
  const asks = { type: 'serial_request', serial_id, data: 'STOP?', line_ending: 'lf', wait_ms: 100 };
  platform.script(TURN, stream(asks, { type: 'awaiting_serial', serial_id }));
  await logFor('Write a poem', async () => {
    await ask('Write a poem');
    await page.getByText('Agent serial query (read-only)').waitFor();
    await button('Cancel').click();
  });
  // What is written shows in the log as a `[tx]` line, so its absence shows that nothing went to
  // the device.
  expect((await desktopIDE.iotGetLogBuffer()).text).not.toContain('STOP');
  await page.getByRole('tab', { name: 'Problems' }).click();
  // Makes sure of the starting point: without it, the change of tab below would prove nothing.
  expect(shownTab()).toBe('Problems');
  speakOfLog();
  await logFor('What does the sensor say?');
  // Polled, as the listener acts only some time after the run has ended.
  await expect.poll(shownTab).toBe('IoT Monitor');

  await button('Clear').click();
  // The device is still connected, but its boot lines were cleared and must not come back with a
  // later prompt.
  expect(await logFor('Explain it again')).not.toContain('ESP32');

  await page.getByRole('tab', { name: 'Problems' }).click();
  await openProject('shop', { 'b.txt': '' });
  const shared = () => platform.requests('sorvik/iot-context').length;
  const before = shared();
  // The device goes on talking while the agent works here.
  platform.script(TURN, stream({ pause: 5_000 }, final('Done')));
  // The prompt does speak of a device, but the log was made in the other project, so neither the
  // prompt nor the syncing during the pause may carry it.
  expect(await logFor('Make it fit on each device')).toBeUndefined();
  expect(shared()).toBe(before);
  close();
  await platform.close();
});
