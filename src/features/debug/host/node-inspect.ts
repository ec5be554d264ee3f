/** `node inspect`: its prompt takes JavaScript, in which the debugger's own protocol is at hand. */
import { pathToFileURL } from 'node:url';
import type { Debugger } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

/** In one line, whatever the values hold. */
function call(script: string, value: unknown): string {
  const source = scriptNamed(script).trim().replace(/;$/, '').replace(/\n\s*/g, ' ');
  return `(${source})(${JSON.stringify(value)}).then(() => {})`;
}

/** Its commands: by themselves, with something in brackets, and the two that take a text. */
const COMMAND =
  /^(?:\..*|(?:exec|p) .*|(?:bt|backtrace|breakpoints|c|cont|cb|clearBreakpoint|help|kill|list|n|next|o|out|profiles?|profileEnd|r|repl|restart|run|s|sb|scripts|setBreakpoint|step|takeHeapSnapshot|unwatch|version|watch|watchers)?(?:\(.*)?)$/;

export const nodeInspect: Debugger = {
  launch: (target, args) => ({
    command: ['node', 'inspect', '--port=0', target, ...args],
    // Its prompt runs in the process that has started the program, and holds the other end of the program's input.
    handOn: (line) =>
      `void process._getActiveHandles().find(({ spawnfile }) => spawnfile).stdin.write(${JSON.stringify(`${line}\n`)})`,
  }),
  prompt: 'debug> ',
  // It marks each line of the program, and one more that is not there.
  filler: /(?<=^|[\n\b])< \n(?!< )/g,
  // What the program itself says stands behind "< ".
  isStop: (output) => /(?:^|[\n\b])(?!< )[\w ]+ in .+:\d+\n/.test(output),
  // Node.js 24 names what led there.
  findInner: (output) => output.search(/(?<=^|[\n\b])(?!< )(?:break|step) in node:/),
  findEnd(output) {
    const index = output.search(/^(?:[\b]|debug> )*< Waiting for the debugger to disconnect\.\.\./m);
    return index < 0 ? undefined : { index, code: null };
  },
  commandFor: (line) => (COMMAND.test(line.trim()) ? line : `exec ${line}`),
  setBreakpoints: (breakpoints) =>
    call(
      'node-breakpoints.js',
      breakpoints.map(({ filePath, line }) => ({ url: pathToFileURL(filePath).href, lineNumber: line - 1 })),
    ),
  look: (watches) => call('node-look.js', watches),
  actions: { cont: 'cont', over: 'next', into: 'step', out: 'out', pause: 'pause' },
  quit: '.exit',
};
