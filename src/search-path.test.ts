/*
 * Checks which file a program name leads to, and when a line for `cmd.exe` keeps the open folder
 * out of the lookup. Platform and files are passed in, so the Windows cases need neither Windows
 * nor the programs. Relative files stand in the lists as bait: a lookup that accepted a relative
 * folder would find them and fail the case.
 */
import { expect, test } from 'vitest';
import { argumentsForCmd, findProgram } from './search-path.ts';

const GIT = 'C:\\Program Files\\Git\\cmd\\git.exe';
const NPM = 'C:\\Program Files\\nodejs\\npm.cmd';
const WINDOWS = [
  GIT,
  NPM,
  // As they come with the shim, for other shells.
  'C:\\Program Files\\nodejs\\npm',
  'C:\\a;b\\tool.exe',
  'C:\\py\\python3.11.exe',
  'C:\\py\\run.py',
  'D:\\tools\\git.exe',
  // What a lookup that starts from the open folder would find.
  'git.exe',
  'npm.cmd',
  'bin\\git.exe',
  '.\\git.exe',
];
const PATH = 'C:\\Program Files\\nodejs;C:\\Program Files\\Git\\cmd;"C:\\a;b";C:\\py';

// With `.EXE` alone `npm` finds nothing, though `npm` and `npm.cmd` both lie in the folder. `.11`
// is no ending, so `python3.11` still gets one.
test.each<[string, string | undefined, Record<string, string>]>([
  ['git', GIT, { Path: PATH }],
  ['git.exe', GIT, { PATH }],
  ['npm', NPM, { PATH, PATHEXT: '.EXE;.CMD' }],
  ['npm', undefined, { PATH, PATHEXT: '.EXE' }],
  ['tool', 'C:\\a;b\\tool.exe', { PATH }],
  ['python3.11', 'C:\\py\\python3.11.exe', { PATH }],
  ['run.py', undefined, { PATH }],
  ['git', undefined, { PATH: ';.;.\\;bin;"";"."; ;C:;%CD%' }],
  ['git', GIT, { PATH: `.;;bin;${PATH}` }],
  ['git', undefined, {}],
  ['', undefined, { PATH }],
  ['.\\git.exe', '.\\git.exe', { PATH }],
  ['D:/tools/git.exe', 'D:/tools/git.exe', { PATH }],
])('on Windows %j is %j with %j', (name, path, env) => {
  // Endings are added as PATHEXT spells them: `git` becomes `git.EXE`, which has to match
  // `git.exe`.
  const files = WINDOWS.map((each) => each.toLowerCase());
  const isProgram = (each: string) => files.includes(each.toLowerCase());
  expect(findProgram(name, env, { platform: 'win32', isProgram })?.toLowerCase()).toBe(path?.toLowerCase());
});

// `:.` holds no absolute folder, so the lookup falls back to `/usr/bin` and `/bin`.
test.each([
  ['git', '.::bin:/opt:/usr/bin', '/opt/git'],
  ['git', ':.', '/usr/bin/git'],
  ['./git', '', './git'],
])('elsewhere %j with %j is %j', (name, PATH, path) => {
  const files = ['/usr/bin/git', '/opt/git', 'git', './git', 'bin/git'];
  const isProgram = (each: string) => files.includes(each);
  expect(findProgram(name, { PATH }, { platform: 'linux', isProgram })).toBe(path);
});

test.each([
  ['npm run dev', false],
  ['cd web && npm start', false],
  ['gradlew build', true],
  ['gradlew&&npm start', true],
  ['.\\npm.cmd', false],
])('of the line %j the open folder on Windows starts something by its name: %s', (line, isOfFolder) => {
  // `npm` lies in both places and the search path wins; `cd` lies in neither, so the setting goes
  // in front as well.
  const isProgram = (path: string) => [NPM, 'D:\\w\\npm.cmd', 'D:\\w\\gradlew.bat'].includes(path);
  const env = { Path: PATH, PATHEXT: '.exe;.bat;.cmd' };
  const command = argumentsForCmd(line, 'D:\\w', env, { platform: 'win32', isProgram });
  expect(command).toBe(`/s /c "${isOfFolder ? '' : 'set NoDefaultCurrentDirectoryInExePath=1&&'}${line}"`);
});
