/** Documents and pictures, drawn in an engine of its own that nobody sees: it shares nothing with the workbench's windows. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type BrowserOptions, startBrowser } from './browser.ts';

/**
 * In inches, as `Page.printToPDF` takes them: 210 by 297 mm.
 */
const A4 = { paperWidth: 8.27, paperHeight: 11.69 };
const NO_MARGINS = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 };
/** Pictures and fonts come after the text. */
const SETTLED = `Promise.all([document.fonts.ready, ...Array.from(document.images, (i) => i.decode().catch(() => {}))])`;

export type Engine = Pick<BrowserOptions, 'program' | 'arguments'>;

export const printToPdf = (html: string, engine: Engine): Promise<Buffer> =>
  draw(html, engine, async (pipe, session) => {
    const paper = { ...A4, ...NO_MARGINS, printBackground: true };
    return (await pipe.send('Page.printToPDF', paper, session)).data;
  });

/** A PNG of the whole page, however tall; as sharp as a good screen shows it. */
export const printToPng = (html: string, width: number, engine: Engine): Promise<Buffer> =>
  draw(html, engine, async (pipe, session) => {
    // The content's height is never reported as less than the viewport's, so one pixel keeps a
    // short page from getting empty space below it.
    const screen = { width, height: 1, deviceScaleFactor: 2, mobile: false };
    await pipe.send('Emulation.setDeviceMetricsOverride', screen, session);
    const { cssContentSize } = await pipe.send('Page.getLayoutMetrics', undefined, session);
    // At a width of 800 and a content height of 1234.5 the clip is 800 by 1235, and the factor of
    // 2 makes that a PNG of 1600 by 2470 pixels.
    const clip = { x: 0, y: 0, width, height: Math.ceil(cssContentSize.height), scale: 1 };
    const picture = { format: 'png' as const, clip, captureBeyondViewport: true };
    return (await pipe.send('Page.captureScreenshot', picture, session)).data;
  });

export const NO_ENGINE = 'This needs Chromium, Chrome or Edge on this machine.';

async function draw(
  html: string,
  engine: Engine,
  take: (pipe: Browser['pipe'], session: string) => Promise<string>,
): Promise<Buffer> {
  // Checked before the profile folder is made, so that this refusal leaves nothing to remove.
  if (!engine.program) throw new Error(NO_ENGINE);
  const profile = mkdtempSync(join(tmpdir(), 'quorvia-print-'));
  const browser = await startBrowser({
    program: engine.program,
    profile,
    arguments: ['--headless', ...engine.arguments],
  });
  try {
    const { pipe } = browser;
    const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank' });
    // Flattened, the session shares the one pipe, and its id with each request says which page is
    // meant.
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true });
    await pipe.send('Page.enable', undefined, sessionId);
    // A page's main frame has the same id as its target, so the frame tree need not be asked for.
    await pipe.send('Page.setDocumentContent', { frameId: targetId, html }, sessionId);
    await pipe.send('Runtime.evaluate', { expression: SETTLED, awaitPromise: true }, sessionId);
    // The `await` matters: without it `finally` would end the engine while `take` is still
    // drawing.
    return Buffer.from(await take(pipe, sessionId), 'base64');
  } finally {
    // The engine has to end first, as it still uses files in its profile; the retries below cover
    // those it lets go of late.
    await browser.end();
    rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  }
}
