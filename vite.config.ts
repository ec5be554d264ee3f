import { defineConfig } from 'vite';

export default defineConfig(({ mode }) => ({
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
    sourcemap: mode === 'development',
  },
  worker: { format: 'es' },
}));
