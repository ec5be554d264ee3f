/** `phpdbg`: its `ev` runs PHP where the program stands. */
import type { Debugger } from './debugger.ts';
import { scriptNamed } from './scripts.ts';

/** Bytes of a command; of more than that it makes two. */
const LONGEST = 490;

/** As `eval` takes it. */
const codeOf = (name: string) => scriptNamed(`phpdbg-${name}.php`).replace('<?php\n', '');

/** What they get goes ahead in pieces, into their environment. */
function call(name: string, given: unknown, more = ''): string {
  const pieces =
    Buffer.from(JSON.stringify(given))
      .toString('base64')
      .match(/.{1,380}/g) ?? [];
  const sent = pieces.map((piece, at) => {
    const before = at ? "getenv('KUV_IDE_GIVEN') . " : '';
    return `ev putenv('KUV_IDE_GIVEN=' . ${before}'${piece}') ? '' : ''`;
  });
  const answer = `ev (eval(getenv('${name}')))(json_decode(base64_decode(getenv('KUV_IDE_GIVEN')), true)${more})`;
  return [...sent, answer].join('\n');
}

export const phpdbg: Debugger = {
  launch: (target, args) => ({
    // Without colours, and without commands that the folder has for it.
    command: ['phpdbg', '-qbI', target, ...args],
    // It knows no way to write a quotation mark within a name; the program then runs to its first breakpoint.
    begin: target.includes('"') || target.length > 400 ? 'run' : `break "${target}":#0\nrun`,
  }),
  prompt: 'prompt> ',
  entersFunctions: true,
  isAtReturn: (output) => output.includes('[Breaking for leave at '),
  findEnd(output) {
    const index = output.indexOf('[Script ended normally]');
    return index < 0 ? undefined : { index };
  },
  packages: { any: 'php', apt: 'php-phpdbg', dnf: 'php-dbg', winget: 'PHP.PHP.8.4' },
  longestCommand: LONGEST,
  setBreakpoints: (breakpoints) => call('KUV_IDE_BREAKPOINTS', breakpoints),
  look: (watches) => call('KUV_IDE_LOOK', watches, ', get_defined_vars(), debug_backtrace(1)'),
  noise: /^\[(?:Pending b|B)reakpoint #\d+ (?:added|at) .*\]\n/gm,
  get env() {
    return { KUV_IDE_BREAKPOINTS: codeOf('breakpoints'), KUV_IDE_LOOK: codeOf('look') };
  },
  actions: { cont: 'continue', over: 'next', into: 'step', out: 'leave' },
  quit: 'quit',
};
