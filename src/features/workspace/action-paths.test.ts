/*
 * Checks how an action's path is resolved against the workspace folder, for both kinds of
 * separator, dots, absolute paths and empty input.
 */
import { expect, it } from 'vitest';
import { joinWorkspacePath, resolveActionFilePath } from './action-paths.ts';

// Surplus ".." stop at the drive, and "~" means home only before a slash.
it.each([
  ['/w/', './src/a.ts', '/w/src/a.ts'],
  ['C:\\proj', 'src/a.ts', 'C:\\proj\\src\\a.ts'],
  ['/w', 'src/../lib/./b.ts', '/w/lib/b.ts'],
  ['C:\\proj', '..\\..\\..\\b.ts', 'C:\\b.ts'],
  ['/w', 'src//lib///b.ts', '/w/src/lib/b.ts'],
  ['\\\\server\\w', 'src//b.ts', '\\\\server\\w\\src\\b.ts'],
  ['/w', '/etc/passwd', '/etc/passwd'],
  ['/w', 'd:\\x', 'd:\\x'],
  ['/w', '~/.bashrc', '~/.bashrc'],
  ['/w', '~.ts', '/w/~.ts'],
  ['', 'a.ts', ''],
  ['/w', ' ', ''],
])('in %j, %j is %j', (workspace, path, resolved) =>
  expect(resolveActionFilePath(path, workspace)).toBe(resolved),
);

// "./" shrinks to nothing, so the folder comes back with its closing slash.
it('joins nothing to the folder as it is written', () => expect(joinWorkspacePath('/w/', './')).toBe('/w/'));
