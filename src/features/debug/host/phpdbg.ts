/** `phpdbg`: its `ev` runs PHP where the program stands. */
import { type Debugger, MARKER } from './debugger.ts';

/** Bytes of a command; of more than that it makes two. What it is to do comes in its environment instead. */
const LONGEST = 490;

const ANSWER_NULL = `ev "\\n${MARKER}null"`;

/** An expression that fails, also for want of a variable, has no value. */
const LOOK = `return function ($known, $trace, $watches) {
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

/** As a text of PHP's own, in which nothing is put in. */
const quoted = (text: string) => `'${text.replace(/[\\']/g, '\\$&').replace(/[\r\n]+/g, ' ')}'`;

export const phpdbg: Debugger = {
  // Without colours.
  command: (target, args) => ['phpdbg', '-qb', target, ...args],
  prompt: 'prompt> ',
  // It speaks only while the program stands.
  isStop: () => true,
  findEnd(output) {
    const index = output.indexOf('[Script ended normally]');
    return index < 0 ? undefined : { index };
  },
  packages: { any: 'php', apt: 'php-phpdbg', dnf: 'php-dbg', winget: 'PHP.PHP.8.4' },
  givesInput: true,
  // It knows no way to write a quotation mark within a name.
  setBreakpoints: (breakpoints) =>
    [
      'clear',
      ...breakpoints.flatMap(({ filePath, line }) =>
        filePath.includes('"') ? [] : `break "${filePath}":${line}`,
      ),
      ANSWER_NULL,
    ].join('\n'),
  noise: /^(?:Clearing Breakpoints|[A-Z][a-z ]+ +\d+|\[(?:Pending b|B)reakpoint #\d+ added .*\])\n/gm,
  begin: 'run',
  env: { KUV_IDE_LOOK: LOOK },
  look(watches) {
    const line = (texts: readonly string[]) =>
      `ev (eval(getenv('KUV_IDE_LOOK')))(get_defined_vars(), debug_backtrace(0), [${texts.join()}])`;
    let fitting: string[] = [];
    for (const text of watches.map(quoted)) {
      if (Buffer.byteLength(line([...fitting, text])) < LONGEST) fitting = [...fitting, text];
    }
    return line(fitting);
  },
  actions: { cont: 'continue', over: 'next', into: 'step', out: 'leave\nstep' },
  quit: 'quit',
};
