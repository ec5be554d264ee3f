/** Ruby's own `debug`: its prompt takes Ruby, and a script of ours answers there. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Debugger } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

/** Of JSON only this means something else there. */
const ask = (what: string, given: unknown) =>
  `eval DEBUGGER__::KuvIde.${what}${JSON.stringify(given).replaceAll('#', '\\u0023')})`;

export const rubyDebug: Debugger = {
  launch(target, args) {
    const own = mkdtempSync(join(tmpdir(), 'kuv-ide-debug-'));
    const script = join(own, 'commands.rb');
    writeFileSync(script, scriptNamed('ruby.rb'));
    return {
      command: ['ruby', '-r', 'debug/start', '-r', script, target, ...args],
      clean: () => rmSync(own, { recursive: true, force: true }),
    };
  },
  prompt: '(rdbg) ',
  // It speaks only while the program stands, and ends with it.
  isStop: () => true,
  isAtReturn: (output) => /^=>#0\t.* #=> /m.test(output),
  findEnd: () => undefined,
  env: {
    RUBY_DEBUG_NO_COLOR: 'true',
    RUBY_DEBUG_NO_RC: 'true',
    RUBY_DEBUG_LOG_LEVEL: 'ERROR',
    // The editor shows them; here they would push away what was said before, as why the program has failed.
    RUBY_DEBUG_SHOW_SRC_LINES: '0',
  },
  setBreakpoints: (breakpoints) =>
    ask(
      'breakpoints(',
      breakpoints.map(({ filePath, line }) => [filePath, line]),
    ),
  look: (watches) => ask('look(binding, ', watches),
  actions: { cont: 'c', over: 'n', into: 's', out: 'finish' },
  quit: 'q!',
};
