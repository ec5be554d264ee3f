/*
 * Feeds sample prompts to the functions that decide what a turn may change, whether it only runs
 * something and whether it should check its work. The scope cases rest on the others, since
 * `getTargetedMutationScope` asks the run-only and change-intent rules before it sets a limit. The
 * last cases cover the text built from paths and diagnostics: check commands and the two-line
 * preview.
 */
import { expect, test } from 'vitest';
import {
  formatLintDiagnosticPreviewLine,
  getTargetedMutationScope,
  isShellObservationPromptText,
  preferredVerificationCommandsForPaths,
  promptAsksForVerification,
  promptForbidsFileMutationText,
  promptImpliesExistingFileModification,
} from './scope.ts';

// Near twins show where a limit begins: an ecommerce website with index.php alone is a broad task,
// but a second named file makes the two of them the limit. Likewise, asking for tests lifts the
// limit unless a named path has "test" or "spec" in it.
test.each([
  [' ', false, 'empty', []],
  [
    'Fix these linter/compiler errors introduced by your last edit:\na.py:1:1',
    false,
    'synthetic_lint_fix',
    [],
  ],
  ['the user required verification of the fix. Run a.py', false, 'synthetic_verification_follow_up', []],
  ['Run npm test and tell me what happens', true, 'shell_observation_zero_mutations', []],
  ['Fix the null check in src/app.py', true, 'targeted_explicit_paths', ['src/app.py']],
  [
    'Create blink.ino, the Dockerfile and README.md as in @notes.txt',
    true,
    'targeted_explicit_paths',
    ['README.md', 'blink.ino', 'Dockerfile', 'notes.txt'],
  ],
  ['Create only db/connection.py', true, 'create_only_targets', ['db/connection.py']],
  ['Create only app.py for the dashboard', true, 'create_only_targets', ['app.py']],
  ['Build an ecommerce website with index.php', false, 'unbounded_broad_task', []],
  [
    'Build an ecommerce website with index.php and styles.scss',
    true,
    'targeted_explicit_paths',
    ['index.php', 'styles.scss'],
  ],
  ['Continue building phase 2 in app.py', false, 'unbounded_broad_task', []],
  ['Add some unit tests for a.py', false, 'unbounded_broad_task', []],
  ['Move the login from a.py into a new module', false, 'unbounded_broad_task', []],
  ['Add a new class to a.py and run the tests', true, 'targeted_explicit_paths', ['a.py']],
  ['Add tests for a.py to a_test.py', true, 'targeted_explicit_paths', ['a.py', 'a_test.py']],
  ['Explain src/app.py', false, 'no_mutation_intent', []],
  ['What does this project do?', false, 'no_explicit_paths', []],
])('the scope of %j', (prompt, active, reason, paths) => {
  // The order of `paths` counts here. README.md precedes blink.ino because files of a known kind
  // come first and merely possible ones are added behind them.
  expect(getTargetedMutationScope(prompt)).toEqual({ active, reason, paths });
});

// "Run the build" is false because "build" counts as a building word; "tell me what happens" turns
// it to true, as that word does not open a clause.
test.each([
  ['Create app.py and index.php, no terminal commands', false],
  ['List the folder with ls and do not modify any files', true],
  ['Explain the design, no terminal command', false],
  ['Run the build', false],
  ['Run the tests', true],
  ['Run the build and tell me what happens', true],
  ['Run add.py and tell me what happens', true],
  ['Fix a.py, run it and tell me what happens', false],
  ['Run a.py, fix the crash and tell me what you see', false],
  ['Run it without changing anything, then create a summary', true],
  ['Guard src/prices.ts against silly discounts, then run the tests', false],
  ['Run the tests and update the snapshot in a.snap', false],
  ['Run npm test and make sure it passes', true],
  ['Run ls and change directory', true],
])('%j only runs or looks: %j', (prompt, observes) => {
  expect(isShellObservationPromptText(prompt)).toBe(observes);
});

// The pattern allows just "any" between verb and noun, so "existing" keeps the last prompt from
// being a full ban.
test.each([
  ['Do not modify any files', true],
  ["don't change files", true],
  ['Do not modify existing files', false],
])('%j forbids changes: %j', (prompt, forbids) => {
  expect(promptForbidsFileMutationText(prompt)).toBe(forbids);
});

// "run the tests and check" only runs something and lacks "verify", so it is turned down before
// "and check" is looked at.
test.each([
  ['fix app.py & test', true],
  ['fix app.py and check the syntax', true],
  ['run ls', false],
  ['run the tests and check', false],
  ['run the tests to verify the fix', true],
])('%j asks for a check: %j', (prompt, asks) => {
  expect(promptAsksForVerification(prompt)).toBe(asks);
});

// The 96 letters push utils.py out of reach: marks after "fix" end at position 99 and the name
// starts at 101. A period ends the reach too, even the one inside main.py, so "Create" does not
// touch utils.py.
test.each([
  ['Update utils.py so that it returns a list', 'utils.py', true],
  ['Make src/utils.py return a list', 'src/utils.py', true],
  ['Create utils.py and fix main.py', 'utils.py', false],
  ['Create main.py. Fix utils.py', 'lib/utils.py', true],
  [`Fix ${'x'.repeat(96)} utils.py`, 'utils.py', false],
  ['Fix it. See utils.py', 'utils.py', false],
])('%j asks to change %j: %j', (prompt, path, modifies) => {
  expect(promptImpliesExistingFileModification(prompt, path)).toBe(modifies);
});

test('checks are chosen by the kind of file, three at most', () => {
  // Both spellings of src/a.js become one command, a.css has no check, and d.mjs is not reached
  // once three commands are found.
  expect(
    preferredVerificationCommandsForPaths(['src/a.js', '/src/a.js', 'a.css', 'b.py', 'c.php', 'd.mjs']),
  ).toEqual(['node --check src/a.js', 'python3 -m py_compile b.py', 'php -l c.php']);
});

test('a path in a command cannot be taken for anything else', () => {
  // Blanks and brackets bring quotes, and a leading "-" gets "./" so that it is not read as an
  // option. Paths with ";" or "$" yield no command.
  expect(
    preferredVerificationCommandsForPaths(['my app (1).py', '-c.py', 'a;reboot.py', '$(reboot).js']),
  ).toEqual(['python3 -m py_compile "my app (1).py"', 'python3 -m py_compile ./-c.py']);
});

test.each([
  [{ path: ' ', line: 0, message: '' }, '(unknown):1:1\nCompiler/linter error'],
  [
    {
      path: 'a.js',
      line: 3,
      column: 7,
      message: 'at wrap (node:internal/x:1:2)\n SyntaxError: Unexpected token\n\nNode.js v20.1.0',
    },
    'a.js:3:7\nSyntaxError: Unexpected token',
  ],
  [{ path: 'a.py', message: 'x'.repeat(300) }, `a.py:1:1\n${'x'.repeat(240)}`],
])('a diagnostic reads in two lines: %j', (diagnostic, text) => {
  expect(formatLintDiagnosticPreviewLine(diagnostic)).toBe(text);
});
