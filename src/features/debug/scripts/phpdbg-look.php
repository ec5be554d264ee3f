<?php
// An expression that fails, also for want of a variable, has no value.
return function ($watches, $known, $trace) {
  $show = fn($value) => substr(is_scalar($value) || $value === null
    ? var_export($value, true) : preg_replace('/\s+/', ' ', trim(print_r($value, true))), 0, 2000);
  $frames = $variables = $watched = [];
  foreach ($trace as $at => $frame) {
    if (!isset($frame['file'])) continue;
    $inside ??= $trace[$at + 1] ?? [];
    $frames[] = ['name' => $trace[$at + 1]['function'] ?? '{main}', 'path' => $frame['file'], 'line' => $frame['line']];
  }
  $given = ['_GET', '_POST', '_COOKIE', '_FILES', '_SERVER', '_ENV', '_REQUEST', '_SESSION', 'GLOBALS', 'argv', 'argc'];
  $own = $inside['object'] ?? null;
  if ($own) $variables[] = ['name' => '$this', 'value' => $show($own)];
  foreach ($known as $name => $value) {
    if (!in_array($name, $given, true)) $variables[] = ['name' => '$' . $name, 'value' => $show($value)];
  }
  $read = function () { extract(func_get_arg(1)); return eval('return ' . func_get_arg(0) . ';'); };
  if (isset($inside['class'])) $read = Closure::bind($read, $own, $inside['class']);
  set_error_handler(function ($kind, $text) { throw new ErrorException($text); });
  foreach ($watches as $watch) {
    try {
      $watched[] = ['name' => $watch, 'value' => $show($read($watch, $known))];
    } catch (Throwable $error) {
      $watched[] = ['name' => $watch, 'isError' => true, 'value' => $error->getMessage()];
    }
  }
  restore_error_handler();
  return "\n__KUV_VAR__:" . json_encode(['frames' => $frames, 'variables' => $variables, 'watches' => $watched],
    JSON_INVALID_UTF8_SUBSTITUTE);
};
