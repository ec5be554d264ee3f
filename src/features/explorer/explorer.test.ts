import { describe, expect, it, test } from 'vitest';
import { getFileIconKind } from '../../ui/file-icons.ts';
import type { WorkspaceTreeNode } from '../workspace/channels.ts';
import {
  foldersAbove,
  type Tree,
  visibleRows,
  withEntry,
  withoutEntry,
  withRenamedEntry,
} from '../workspace/listing.ts';
import { validateEntryNameValue } from './names.ts';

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

/** "src/ src/a.ts b.ts": a name that ends in a slash is a folder. */
function treeOf(paths: string): Tree {
  const build = (folder: string, below: readonly string[]): WorkspaceTreeNode[] =>
    below
      .filter((path) => /^[^/]+\/?$/.test(path))
      .map((path) => {
        const name = path.replace('/', '');
        const fullPath = `${folder}/${name}`;
        if (!path.endsWith('/')) return { name, fullPath, isDirectory: false };
        const inside = below.filter((other) => other.startsWith(path) && other !== path);
        const children = build(
          fullPath,
          inside.map((other) => other.slice(path.length)),
        );
        return { name, fullPath, isDirectory: true, children };
      });
  return build('/w', paths.split(' '));
}

const shown = (tree: Tree | undefined, ...open: string[]) =>
  tree && visibleRows(tree, new Set(open)).map(({ node }) => node.fullPath.slice(3));

describe('the tree', () => {
  const tree = treeOf('b file10 file2 A Z/ Z/x/ Z/x/deep Z/y');

  it('shows folders first, each with what is in it while it is open', () => {
    expect(shown(tree)).toEqual(['Z', 'A', 'b', 'file10', 'file2']);
    expect(shown(tree, '/w/Z')).toEqual(['Z', 'Z/x', 'Z/y', 'A', 'b', 'file10', 'file2']);
    // a folder that stays open in a closed one shows again with it
    expect(shown(tree, '/w/Z/x')).toEqual(shown(tree));
    expect(visibleRows(tree, new Set(['/w/Z', '/w/Z/x']))[2]).toMatchObject({
      node: { name: 'deep' },
      depth: 2,
      position: 1,
      siblings: 1,
    });
  });

  it('takes in a new entry, unless it does not know the folder above it', () => {
    expect(shown(withEntry(tree, '/w', '/w/Z/new', false), '/w/Z')).toContain('Z/new');
    expect(shown(withEntry(tree, '/w', '/w/new', true))).toEqual(['new', 'Z', 'A', 'b', 'file10', 'file2']);
    expect(withEntry(tree, '/w', '/w/unknown/new', false)).toBeUndefined();
  });

  it('moves what is in a renamed folder, and loses what is deleted', () => {
    const renamed = withRenamedEntry(tree, '/w', '/w/Z', '/w/Y');
    expect(shown(renamed, '/w/Y', '/w/Y/x')?.slice(0, 4)).toEqual(['Y', 'Y/x', 'Y/x/deep', 'Y/y']);
    expect(shown(withoutEntry(tree, '/w', '/w/Z/x'), '/w/Z')?.slice(0, 2)).toEqual(['Z', 'Z/y']);
    expect(withoutEntry(tree, '/w', '/w/gone')).toBeUndefined();
  });

  it('knows the folders on the way to a file', () => {
    expect(foldersAbove('/w', '/w/a/b/c.txt')).toEqual(['/w', '/w/a/b', '/w/a']);
    expect(foldersAbove('/w', '/elsewhere/c.txt')).toEqual(['/w']);
  });
});
