/** `node inspect`: its prompt takes JavaScript, in which the debugger's own protocol is at hand. */
import { pathToFileURL } from 'node:url';
import type { Stop, Value } from '../channels.ts';
import { type Debugger, MARKER } from './debugger.ts';
import { declaredAhead } from './declared-ahead.ts';

/**
 * What nobody catches stops the program where it is thrown: it would end without a word. From the first line of an ES module
 * a step into leads into the loader, which comes back much later.
 */
const BREAKPOINTS = `async (places) => {
  if (!globalThis.ownBreakpoints) {
    const { step, next } = Object.getOwnPropertyDescriptors(globalThis);
    Object.defineProperty(globalThis, 'step', {
      configurable: true, get: () => (globalThis.isAtModule ? next : step).get.call(globalThis),
    });
    Debugger.on('paused', ({ reason, data }) => {
      globalThis.isAtModule = false;
      globalThis.hasFailed = reason === 'exception' || reason === 'promiseRejection';
      if (hasFailed) {
        console.log('Uncaught ' + (data?.description ?? data?.value));
      }
    });
    await Debugger.setPauseOnExceptions({ state: 'uncaught' });
  }
  for (const breakpointId of globalThis.ownBreakpoints ?? []) await Debugger.removeBreakpoint({ breakpointId });
  globalThis.ownBreakpoints = [];
  for (const place of places) {
    const set = await Debugger.setBreakpointByUrl(place).catch(() => undefined);
    if (set) globalThis.ownBreakpoints.push(set.breakpointId);
  }
  console.log('${MARKER}null');
}`;

/** Asks side by side what it can: each round takes 40 ms. */
const LOOK = `async (watches) => {
  const paths = Object.fromEntries(
    util.inspect(scripts).split('\\n').map((line) => (/^. (\\d+): (.*)$/.exec(line) ?? []).slice(1))
  );
  const isOwn = ({ location }) => !(paths[location.scriptId] ?? 'node:').startsWith('node:');
  const stack = Array.from(backtrace ?? []);
  const own = stack.slice(globalThis.hasFailed ? Math.max(0, stack.findIndex(isOwn)) : 0);
  const [top] = own;
  if (!top) return console.log('${MARKER}null');
  const { callFrameId, scopeChain, location: { scriptId, lineNumber: here, columnNumber: column = 0 } } = top;
  globalThis.isAtModule ??= scopeChain.some(({ type }) => type === 'module');
  const outside = scopeChain.findIndex(({ type }) => ['global', 'closure', 'script'].includes(type));
  const local = scopeChain.findIndex(({ type }) => type === 'local' || type === 'module');
  const scopes = scopeChain.slice(0, local < 0 ? outside : local + 1);
  const [{ result: inspect }, { scriptSource }, properties, evaluated] = await Promise.all([
    Runtime.evaluate({
      expression: "require('util').inspect", includeCommandLineAPI: true, objectGroup: 'look',
    }),
    Debugger.getScriptSource({ scriptId }),
    Promise.all(scopes.map(({ object: { objectId } }) => Runtime.getProperties({ objectId, ownProperties: true }))),
    Promise.all(watches.map((expression) => Debugger.evaluateOnCallFrame({
      callFrameId, expression, objectGroup: 'look', silent: true,
    }))),
  ]);

  const lines = scriptSource.split('\\n');
  const ahead = scopes.map(({ endLocation: end }) => [
    lines[here].slice(0, column),
    lines.slice(here, end ? end.lineNumber + 1 : undefined).join('\\n').slice(column, column + 50000),
  ]);
  const found = new Map();
  properties.forEach(({ result }, scope) => {
    const given = result.some(({ name }) => name === '__dirname')
      ? ['exports', 'require', 'module', '__filename', '__dirname'] : [];
    for (const { name, value } of result) {
      if (name !== 'this' && !given.includes(name) && !found.has(name)) found.set(name, { scope, value });
    }
  });

  const show = async (name, { objectId, unserializableValue, value }) => {
    const shown = await Runtime.callFunctionOn({
      objectId: inspect.objectId,
      functionDeclaration: 'function (value) { return this(value, { breakLength: Infinity, customInspect: false }); }',
      arguments: [objectId ? { objectId } : unserializableValue ? { unserializableValue } : { value }],
      returnByValue: true,
      silent: true,
    });
    return { name, value: String(shown.result.value).slice(0, 2000) };
  };
  const [variables, watched] = await Promise.all([
    Promise.all([...found].filter(([, { value }]) => value).slice(0, 200).map(
      async ([name, { scope, value }]) => ({ scope, ...await show(name, value) })
    )),
    Promise.all(evaluated.map(({ result, exceptionDetails }, at) => exceptionDetails
      ? { name: watches[at], isError: true, value: String(result.description ?? result.value).split('\\n')[0] }
      : show(watches[at], result))),
  ]);
  Runtime.releaseObjectGroup({ objectGroup: 'look' });
  const frames = own.map(({ functionName, location }) => ({
    name: functionName || '(anonymous)', path: paths[location.scriptId] ?? '', line: location.lineNumber + 1,
  }));
  console.log('${MARKER}' + JSON.stringify({ frames, variables, watches: watched, ahead }));
}`;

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
const call = (source: string, value: unknown) =>
  `(${source.replace(/\n\s*/g, ' ')})(${JSON.stringify(value)}).then(() => {})`;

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
  findInner: (output) => output.search(/(?<=^|[\n\b])(?!< )break in node:/),
  findEnd(output) {
    const index = output.search(/^(?:[\b]|debug> )*< Waiting for the debugger to disconnect\.\.\./m);
    return index < 0 ? undefined : { index, code: null };
  },
  commandFor: (line) => (COMMAND.test(line.trim()) ? line : `exec ${line}`),
  setBreakpoints: (breakpoints) =>
    call(
      BREAKPOINTS,
      breakpoints.map(({ filePath, line }) => ({ url: pathToFileURL(filePath).href, lineNumber: line - 1 })),
    ),
  look: (watches) => call(LOOK, watches),
  readStop: (answer) => readStop(answer as Look),
  actions: { cont: 'cont', over: 'next', into: 'step', out: 'out', pause: 'pause' },
  quit: '.exit',
};
