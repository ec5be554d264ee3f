/** `dlv`: its prompt runs commands of ours, which a script in Starlark brings along. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { readText } from '../../../real-path.ts';
import { signalGroup } from '../../processes/host/groups.ts';
import { runProgram } from '../../processes/host/program.ts';
import { packageFiles } from '../../run/host/launch.ts';
import type { Stop } from '../channels.ts';
import type { Debugger } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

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
    writeFileSync(join(own, 'commands.star'), scriptNamed('delve.star'));
    const begun = join(own, 'begun');
    writeFileSync(join(own, 'init'), `source ${join(own, 'commands.star')}\nkuv_begun ${begun}\n`);
    const input = await openInput(own);
    const output = join(own, process.platform === 'win32' ? 'program.exe' : 'program');
    const options = [
      '--allow-non-terminal-interactive=true',
      '--init',
      join(own, 'init'),
      '--output',
      output,
      // As in a run.
      '--build-flags=-buildvcs=false',
      ...(input ? ['--redirect', `stdin:${input.path}`] : []),
    ];
    return {
      command: ['dlv', 'debug', ...options, ...files, '--', ...args],
      folder: dirname(target),
      begin: 'continue main.main',
      handOn: input?.type ?? null,
      clean() {
        input?.close();
        // It has a group of its own, and would outlive a debugger that ends while it runs.
        const program = Number(readText(begun));
        if (program) signalGroup(program, 'SIGKILL');
        rmSync(own, { recursive: true, force: true });
      },
    };
  },
  prompt: '(dlv) ',
  // What a program has failed with, and not the source of what ends it.
  findInner(output) {
    const found = /^> \[unrecovered-panic\] (?:.*\n)+?(?= *\d+:)/m.exec(output);
    return found ? found.index + found[0].length : -1;
  },
  findEnd(output) {
    const found = /Process \d+ has exited with status (-?\d+)\n/.exec(output);
    return found ? { index: found.index, code: Number(found[1]) } : undefined;
  },
  packages: { any: 'delve' },
  // Without colours.
  env: { TERM: 'dumb' },
  setBreakpoints: (breakpoints) => `kuv_breakpoints ${JSON.stringify(breakpoints)}`,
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
      // "example.org/shop/internal/cart.(*Cart).Total": what lies before the last folder says nothing new.
      frames: frames.map((frame) => ({ ...frame, name: frame.name.replace(/^[^([]*\//, '') })),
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
