import { defineConfig, type Plugin } from 'vite';

const reloadWhenRebuilt: Plugin = {
  name: 'reload-when-rebuilt',
  transformIndexHtml: () => [{ tag: 'script', attrs: { type: 'module', src: '/dev-reload.js' } }],
};

export default defineConfig(({ mode }) => ({
  root: 'src',
  base: '/',
  cacheDir: '../dist/.vite',
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  plugins: mode === 'development' ? [reloadWhenRebuilt] : [],
  resolve: {
    // the editor component's own command palette stays out: the workbench has one
    alias: [{ find: /^.*\/standaloneCommandsQuickAccess\.js$/, replacement: 'data:text/javascript,' }],
  },
  build: {
    outDir: '../dist/page',
    // While one works the last page stays until the next is there.
    emptyOutDir: mode !== 'development',
    target: 'es2023',
    chunkSizeWarningLimit: 8000,
    reportCompressedSize: false,
    sourcemap: mode === 'development',
  },
  worker: { format: 'es' },
}));
