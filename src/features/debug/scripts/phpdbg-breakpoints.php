<?php
// A line that holds nothing but a comment hands its breakpoint on.
return function ($places) {
  phpdbg_clear();
  foreach ($places as ['filePath' => $path, 'line' => $line]) {
    $text = @file($path) ?: [];
    while (preg_match('~^\s*(//|#(?!\[)|/?\*|$)~', $text[$line - 1] ?? '.')) $line++;
    phpdbg_break_file($path, $line);
  }
  return "\n__KUV_VAR__:null";
};
