/**
 * What Node.js runs, each program in few files: it starts in half the time that hundreds of them take. Packages stay
 * where npm has put them.
 */
const program = (input, dir, codeSplitting = false) => ({
  input,
  platform: 'node',
  external: (id) => !/^(\.|\/|[a-z]:)/i.test(id),
  output: { dir, chunkFileNames: '[name].js', sourcemap: true, codeSplitting },
});

/**
 * The window waits for the first; the second loads while the browser engine starts. `host.ts` itself waits for that, so
 * it stays apart from what both need.
 */
const halves = [
  { name: 'start', tags: ['$initial'], test: /(?<!src.host)\.ts$/, priority: 1 },
  { name: 'features', test: /host-features\.ts$/ },
];
const thread = (feature) => program(`src/features/${feature}/host/${feature}-thread.ts`, 'dist/src');

export default [
  program('src/host.ts', 'dist/src', { groups: halves }),
  ...['datasets', 'retrieval', 'search'].map(thread),
  // For `scripts/app.js`.
  program('src/features/processes/host/environment.ts', 'dist/src'),
  program('dev/platform/main.ts', 'dist/dev/platform'),
  program('dev/platform/platform.ts', 'dist/dev/platform'),
];
