/*
 * Checks the path rules for three systems side by side, whichever one runs the tests: each set
 * comes from `pathRules` and works on text alone, without touching a disk.
 */
import { describe, expect, it } from 'vitest';
import { pathRules } from './paths.ts';

const linux = pathRules('linux');
const mac = pathRules('mac');
const windows = pathRules('windows');

describe('paths', () => {
  it('takes names that differ in letter case for two files only where the system does', () => {
    expect(linux.isSamePath('/w/readme.md', '/w/README.md')).toBe(false);
    expect(mac.isSamePath('/w/readme.md', '/w/README.md')).toBe(true);
    // The drive letter brings the rules of Windows even here: both sides become "c:/proj/a.txt".
    expect(linux.isSamePath('C:\\Proj\\A.txt', 'c:/proj/a.txt/')).toBe(true);
    expect(linux.isSamePath('', '')).toBe(false);
  });

  it('knows what lies in a folder', () => {
    expect(linux.isWithin('/w', '/w/a')).toBe(true);
    expect(linux.isWithin('/w', '/w')).toBe(true);
    // The folder is compared as "/w/", which "/world" does not begin with.
    expect(linux.isWithin('/w', '/world')).toBe(false);
    expect(linux.isWithin('/', '/etc')).toBe(true);
    expect(windows.isWithin('D:\\', 'd:\\a')).toBe(true);
  });

  // On Linux a backslash belongs to the name. "C:\w" keeps the separator after "C:", as that is
  // the root.
  it.each([
    [linux, '/w/src/a.ts', '/w/src', 'a.ts'],
    [linux, '/w', '/', 'w'],
    [linux, '/', '/', '/'],
    [linux, '/w/odd\\name', '/w', 'odd\\name'],
    [windows, 'C:\\w\\a.ts', 'C:\\w', 'a.ts'],
    [windows, 'C:\\w', 'C:\\', 'w'],
    [windows, 'C:\\w\\', 'C:\\', 'w'],
  ])('splits %#', (rules, path, dirname, basename) => {
    expect([rules.dirname(path), rules.basename(path)]).toEqual([dirname, basename]);
  });

  it('shows a path as seen from a folder', () => {
    expect(linux.relativePath('/w/', '/w/src/a.ts')).toBe('src/a.ts');
    expect(linux.relativePath('/w', '/w')).toBe('.');
    expect(linux.relativePath('/w', '/x/a.ts')).toBe('/x/a.ts');
    // "/wide" begins with "/w" as text, but the rest, "ide/a.ts", lacks the slash.
    expect(linux.relativePath('/w', '/wide/a.ts')).toBe('/wide/a.ts');
    // The doubled slash fails the quick check and takes the slower way, which strips leading
    // slashes.
    expect(linux.relativePath('/w', '/w//src/a.ts')).toBe('src/a.ts');
    expect(windows.relativePath('C:\\w', 'C:\\w\\src\\a.ts')).toBe('src/a.ts');
  });

  it('moves what lies in a renamed folder, and nothing that merely begins alike', () => {
    expect(linux.movedPath('/w/src/a.ts', '/w/src', '/w/lib')).toBe('/w/lib/a.ts');
    expect(linux.movedPath('/w/a.txt.bak', '/w/a.txt', '/w/b.txt')).toBe('/w/a.txt.bak');
  });
});
