/*
 * Checks the explorer's rules on plain values, without a page: the icon for a name, which names
 * may be entered, and which rows the tree shows. The tree tests write a folder as one string,
 * which `listingsOf` turns into sorted listings by folder; `visibleRows` then walks these with the
 * set of open folders. Paths are absolute below `/w`, and the expectations drop that part.
 */
import { describe, expect, it, test } from 'vitest';
import { getFileIconKind } from '../../ui/file-icons.ts';
import type { FolderEntry } from '../workspace/channels.ts';
import { basename, dirname } from '../workspace/paths.ts';
import { newNameOf, stemLength, validateEntryNameValue } from './names.ts';
import { foldersAbove, inOrder, type Listings, visibleRows } from './rows.ts';

// Several names fit more than one rule, and the case shows which wins: "k8s-deploy.yaml" goes by
// its extension, "k8s-notes.txt" by its beginning.
test.each(
  Object.entries({
    'Package.json': 'node',
    Dockerfile: 'docker',
    'api.dockerfile': 'docker',
    '.env.production': 'env',
    'composer.lock': 'laravel',
    'Gemfile.lock': 'gem',
    'site.playbook.yml': 'ansible',
    'main.tf.json': 'terraform',
    'deps.lock.json': 'lock',
    'k8s-deploy.yaml': 'yaml',
    'k8s-notes.txt': 'kubernetes',
    'App.tsx': 'react',
    'util.mjs': 'js',
    'logo.svg': 'xml',
    README: 'generic',
    'notes.markdown': 'md',
    'rb.conf': 'config',
    'model.rb': 'rails',
    'main.h': 'cpp',
    'main.c': 'c',
  }),
)('%s has the icon of %s', (name, kind) => {
  expect(getFileIconKind(name)).toBe(kind);
});

// To create takes a path, to rename a single name: so "a\b" passes in the one mode and fails in
// the other.
test.each([
  ['..', 'create', 'Name cannot be . or ..'],
  ['a/../b', 'create', 'Path cannot include . or .. segments.'],
  ['/etc/x', 'create', 'Use a name relative to this folder, not an absolute path.'],
  ['C:\\x', 'create', 'Use a name relative to this folder, not an absolute path.'],
  ['docs/COM1', 'create', 'That reserved name is not allowed.'],
  ['con.txt', 'create', ''],
  ['notes/', 'create', 'File name cannot end with /.'],
  ['a\\b', 'create', ''],
  ['a\\b', 'rename', 'Name cannot contain / or \\.'],
  ['  ', 'rename', 'Name is required.'],
] as const)('the name %j to %s: "%s"', (name, mode, message) => {
  expect(validateEntryNameValue(name, { kind: 'file', mode })).toBe(message);
});

test('to rename a file, what stands before its extension is selected', () => {
  const stems = ['notes.txt', 'a.test.ts', '.env', '.env.local', 'README'].map((name) =>
    name.slice(0, stemLength(name)),
  );
  expect(stems).toEqual(['notes', 'a.test', '.env', '.env', 'README']);
});

// An extension typed twice is cut to one only if the old name did not have it twice as well.
// Without an extension nothing counts as doubled.
test.each([
  ['where.py', 'prefix.py.py', 'prefix.py'],
  ['where.py', 'prefix.py', 'prefix.py'],
  ['a.test.ts', 'b.test.ts', 'b.test.ts'],
  ['old.py.py', 'new.py.py', 'new.py.py'],
  ['README', 'READMEREADME', 'READMEREADME'],
])('%s that becomes %s is called %s', (oldName, typed, name) => {
  expect(newNameOf(typed, oldName)).toBe(name);
});

/** Everything below `/w`: "src/ src/a.ts b.ts"; a name that ends in a slash is a folder. */
function listingsOf(paths: string): Listings {
  const listings = new Map<string, FolderEntry[]>([['/w', []]]);
  for (const path of paths.split(' ')) {
    // The slash at the end goes, so that a folder's key equals the `fullPath` in its entry.
    const fullPath = `/w/${path}`.replace(/\/$/, '');
    const isDirectory = path.endsWith('/');
    if (isDirectory) listings.set(fullPath, []);
    // A folder has to be named before what is in it, or there is no list to push to.
    listings.get(dirname(fullPath))!.push({ name: basename(fullPath), fullPath, isDirectory });
  }
  return new Map([...listings].map(([folder, entries]) => [folder, inOrder(entries)]));
}

describe('the tree', () => {
  const listings = listingsOf('b file10 file2 A Z/ Z/x/ Z/x/deep Z/y');
  // `slice(3)` takes off "/w/".
  const shown = (...open: string[]) =>
    visibleRows('/w', listings, new Set(open)).map(({ fullPath }) => fullPath.slice(3));

  it('shows folders first, each with what is in it while it is open', () => {
    // Digits are compared as characters, so "file10" comes before "file2".
    expect(shown('/w')).toEqual(['Z', 'A', 'b', 'file10', 'file2']);
    expect(shown('/w', '/w/Z')).toEqual(['Z', 'Z/x', 'Z/y', 'A', 'b', 'file10', 'file2']);
    // a folder that stays open in a closed one shows again with it
    expect(shown('/w', '/w/Z/x')).toEqual(shown('/w'));
    // The root must be open too: while it is closed, nothing below it shows.
    expect(shown('/w/Z')).toEqual([]);
    // Row 2 follows "Z" at depth 0 and "Z/x" at depth 1. `position` counts from one, and
    // `siblings` includes the row itself.
    expect(visibleRows('/w', listings, new Set(['/w', '/w/Z', '/w/Z/x']))[2]).toMatchObject({
      name: 'deep',
      depth: 2,
      position: 1,
      siblings: 1,
    });
  });

  it('knows the folders on the way to a file', () => {
    // The root comes first, then the folders from the nearest one upwards; for a path outside, the
    // root alone is left.
    expect(foldersAbove('/w', '/w/a/b/c.txt')).toEqual(['/w', '/w/a/b', '/w/a']);
    expect(foldersAbove('/w', '/elsewhere/c.txt')).toEqual(['/w']);
  });
});
