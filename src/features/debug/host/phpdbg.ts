/** `phpdbg`: its `ev` runs PHP where the program stands. */
import { type Debugger, MARKER } from './debugger.ts';

/** Bytes of a command; of more than that it makes two. */
const LONGEST = 490;

/** A line that holds nothing but a comment hands its breakpoint on. */
const BREAKPOINTS = `return function ($places) {
  phpdbg_clear();
  foreach ($places as [$path, $line]) {
    $text = @file($path) ?: [];
    while (preg_match('~^\\s*(//|#(?!\\[)|/?\\*|$)~', $text[$line - 1] ?? '.')) $line++;
    phpdbg_break_file($path, $line);
  }
  return "\\n${MARKER}null";
};`;

/** An expression that fails, also for want of a variable, has no value. */
const LOOK = `return function ($watches, $known, $trace) {
  $show = fn($value) => substr(is_scalar($value) || $value === null
    ? var_export($value, true) : preg_replace('/\\s+/', ' ', trim(print_r($value, true))), 0, 2000);
  $frames = $variables = $watched = [];
  foreach ($trace as $at => $frame) {
    if (!isset($frame['file'])) continue;
    $frames[] = ['name' => $trace[$at + 1]['function'] ?? '{main}', 'path' => $frame['file'], 'line' => $frame['line']];
  }
  $given = ['_GET', '_POST', '_COOKIE', '_FILES', '_SERVER', '_ENV', '_REQUEST', '_SESSION', 'GLOBALS', 'argv', 'argc'];
  foreach ($known as $name => $value) {
    if (!in_array($name, $given, true)) $variables[] = ['name' => '$' . $name, 'value' => $show($value)];
  }
  set_error_handler(function ($kind, $text) { throw new ErrorException($text); });
  foreach ($watches as $watch) {
    try {
      $value = (function () { extract(func_get_arg(1)); return eval('return ' . func_get_arg(0) . ';'); })($watch, $known);
      $watched[] = ['name' => $watch, 'value' => $show($value)];
    } catch (Throwable $error) {
      $watched[] = ['name' => $watch, 'isError' => true, 'value' => $error->getMessage()];
    }
  }
  restore_error_handler();
  return "\\n${MARKER}" . json_encode(['frames' => $frames, 'variables' => $variables, 'watches' => $watched],
    JSON_INVALID_UTF8_SUBSTITUTE);
};`;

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
  const answer = `ev (eval(getenv('${name}')))(json_decode(base64_decode(getenv('KUV_IDE_GIVEN')))${more})`;
  return [...sent, answer].join('\n');
}

export const phpdbg: Debugger = {
  launch: (target, args) => ({
    // Without colours.
    command: ['phpdbg', '-qb', target, ...args],
    // It knows no way to write a quotation mark within a name; the program then runs to its first breakpoint.
    begin: target.includes('"') || target.length > 400 ? 'run' : `break "${target}":#0\nrun`,
  }),
  prompt: 'prompt> ',
  // It speaks only while the program stands.
  isStop: () => true,
  entersFunctions: true,
  isAtReturn: (output) => output.includes('[Breaking for leave at '),
  findEnd(output) {
    const index = output.indexOf('[Script ended normally]');
    return index < 0 ? undefined : { index };
  },
  packages: { any: 'php', apt: 'php-phpdbg', dnf: 'php-dbg', winget: 'PHP.PHP.8.4' },
  longestCommand: LONGEST,
  setBreakpoints: (breakpoints) =>
    call(
      'KUV_IDE_BREAKPOINTS',
      breakpoints.map(({ filePath, line }) => [filePath, line]),
    ),
  look: (watches) => call('KUV_IDE_LOOK', watches, ', get_defined_vars(), debug_backtrace(0)'),
  noise: /^\[(?:Pending b|B)reakpoint #\d+ (?:added|at) .*\]\n/gm,
  env: { KUV_IDE_BREAKPOINTS: BREAKPOINTS, KUV_IDE_LOOK: LOOK },
  actions: { cont: 'continue', over: 'next', into: 'step', out: 'leave' },
  quit: 'quit',
};
