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
 * A line without code hands its breakpoint to the next one that has some. Stepping stays in the person's own code, and on
 * its lines: at the end of a function a second step out would run away.
 */
const BREAKPOINTS = `import contextlib, io, linecache, os
own = os.path.join(os.getcwd(), '')
def is_skipped(name):
    path = getattr(sys.modules.get(name), '__file__', None) or ''
    return name is not None and (not path.startswith(own) or 'site-packages' in path)
debug.skip, debug.is_skipped_module = [''], is_skipped
def leave(frame, value):
    caller = frame.f_back
    while caller and is_skipped(caller.f_globals.get('__name__')): caller = caller.f_back
    # Behind the program stands a line of the debugger's own.
    if caller is None or caller.f_code.co_filename == '<string>' and caller.f_back.f_globals.get('__name__') == 'bdb':
        return debug.set_continue()
    caller.f_trace = caller.f_trace or debug.trace_dispatch
    if debug.stopframe is None: debug.set_step()
    else: debug.set_next(caller)
debug.user_return = leave
debug.user_call = lambda frame, arguments: None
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

/** What fails in a library shows where the person's own code has called it. */
const LOOK = `if debug.is_skipped_module(debug.curframe.f_globals.get('__name__')):
    for index in range(debug.curindex, -1, -1):
        if not debug.is_skipped_module(debug.stack[index][0].f_globals.get('__name__')):
            debug.curindex, debug.curframe = index, debug.stack[index][0]
            if 'curframe_locals' in vars(debug): debug.curframe_locals = debug.curframe.f_locals
            break
at = debug.curframe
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
  launch: (target, args) => ({ command: ['python3', '-u', '-m', 'pdb', target, ...args] }),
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
  setBreakpoints: (breakpoints) => ask(BREAKPOINTS, breakpoints),
  look: (watches) => ask(LOOK, watches),
  actions: { cont: 'c', over: 'n', into: 's', out: 'r' },
  quit: 'q',
};
