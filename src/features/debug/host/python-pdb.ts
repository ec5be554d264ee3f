/** `pdb`: its prompt takes Python, which can ask the debugger itself. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { realPath } from '../../../real-path.ts';
import { openOwnFolder } from '../../processes/host/own-folder.ts';
import { onThisSystem } from '../../run/host/launch.ts';
import { pythonTarget } from '../../run/host/python.ts';
import { writeJsonFile } from '../../userdata/host/atomic-write.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { type Debugger, MARKER } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

/** `debug` is the debugger, `given` what the question brings along. */
const ask = (source: string, given: unknown): string => {
  // The question climbs from the caller's frame until a `self` has `curframe`: that is the
  // debugger. Its `modules` must bring `json` and `sys`, as the namespace starts without them.
  // `given` is stringified twice, so Python reads a text literal that holds JSON.
  const program = `debug = frame.f_back
while not hasattr(debug.f_locals.get('self'), 'curframe'): debug = debug.f_back
debug = debug.f_locals['self']
globals().update(debug.modules)
given = json.loads(${JSON.stringify(JSON.stringify(given))})
answer = None
${source}
sys.stdout.write('\\n${MARKER}' + json.dumps(answer) + '\\n')`;
  // The prompt gives some signs a meaning of their own, even within texts.
  const text = JSON.stringify(program).replace(/[;$%]/g, (sign) => `\\x${sign.charCodeAt(0).toString(16)}`);
  // As a JSON text the whole program fits on the one line that the prompt reads; a `;` travels as
  // `\x3b`, which Python turns back.
  return `!exec(${text}, {'frame': __import__('sys')._getframe()})`;
};

const END =
  /^(?:The program finished and will be restarted|The program exited via sys\.exit\(\)\. Exit status: *(.*)|(Post mortem debugger finished)\.)/m;

/**
 * The first question goes out bare and brings Python this sign; from then on talk.ts puts it
 * before each line meant for the debugger, while input for the running program goes without.
 */
const MARK = '\x01';

const folder = openOwnFolder('pdb');
/** Where the program's new threads find the breakpoints that were set while it ran. */
const laterFile = () => join(folder(), 'breakpoints.json');

export const pythonPdb: Debugger = {
  async launch(target, args) {
    const start = join(folder(), 'start.py');
    writeFileSync(start, scriptNamed('pdb-start.py'));
    const workspace = realPath(activeWorkspace());
    const [python] = await onThisSystem(['python3'], target);
    const file = await pythonTarget(target, workspace, python);
    return { command: ['python3', '-u', start, ...file, ...args] };
  },
  prompt: '(Pdb) ',
  goesOn: true,
  mark: MARK,
  findEnd(output) {
    const found = END.exec(output);
    if (!found) return undefined;
    const [, status = '0', hasFailed] = found;
    // A status of `3` gives 3, `None` gives 0, and a text such as `bad input` gives 1. A plain
    // finish has no status and counts as 0.
    const code = /^\d+$/.test(status.trim())
      ? Number(status)
      : /^(?:None|False)$/.test(status.trim())
        ? 0
        : 1;
    return { index: found.index, code: hasFailed ? 1 : code };
  },
  setBreakpoints: (places) =>
    ask(scriptNamed('pdb-breakpoints.py'), { places, later: laterFile(), mark: MARK }),
  // Needs no prompt, so the session can call it while the program runs.
  setLater: (places) => writeJsonFile(laterFile(), places),
  look: (watches) => ask(scriptNamed('pdb-look.py'), watches),
  actions: { cont: 'c', over: 'n', into: 's', out: 'r' },
  quit: 'q',
};
