/** `npm test`: types, lint, unit tests, then the whole system in a real browser. */
import { installBrowser, installPackages, run, say } from './setup.js';

installPackages();
installBrowser({ display: true });

say('checking types and style …');
for (const project of ['shared', 'host', 'page', 'test']) {
  run('tsc', ['-p', `tsconfig.${project}.json`, '--noEmit', '--incremental', 'false']);
}
run('biome', ['ci', '--diagnostic-level=error']);
say('building and testing …');
run('vitest', [
  'run',
  '--reporter=default',
  '--reporter=./scripts/closing-line.js',
  ...process.argv.slice(2),
]);
