/*
 * Checks the choice of shell and its arguments against an invented system, so the results do not
 * depend on the machine that runs the test.
 */
import { expect, test } from 'vitest';
import { getTerminalLaunch } from './launch.ts';

const launch = (profile: string, platform: string, env: Record<string, string>, files: string[]) =>
  getTerminalLaunch(profile, { platform, env, exists: (path) => files.includes(path) });

// The fourth column lists the files that exist. "/bin/bash" is returned unchecked for the bash
// profile, while other profiles look for it and end at a bare "sh", which gets no "-i" because the
// pattern wants a slash before it.
test.each<[string, string, Record<string, string>, string[], string, string[]]>([
  ['bash', 'linux', { SHELL: ' /usr/bin/fish ' }, ['/usr/bin/fish'], '/usr/bin/fish', ['-i']],
  ['', 'linux', { SHELL: '/opt/gone' }, [], '/bin/bash', ['-i']],
  ['js-debug', 'linux', {}, ['/bin/sh'], '/bin/sh', ['-i']],
  ['js-debug', 'linux', {}, [], 'sh', []],
  ['BASH', 'darwin', { SHELL: '/opt/nu' }, ['/opt/nu'], '/opt/nu', []],
  ['bash', 'win32', { COMSPEC: 'C:\\Windows\\cmd.exe' }, [], 'C:\\Windows\\cmd.exe', []],
  ['bash', 'win32', {}, [], 'powershell.exe', ['-NoLogo']],
  ['js-debug', 'win32', { COMSPEC: 'C:\\Windows\\cmd.exe' }, [], 'powershell.exe', ['-NoLogo']],
])('profile "%s" on %s with %j', (profile, platform, env, files, shell, args) => {
  expect(launch(profile, platform, env, files)).toEqual({ shell, args });
});
