/** `node inspect`: its prompt takes JavaScript, in which the debugger's own protocol is at hand. */
import { pathToFileURL } from 'node:url';
import type { Stop, Value } from '../channels.ts';
import type { Debugger } from './debugger.ts';
import { declaredAhead } from './declared-ahead.ts';
import { scriptNamed } from './scripts.ts';

interface Look extends Stop {
  readonly variables: readonly (Value & { readonly scope: number })[];
  /** Of each scope, the line up to where the program stands and what follows. */
  readonly ahead: readonly (readonly [line: string, rest: string])[];
}

function readStop({ frames, variables, watches, ahead }: Look): Stop {
  const unborn = ahead.map(([line, rest]) => declaredAhead(line, rest));
  const known = variables.filter(({ name, scope }) => !unborn[scope]!.has(name));
  const isUnborn = (name: string) =>
    unborn.some((names) => names.has(name)) && !known.some((one) => one.name === name);
  /** Not what follows a dot. */
  const namesIn = (expression: string) => expression.match(/(?<![\w$.])[\w$]+/g) ?? [];
  return {
    frames,
    variables: known.map(({ name, value }) => ({ name, value })),
    watches: watches.map((watch) =>
      namesIn(watch.name).some(isUnborn)
        ? { name: watch.name, isError: true, value: 'not declared yet' }
        : watch,
    ),
  };
}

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
  readStop: (answer) => readStop(answer as Look),
  actions: { cont: 'cont', over: 'next', into: 'step', out: 'out', pause: 'pause' },
  quit: '.exit',
};
