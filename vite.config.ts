import { defineConfig } from 'vite';

export default defineConfig({
  root: 'src',
  base: '/',
  cacheDir: '../dist/.vite',
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'es2023',
    chunkSizeWarningLimit: 8000,
    reportCompressedSize: false,
    sourcemap: process.env.QUORVIA_DEV === '1',
  },
  worker: { format: 'es' },
});
