import { defineConfig } from 'vitest/config';

/** Unit tests stand beside what they test; whole-system tests, in `test/`, drive the built application. */
export default defineConfig({
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  test: {
    // a busy machine needs its time
    expect: { poll: { timeout: 30_000 } },
    hookTimeout: 180_000,
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'dev/**/*.test.ts'],
          testTimeout: 120_000,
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
          // A shared machine may stall for a second. The run names at its end what needed it.
          retry: 1,
          testTimeout: 60_000,
          maxWorkers: 4,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});
