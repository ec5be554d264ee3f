/** Ruby's own `debug`: its prompt takes Ruby, and a script of ours answers there. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openOwnFolder } from '../../processes/host/own-folder.ts';
import type { Debugger } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

const folder = openOwnFolder('rdbg');

/** Of JSON only this means something else there. */
const ask = (what: string, given: unknown) =>
  `eval DEBUGGER__::KuvIde.${what}${JSON.stringify(given).replaceAll('#', '\\u0023')})`;

export const rubyDebug: Debugger = {
  launch(target, args) {
    const script = join(folder(), 'commands.rb');
    writeFileSync(script, scriptNamed('ruby.rb'));
    return { command: ['ruby', '-r', 'debug/start', '-r', script, target, ...args] };
  },
  prompt: '(rdbg) ',
  isAtReturn: (output) => /^=>#0\t.* #=> /m.test(output),
  // It ends with the program.
  findEnd: () => undefined,
  env: {
    RUBY_DEBUG_NO_COLOR: 'true',
    RUBY_DEBUG_NO_RC: 'true',
    RUBY_DEBUG_LOG_LEVEL: 'ERROR',
    // The editor shows them; here they would push away what was said before, as why the program has failed.
    RUBY_DEBUG_SHOW_SRC_LINES: '0',
  },
  setBreakpoints: (breakpoints) => ask('breakpoints(', breakpoints),
  look: (watches) => ask('look(binding, ', watches),
  actions: { cont: 'c', over: 'n', into: 's', out: 'finish' },
  quit: 'q!',
};
