import { createRequire } from 'node:module';
import { defineConfig } from 'vitest/config';

// Where git runs them, as `rebase --exec` and hooks do, it names its repository for all others: they would write into that.
for (const name of Object.keys(process.env)) if (name.startsWith('GIT_')) delete process.env[name];

/** Unit tests stand beside what they test; whole-system tests, in `test/`, drive the built application. */
export default defineConfig({
  // The icons in one file: the package's other form is two thousand, read anew for each test that opens a page.
  resolve: { alias: { 'lucide-preact': createRequire(import.meta.url).resolve('lucide-preact') } },
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  test: {
    // Limits for what never comes: a busy machine takes many times as long as an idle one. No test sets its own.
    expect: { poll: { timeout: 60_000 } },
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // A shared machine may stall for a second. The run names at its end what needed it.
    retry: 2,
    // A try that has failed may have asked its page something before that was closed: the next try counts. And the browser's
    // client may stumble over frames that come and go in one moment.
    onUnhandledError: ({ message, stack = '' }) =>
      !message.includes('Target page, context or browser has been closed') &&
      !/frameAttached[^\n]*playwright-core/.test(stack),
    // A test that opens the workbench loads 500 modules: what has not changed is not translated again.
    experimental: { fsModuleCache: true },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'dev/**/*.test.ts'],
          execArgv: ['--import', new URL('test/typescript-workers.js', import.meta.url).href],
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: {
          name: 'system',
          include: ['test/**/*.test.ts'],
          globalSetup: 'test/build.ts',
          maxWorkers: 4,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});
