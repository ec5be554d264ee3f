import { spawnSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { WorkspaceTreeNode } from '../channels.ts';
import { type FolderFiles, followFolder } from './folder-files.ts';

const limit = vi.hoisted(() => ({ isReached: false }));
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>();
  const watch = (...question: Parameters<typeof fs.watch>) => {
    if (limit.isReached) throw Object.assign(new Error('No more watches'), { code: 'ENOSPC' });
    return fs.watch(...question);
  };
  return { ...fs, watch };
});

/** A folder that is not there for the moment in which it is read. */
const missing = vi.hoisted(() => ({ path: '' }));
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>();
  const readdir = async (path: string, how: { withFileTypes: true }) => {
    if (path !== missing.path) return fs.readdir(path, how);
    missing.path = '';
    throw Object.assign(new Error('Gone'), { code: 'ENOENT' });
  };
  return { ...fs, readdir };
});

const home = realpathSync(mkdtempSync(join(tmpdir(), 'folder-files-')));
afterAll(() => rmSync(home, { recursive: true }));

let folders = 0;
let root: string;
let files: FolderFiles;
const told = { folders: new Set<string>(), listings: new Set<string>() };
const at = (path: string) => join(root, path);
const write = (path: string) => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), path);
};

/** "src[a.ts lib[b.ts]]" */
const drawn = (nodes: readonly WorkspaceTreeNode[]): string =>
  nodes.map(({ name, children }) => (children ? `${name}[${drawn(children)}]` : name)).join(' ');
const tree = async () => drawn((await files.tree(root)).tree);
const shortened = (paths: Iterable<string>) =>
  [...paths].map((path) => path.slice(root.length + 1) || '.').sort();

beforeEach(() => {
  root = join(home, `w${++folders}`);
  mkdirSync(root);
});
afterEach(() => files.close());

// One watch hears everything on some systems, on others each folder has its own.
describe.each([false, true])('a folder that is followed, with one watch: %s', (hearsBelow) => {
  const follow = async () => {
    files = followFolder(
      root,
      (change) => {
        for (const folder of change.folders) told.folders.add(folder);
        for (const folder of change.listings) told.listings.add(folder);
      },
      hearsBelow,
    );
    await files.tree(root);
    told.folders.clear();
    told.listings.clear();
  };

  it('keeps its list true, at any depth, and tells where something changed', async () => {
    for (const path of ['b', 'A', 'file10', 'file2', 'z/y', '.git/x', '1/2/3/4/5/6/7/8/9/10/11/deep'])
      write(path);
    await follow();
    expect(await tree()).toBe('1[2[3[4[5[6[7[8[9[10[11[deep]]]]]]]]]]] z[y] A b file2 file10');

    writeFileSync(at('z/y'), 'other');
    await expect.poll(() => shortened(told.folders)).toEqual(['z']);
    expect([...told.listings]).toEqual([]);

    write('1/2/new/er/file');
    rmSync(at('1/2/3'), { recursive: true });
    renameSync(at('z'), at('y'));
    await expect.poll(tree).toBe('1[2[new[er[file]]]] y[y] A b file2 file10');
    expect(shortened(told.listings)).toEqual(expect.arrayContaining(['.', '1/2', '1/2/3', 'z']));
    // what came along with its folder may be open still, from when it was there before
    await expect.poll(() => shortened(told.folders)).toContain('1/2/new/er');
    // the folder with the new name is followed too
    write('y/x');
    await expect.poll(tree).toContain('y[x y]');
  });

  it('has a folder again that was gone for a moment, as when another branch comes', async () => {
    write('src/lib/a');
    await follow();
    missing.path = at('src/lib');
    write('src/lib/b');
    await expect.poll(() => missing.path).toBe('');
    write('src/c');
    await expect.poll(tree).toBe('src[lib[a b] c]');
  });

  it('has gone, and is back', async () => {
    write('a/b');
    await follow();
    renameSync(root, `${root}-moved`);
    await expect.poll(() => shortened(told.listings)).toEqual(['.', 'a']);
    await expect(files.list(root)).rejects.toThrow('ENOENT');
    told.listings.clear();
    write('c/d');
    await expect.poll(() => shortened(told.listings)).toContain('.');
    write('c/e');
    await expect.poll(tree).toBe('c[d e]');
  });

  it('tells of folders in no list once they were opened', async () => {
    write('node_modules/a/index.js');
    write('venv/pyvenv.cfg');
    write('venv/bin/python');
    write('venv/shop/a.py');
    mkdirSync(join(home, `elsewhere${folders}`));
    symlinkSync(join(home, `elsewhere${folders}`), at('link'));
    symlinkSync(root, at('loop'));
    await follow();
    expect(await tree()).toBe('link[] loop[] node_modules[] venv[bin[] shop[a.py] pyvenv.cfg]');
    write('node_modules/a/before.js');
    expect(await files.list(at('node_modules/a'))).toHaveLength(2);
    expect(await files.list(at('link'))).toEqual([]);
    expect(await files.list(at('loop/loop'))).toHaveLength(4);
    write('node_modules/a/after.js');
    write('link/new');
    await expect.poll(() => shortened(told.listings)).toEqual(['link', 'node_modules/a']);
    expect(await tree()).toBe('link[] loop[] node_modules[] venv[bin[] shop[a.py] pyvenv.cfg]');
  });

  it('takes ten thousand changes in a few pieces', async () => {
    await follow();
    const script = 'for d in $(seq 100); do mkdir $d; touch $d/f$(seq -s " $d/f" 100); done';
    let pieces = 0;
    files.close();
    files = followFolder(root, () => pieces++, hearsBelow);
    await files.tree(root);
    expect(spawnSync('bash', ['-c', script], { cwd: root }).status).toBe(0);
    const names = async () => (await files.tree(root)).tree.flatMap(({ children = [] }) => children);
    await expect.poll(names).toHaveLength(10_000);
    expect(pieces).toBeLessThan(20);
  });

  it('reads again when asked to where the system tells nothing', async () => {
    write('a/b');
    await follow();
    expect(files.readUnheard()).toBe(false);
    files.close();
    limit.isReached = true;
    await follow();
    write('a/c');
    expect(files.readUnheard()).toBe(true);
    await expect.poll(() => shortened(told.listings)).toEqual(['a']);
    expect(await tree()).toBe('a[b c]');
    limit.isReached = false;
  });
});

it('what lies further down is listed also beside a folder with very many files', async () => {
  for (let number = 0; number < 100_000; number++) write(`data/${number}`);
  write('one/two/three/a.ts');
  files = followFolder(root, () => {});
  const { tree, isCut } = await files.tree(root, 120_000);
  expect(drawn(tree)).toBe('data[] one[two[three[a.ts]]]');
  expect(isCut).toBe(true);
});
