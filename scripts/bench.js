/**
 * `npm run bench`: how fast the workbench is, as ratios measured in one run, so that the machine does not
 * matter. Each file of `bench/` measures one thing; `npm run bench -- NAME` runs those whose name holds it.
 */
import { build } from './build.js';
import { installBrowser, installPackages, run } from './setup.js';

installPackages();
installBrowser({ display: true });
build();
run('vitest', ['run', '--config', 'bench/vitest.config.ts', ...process.argv.slice(2)]);
