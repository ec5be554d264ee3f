import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import { packDemos } from './scripts/pack-demos.js';

const reloadWhenRebuilt: Plugin = {
  name: 'reload-when-rebuilt',
  transformIndexHtml: () => [{ tag: 'script', attrs: { type: 'module', src: '/dev-reload.js' } }],
};

const packProjects: Plugin = {
  name: 'pack-demos',
  buildStart() {
    for (const file of packDemos()) this.addWatchFile(file);
  },
};

const MARK = join(import.meta.dirname, 'dist', 'page', '.whole');

/** Stands beside a page once all of it is there, but for those of `npm run dev`: `npm start` builds where it is missing. */
const markWhole = (isForDevelopment: boolean): Plugin => ({
  name: 'mark-whole',
  buildStart: () => rmSync(MARK, { force: true }),
  writeBundle() {
    if (!isForDevelopment) writeFileSync(MARK, '');
  },
});

/** The same page for the platform's web server, where no host runs. */
const pageForTheWeb: Plugin = {
  name: 'page-for-the-web',
  enforce: 'post',
  generateBundle(_, bundle) {
    const page = bundle['index.html'];
    if (page?.type !== 'asset') return;
    const source = String(page.source).replace('<html', '<html data-host="none"');
    this.emitFile({ type: 'asset', fileName: 'web.html', source });
  },
};

/** What the first paint needs is one file, and what `rest-of-page.tsx` imports another, whoever else shares parts of them. */
const halves = [
  { name: 'first', tags: ['$initial' as const], priority: 1 },
  { name: 'rest', test: /rest-of-page\.tsx$/ },
];

/** The editor component brings workers of its own, which never start: `getWorker` gives it those of `component.ts`. */
const oneWorkerEach: Plugin = {
  name: 'one-worker-each',
  enforce: 'pre',
  transform: {
    filter: { id: /monaco-editor.*workerManager\.js$/ },
    handler: (code) => code.replace(/new Worker\(new URL\(.*?\), \{.*?\}\)/, 'undefined'),
  },
};

/** A found word that is drawn apart from its sentence changes places with its neighbours where one reads from right to left. */
const keepWordsInPlace: Plugin = {
  name: 'keep-words-in-place',
  enforce: 'pre',
  transform: {
    filter: { id: /monaco-editor.*findDecorations\.js$/ },
    handler: (code) => code.replace(/inlineClassName: '\w*indMatchInline',/g, ''),
  },
};

export default defineConfig(({ mode }) => ({
  root: 'src',
  base: '/',
  cacheDir: '../dist/.vite',
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  plugins: [
    packProjects,
    oneWorkerEach,
    keepWordsInPlace,
    pageForTheWeb,
    markWhole(mode === 'development'),
    mode === 'development' && reloadWhenRebuilt,
  ],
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
    rolldownOptions: { output: { codeSplitting: { groups: halves } } },
  },
  worker: { format: 'es' },
}));
