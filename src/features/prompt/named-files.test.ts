import { expect, test } from 'vitest';
import {
  extractExplicitFilePathsFromText,
  extractOnlyMutationTargetPaths,
  getExplicitMutationTargetsFromPrompt,
  isPlausibleExplicitFilePath,
  promptExplicitlyMutatesEnv,
} from './named-files.ts';
import { isSensitiveEnvPath, normalizeActionFilePath } from './paths.ts';

test('paths are compared in one form', () => {
  expect(normalizeActionFilePath(' \\src\\a.py ')).toBe('src/a.py');
});

test.each([
  ['Fix the crash in src/app.py:42:7 and rerun it', ['src/app.py']],
  ['It printed Node.js v20.20.2 and 3.12.1', []],
  ['Create main.py, utils.py and README.md.', ['main.py', 'utils.py', 'README.md']],
  ['Refactor src/components', []],
  ['see /etc/app.conf', []],
  ['(see ./lib/x.go)', ['./lib/x.go']],
  ['e.g. this, i.e. that, at https://example.com/a.js or www.example.com', []],
  ['package.json and tsconfig.build.json', ['package.json', 'tsconfig.build.json']],
  ['1. `main.py`\n2."helper.py"\n3.lib/a.ts\n4) 3.py', ['main.py', 'helper.py', 'lib/a.ts', '3.py']],
  ['Edit a.py, then A.py, then a.py again...', ['a.py', 'A.py']],
  ['Read the API key from .env and use it in config.py', ['config.py']],
  ['Add the key to deploy/.env and to .env.local.', ['deploy/.env', '.env.local']],
  ['Fix größe.py, Überblick/отчёт.md and b.py', ['größe.py', 'Überblick/отчёт.md', 'b.py']],
  ['修复main.py和b.py', []],
  ["Can you fix a.py's header, b.py, and c.py?", ['a.py', 'b.py', 'c.py']],
  ['Fix these linter/compiler errors introduced by your last edit:\nsrc/a.py:3:1', []],
])('%j names %j', (prompt, paths) => {
  expect(extractExplicitFilePathsFromText(prompt)).toEqual(paths);
});

test('a path is judged by its name and its folders', () => {
  const plausible = ['Dockerfile', 'a/Makefile', 'a/b.ino', 'x.blade.php', '.env.local', 'a.py:3'];
  const implausible = ['', 'a/../b.py', 'main.ino', 'src/node.js', 'v1.2', 'src/components', 'python'];
  expect([...plausible, ...implausible].filter(isPlausibleExplicitFilePath)).toEqual(plausible);
});

test.each([
  ['Create only db/connection.py', ['db/connection.py']],
  ["Edit only 'main.py'.", ['main.py']],
  ['Edit only größe.py.', ['größe.py']],
  ['Create only main.c, main.h and README.md.', ['main.c', 'main.h', 'README.md']],
  ['Update only example.com', null],
  ['Create only a.py, b.py and c.py. d.py stays.', ['a.py', 'b.py', 'c.py']],
  ['Touch only src/a.test.ts and update only b.py', ['b.py', 'src/a.test.ts']],
  ['Create only these:\n1. a.py\n2. b.py', ['a.py', 'b.py']],
  ['Keep the read only .env and fix app.py', null],
  ['Edit main.py', null],
  ['Only explain main.py', null],
])('%j limits changes to %j', (prompt, paths) => {
  expect(extractOnlyMutationTargetPaths(prompt)).toEqual(paths);
});

test('without a limit, the named files are the targets', () => {
  expect(getExplicitMutationTargetsFromPrompt('Fix a.py and b.py')).toEqual(['a.py', 'b.py']);
  expect(getExplicitMutationTargetsFromPrompt('Fix only a.py, as b.py does')).toEqual(['a.py']);
});

test('environment files are protected, their templates are not', () => {
  const protectedOnes = ['.env', 'deploy/.env.production', '.ENV.local', 'a\\.env'];
  const others = ['.env.example', '.env.dist', '.envrc', 'env'];
  expect([...protectedOnes, ...others].filter(isSensitiveEnvPath)).toEqual(protectedOnes);
});

test.each([
  ['Add the API key to .env', true],
  ['set flask_secret_key to a random string', true],
  ['Update `.env`', true],
  ['Do not edit .env', false],
  ["Update the port, but don't touch my `.env`", false],
  ['Do not change the .env file', false],
  ['Treat this as read-only: .env', false],
  ['Read .env and set the port', false],
  ['Read the API key from .env and use it in config.py', false],
  ['Fix app.py. The .env is fine', false],
])('%j lets environment files be changed: %j', (prompt, allowed) => {
  expect(promptExplicitlyMutatesEnv(prompt)).toBe(allowed);
});
