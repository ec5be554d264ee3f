import { defineConfig } from 'vitest/config';

/** One bench at a time: they measure. */
export default defineConfig({
  test: {
    root: import.meta.dirname,
    include: ['*.bench.ts'],
    fileParallelism: false,
    testTimeout: 300_000,
    hookTimeout: 120_000,
    reporters: ['dot'],
  },
});
