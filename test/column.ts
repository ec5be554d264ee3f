/** Opens the AI column by itself in a browser, straight from its source and without a host. */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { createServer, type Plugin } from 'vite';
import { BROWSER } from './app.ts';

const here = dirname(fileURLToPath(import.meta.url));

const html = (theme: string, width: number) => `<!doctype html>
<html lang="en" data-theme="${theme}">
<style>.assistant { --assistant-panel-width: ${width}px; height: 100vh; margin-left: auto }</style>
<script type="module" src="/@fs/${join(here, 'column-page.ts')}"></script>`;

/** Bundled beforehand: as single modules they take the browser long to load. */
const PACKAGES = ['preact', 'preact/hooks', 'preact/jsx-runtime', '@preact/signals', 'lucide-preact'];

export interface Column {
  readonly page: Page;
  close(): Promise<void>;
}

/** `width` is that of the column, in px. */
export async function openColumn({ theme = 'dark', width = 360 } = {}): Promise<Column> {
  const page: Plugin = {
    name: 'column',
    configureServer: ({ middlewares }) =>
      void middlewares.use('/column', (_request, response) => {
        response.setHeader('content-type', 'text/html');
        response.end(html(theme, width));
      }),
  };
  const server = await createServer({
    configFile: join(here, '..', 'vite.config.ts'),
    root: join(here, '..', 'src'),
    cacheDir: join(here, '..', 'dist', '.vite-column'),
    logLevel: 'error',
    oxc: { jsx: { runtime: 'automatic', importSource: 'preact', development: false } },
    plugins: [page],
    optimizeDeps: { noDiscovery: true, include: PACKAGES },
    server: { host: '127.0.0.1', port: 0, hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  const browser = await chromium.launch({
    executablePath: BROWSER,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const close = async () => {
    await browser.close();
    await server.close();
  };
  try {
    const opened = await browser.newPage({ viewport: { width: Math.max(width, 360), height: 900 } });
    // The first page waits for all to be bundled.
    await opened.goto(`${server.resolvedUrls!.local[0]}column`, { timeout: 120_000 });
    await opened.waitForFunction(() => 'column' in globalThis);
    return { page: opened, close };
  } catch (error) {
    await close();
    throw error;
  }
}
