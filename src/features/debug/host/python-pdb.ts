/** `pdb`: its prompt takes Python, which can ask the debugger itself. */
import { type Debugger, MARKER } from './debugger.ts';

/** `debug` is the debugger, `given` what the question brings along. */
const ask = (source: string, given: unknown = null): string => {
  const program = `import json, sys
debug = frame.f_back
while not hasattr(debug.f_locals.get('self'), 'curframe'): debug = debug.f_back
debug = debug.f_locals['self']
given = json.loads(${JSON.stringify(JSON.stringify(given))})
answer = None
${source}
print('\\n${MARKER}' + json.dumps(answer))`;
  // The prompt gives some signs a meaning of their own, even within texts.
  const text = JSON.stringify(program).replace(/[;$%]/g, (sign) => `\\x${sign.charCodeAt(0).toString(16)}`);
  return `!exec(${text}, {'frame': __import__('sys')._getframe()})`;
};

/**
 * A line without code hands its breakpoint to the next one that has some. Stepping stays out of what Python itself does
 * to load a module and to end.
 */
const BREAKPOINTS = `import contextlib, io, linecache
debug.skip = {'importlib*', '_frozen_importlib*', 'zipimport', 'bdb', 'codecs', 'encodings*'}
with contextlib.redirect_stdout(io.StringIO()):
    shown, debug.stdout = debug.stdout, io.StringIO()
    try:
        debug.clear_all_breaks()
        for place in given:
            for line in range(place['line'], len(linecache.getlines(place['filePath'])) + 1):
                if debug.checkline(place['filePath'], line):
                    debug.set_break(place['filePath'], line)
                    break
    finally: debug.stdout = shown`;

const LOOK = `at = debug.curframe
known = getattr(debug, 'curframe_locals', None)
if known is None: known = at.f_locals
def show(name, read):
    try: return {'name': name, 'value': repr(read())[:2000]}
    except BaseException as error: return {'name': name, 'isError': True, 'value': type(error).__name__ + ': ' + str(error)}
frames = [{'name': frame.f_code.co_name, 'path': frame.f_code.co_filename, 'line': line}
    for frame, line in reversed(debug.stack[:debug.curindex + 1])
    if frame.f_globals.get('__name__') not in ('bdb', 'pdb', 'runpy')]
variables = [show(name, lambda: value) for name, value in list(known.items())[:200] if name[:2] != '__' and name[:1] != '.']
watches = [show(name, lambda: eval(name, at.f_globals, known)) for name in given]
answer = {'frames': frames, 'variables': variables, 'watches': watches}`;

const END =
  /^(?:The program finished and will be restarted|The program exited via sys\.exit\(\)\. Exit status: *(.*)|(Post mortem debugger finished)\.)/m;

export const pythonPdb: Debugger = {
  command: (target, args) => ['python3', '-u', '-m', 'pdb', target, ...args],
  prompt: '(Pdb) ',
  // It speaks only while the program stands.
  isStop: () => true,
  findEnd(output) {
    const found = END.exec(output);
    if (!found) return undefined;
    const [, status = '0', hasFailed] = found;
    const code = /^\d+$/.test(status.trim()) ? Number(status) : status.trim() === 'None' ? 0 : 1;
    return { index: found.index, code: hasFailed ? 1 : code };
  },
  givesInput: true,
  setBreakpoints: (breakpoints) => ask(BREAKPOINTS, breakpoints),
  look: (watches) => ask(LOOK, watches),
  actions: { cont: 'c', over: 'n', into: 's', out: 'r' },
  quit: 'q',
};
