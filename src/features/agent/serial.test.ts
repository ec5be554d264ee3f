/** The agent asks a serial device, as a person goes through it. */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { openWorkbench } from '../../../test/workbench.ts';
import { VIRTUAL_DEVICE } from '../serial/channels.ts';
import type { SerialResult } from './protocol.ts';

test('the agent asks the device only what it may, with consent, and hears what it says', async () => {
  const platform = await startPlatform();
  const { home, page, desktopIDE, close } = await openWorkbench({
    files: { 'w/a.txt': '' },
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
  });
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'w') });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Toggle AI panel').click();
  const results = () =>
    platform
      .requests('sorvik/ai-chat-serial-resume')
      .map(({ body }) => (body as { result: SerialResult }).result);
  // The label reads "Send" again once a run is over; waiting for it keeps one prompt from running
  // into the next.
  const isDone = () =>
    expect.poll(() => document.querySelector('#aiSendBtn')?.getAttribute('aria-label')).toBe('Send');
  /** Sends the prompt, gives the answer to the question, if there is to be one, and what the platform hears then. */
  const ask = async (prompt: string, answer?: 'OK' | 'Cancel') => {
    // Taken before the prompt is sent, as the platform's requests add up over the whole test.
    // Exactly one more result must arrive, so a second one for the same prompt can fail the poll.
    const earlier = results().length;
    await page.getByLabel('Prompt').fill(prompt);
    await page.getByLabel('Prompt').press('Enter');
    // Without an answer nothing is clicked, so the result must arrive although nobody was asked.
    if (answer) await button(answer).click();
    await expect.poll(() => results().length, { timeout: 5_000 }).toBe(earlier + 1);
    await isDone();
    return results().at(-1)!;
  };
  const log = () =>
    platform
      .requests('sorvik/ai-chat-stream')
      .map(({ body }) => (body as { context: { iot_serial_monitor?: object } }).context.iot_serial_monitor)
      .at(-1);

  // No device is open yet: the refusal comes back without a click, and the chat request carries no
  // monitor log.
  expect(await ask('why does my sensor read -127?')).toMatchObject({ ok: false, user_denied: true });
  expect(log()).toBeUndefined();

  await button('Toggle Terminal Panel').click();
  await page.getByRole('tab', { name: 'IoT Monitor' }).click();
  await button('Virtual device').click();
  await page.getByText(`iot ${VIRTUAL_DEVICE}`).waitFor();

  // "SENSORS?" fits the trusted pattern for short queries in capitals, so this call passes no
  // answer.
  const answer = await ask('why does my sensor read -127?');
  expect(answer).toMatchObject({ ok: true, data_sent: 'SENSORS?', port: VIRTUAL_DEVICE, wait_ms: 1_000 });
  // The tail begins with the echo of what was sent. [\s\S]* is needed to reach the sensor line,
  // since a dot would stop at a line break.
  expect(answer.response_tail).toMatch(/^\n\[tx\] SENSORS\?\n[\s\S]*BME280: T=24/);
  await page.getByText('[tx] SENSORS?').first().waitFor();
  expect(log()).toMatchObject({ connected: true, port: VIRTUAL_DEVICE });

  // "set x 1" fits no trusted pattern, so it is custom and both calls must answer the question.
  expect(await ask('ask the device set x 1', 'Cancel')).toMatchObject({ ok: false, user_denied: true });
  expect((await ask('ask the device set x 1', 'OK')).response_tail).toContain('ECHO: set x 1');
  // Blocked before any question. The text is the classifier's reason; the validator would have
  // said "AT+RST blocked."
  expect(await ask('ask the device AT+RST')).toMatchObject({ ok: false, error: 'AT hard-reset (AT+RST).' });

  const synced = () => platform.requests('sorvik/iot-context');
  await expect.poll(() => synced().length, { timeout: 5_000 }).toBeGreaterThan(0);
  expect(synced()[0]!.body).toMatchObject({
    port: VIRTUAL_DEVICE,
    log_tail: expect.stringContaining('ESP32'),
  });

  // After this click the query that went through unasked above needs consent, and the chat request
  // no longer carries the log.
  await page.getByLabel('Share with AI').click();
  // The steps of ask are written out here because the wording of the question has to be seen
  // before it is answered.
  await page.getByLabel('Prompt').fill('why does my sensor read -127?');
  await page.getByLabel('Prompt').press('Enter');
  await page.getByText('OK also sends what the device answers').waitFor();
  expect(log()).toBeUndefined();
  // The answer lets the run end, so that nothing is still waiting when the workbench and then the
  // platform close.
  await button('Cancel').click();
  await isDone();
  close();
  await platform.close();
}, 60_000);
