/** Printing to PDF, in an engine of its own that nobody sees: it shares nothing with the workbench's windows. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser, startBrowser } from './browser.ts';

const A4 = { paperWidth: 8.27, paperHeight: 11.69 };
const NO_MARGINS = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 };
/** Pictures and fonts come after the text. */
const SETTLED = `Promise.all([document.fonts.ready, ...Array.from(document.images, (i) => i.decode().catch(() => {}))])`;

export async function printToPdf(html: string, program = findBrowser()): Promise<Buffer> {
  if (!program) throw new Error('A PDF needs Chromium, Chrome or Edge on this machine.');
  const profile = mkdtempSync(join(tmpdir(), 'quorvia-print-'));
  const browser = await startBrowser({ program, profile, arguments: ['--headless'] });
  try {
    const { pipe } = browser;
    const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true });
    await pipe.send('Page.enable', undefined, sessionId);
    await pipe.send('Page.setDocumentContent', { frameId: targetId, html }, sessionId);
    await pipe.send('Runtime.evaluate', { expression: SETTLED, awaitPromise: true }, sessionId);
    const paper = { ...A4, ...NO_MARGINS, printBackground: true };
    return Buffer.from((await pipe.send('Page.printToPDF', paper, sessionId)).data, 'base64');
  } finally {
    await browser.end();
    rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  }
}
