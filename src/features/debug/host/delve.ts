/** `dlv`: its prompt runs commands of ours, which a script in Starlark brings along. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { runProgram } from '../../processes/host/program.ts';
import { packageFiles } from '../../run/host/launch.ts';
import type { Stop } from '../channels.ts';
import { type Debugger, MARKER } from './debugger.ts';

/**
 * Nothing can be caught there: a watch that fails ends its own command, with a complaint. At the first line of a function
 * its results hold what stood there before.
 */
const SCRIPT = `
SHADOWED, RESULT = 2, 16
FAILURES = ["runtime.fatalpanic", "runtime.throw", "runtime.fatal"]
config = {"FollowPointers": True, "MaxVariableRecurse": 3, "MaxStringLen": 2000, "MaxArrayValues": 100, "MaxStructFields": -1}

def text(value):
    plain = "".join([sign if sign >= " " else " " for sign in value.codepoints()])
    return '"' + plain.replace("\\\\", "\\\\\\\\").replace('"', '\\\\"') + '"'

def shown(variable):
    said = str(variable)
    return text(said[len("Variable<"):-1][:2000])

def stack():
    known = [frame for frame in stacktrace(Id=-1, Depth=100).Locations if frame.Location.Function]
    frames = [(at, frame) for at, frame in enumerate(known) if not frame.Location.Function.Name_.startswith("runtime.")]
    if not frames or known[0].Location.Function.Name_ not in FAILURES:
        return frames if not frames or frames[0][0] == 0 else list(enumerate(known))
    # It has failed: in a library that shows where the person's own code has called it.
    library = known[-1].File.rsplit("/runtime/", 1)[0]
    own = [at for at, (_, frame) in enumerate(frames) if not frame.File.startswith(library + "/")]
    return frames[own[0]:] if own else frames

def scope():
    frames = stack()
    return {"GoroutineID": -1, "Frame": frames[0][0] if frames else 0}

def variables(here):
    found = list(function_args(here, config).Args) + list(local_vars(here, config).Variables)
    return [one for one in found if int(one.Flags) // SHADOWED % 2 == 0 and one.Name[0] not in "~." and "(unreadable" not in str(one)]

def is_unset(variable, line):
    return int(variable.Flags) // RESULT % 2 == 1 and line <= variable.DeclLine

def command_kuv_watch(args):
    at, expression = args.split(" ", 1)
    frames = stack()
    words = "".join([sign if sign.isalnum() or sign == "_" else " " for sign in expression.codepoints()]).split()
    for variable in variables(scope()):
        if variable.Name in words and is_unset(variable, frames[0][1].Line):
            fail(variable.Name + " is not set yet")
    print("watched " + at + " " + shown(eval(scope(), expression, config).Variable))

def command_kuv_look(args):
    frames = stack()
    places = ['{"name":%s,"path":%s,"line":%d}' % (text(frame.Location.Function.Name_), text(frame.File), frame.Line) for _, frame in frames]
    known = [one for one in variables(scope()) if not is_unset(one, frames[0][1].Line)] if frames else []
    values = ['{"name":%s,"value":%s}' % (text(one.Name), shown(one)) for one in known]
    print('\\n${MARKER}{"frames":[%s],"variables":[%s],"watches":%s}' % (",".join(places), ",".join(values), args))

def command_kuv_breakpoints(places):
    for breakpoint in breakpoints().Breakpoints:
        if breakpoint.ID > 0:
            clear_breakpoint(breakpoint.ID)
    known = list(sources().Sources)
    taken = {}
    for path, first in places:
        for line in range(first, first + 200 if path in known else first):
            if find_location(None, "%s:%d" % (path, line), True).Locations[0].PC:
                if (path, line) not in taken:
                    create_breakpoint({"File": path, "Line": line})
                taken[(path, line)] = True
                break
    print("\\n${MARKER}null")
`;

interface Look extends Omit<Stop, 'watches'> {
  /** What was asked for. */
  readonly watches: readonly string[];
}

/** Delve gives its program no input of its own accord. Null where the system knows no pipes with a name. */
async function openInput(folder: string) {
  const path = join(folder, 'input');
  const { code } = await runProgram(['mkfifo', path], { folder });
  if (code !== 0) return null;
  // For reading too: else it would wait for the program, and the program for it.
  const pipe = await open(path, 'r+');
  return {
    path,
    type: (line: string) => void pipe.write(`${line}\n`).catch(() => {}),
    close: () => void pipe.close().catch(() => {}),
  };
}

export const delve: Debugger = {
  async launch(target, args) {
    const files = await packageFiles(target);
    const own = mkdtempSync(join(tmpdir(), 'kuv-ide-debug-'));
    writeFileSync(join(own, 'commands.star'), SCRIPT);
    writeFileSync(join(own, 'init'), `source ${join(own, 'commands.star')}\n`);
    const input = await openInput(own);
    const output = join(own, process.platform === 'win32' ? 'program.exe' : 'program');
    const options = [
      '--allow-non-terminal-interactive=true',
      '--init',
      join(own, 'init'),
      '--output',
      output,
      ...(input ? ['--redirect', `stdin:${input.path}`] : []),
    ];
    return {
      command: ['dlv', 'debug', ...options, ...files, '--', ...args],
      folder: dirname(target),
      begin: 'continue main.main',
      handOn: input?.type ?? null,
      clean() {
        input?.close();
        rmSync(own, { recursive: true, force: true });
      },
    };
  },
  prompt: '(dlv) ',
  // It speaks only while the program stands.
  isStop: () => true,
  findEnd(output) {
    const found = /Process \d+ has exited with status (-?\d+)\n/.exec(output);
    return found ? { index: found.index, code: Number(found[1]) } : undefined;
  },
  packages: { any: 'delve' },
  // Without colours.
  env: { TERM: 'dumb' },
  setBreakpoints: (breakpoints) =>
    `kuv_breakpoints ${JSON.stringify(breakpoints.map(({ filePath, line }) => [filePath, line]))}`,
  look: (watches) =>
    [
      ...watches.map((expression, at) => `kuv_watch ${at} ${expression.replace(/\s+/g, ' ')}`),
      `kuv_look ${JSON.stringify(watches)}`,
    ].join('\n'),
  noise: /^(?:watched \d+ .*|Command failed: .*)\n/gm,
  readStop(answer, said) {
    const { frames, variables, watches } = answer as Look;
    const values = new Map(
      [...said.matchAll(/^watched (\d+) (.*)$/gm)].map(([, at, json]) => [Number(at), json!]),
    );
    const faults = [...said.matchAll(/^Command failed: (?:fail: )?(.*)$/gm)].map(([, fault]) => fault!);
    return {
      frames,
      variables,
      watches: watches.map((name, at) => {
        const value = values.get(at);
        return value
          ? { name, value: JSON.parse(value) }
          : { name, isError: true, value: faults.shift() ?? '' };
      }),
    };
  },
  actions: { cont: 'continue', over: 'next', into: 'step', out: 'stepout' },
  quit: 'exit',
};
