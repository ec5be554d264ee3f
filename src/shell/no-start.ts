/** A window that says why there is no other, for whoever has started the application with a click. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findBrowser, startBrowser } from './browser.ts';
import { hasDisplay } from './launch.ts';

/** Resolves once the person has closed it, or where there is nothing to show it. */
export async function showWhyNot(reason: string, pages: string): Promise<void> {
  const { KUV_IDE_BROWSER, KUV_IDE_BROWSER_ARGS = '' } = process.env;
  const program = KUV_IDE_BROWSER || findBrowser();
  if (!program || program === 'none' || !hasDisplay()) return;
  const profile = mkdtempSync(join(tmpdir(), 'quorvia-'));
  const address = `${pathToFileURL(join(pages, 'no-start.html'))}#${encodeURIComponent(reason)}`;
  const { ended } = await startBrowser({
    program,
    profile,
    size: { width: 560, height: 280 },
    arguments: [...KUV_IDE_BROWSER_ARGS.split(/\s+/).filter(Boolean), `--app=${address}`],
  });
  await ended;
  rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
}
