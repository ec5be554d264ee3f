import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { normalizeGuardPath, openUserData } from '../../userdata/host/userdata.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { type DraftSnapshot, findMonacoDraftEntry } from '../drafts.ts';
import { type Drafts, registerDrafts } from './drafts.ts';

let home: string;
let drafts: Drafts;
const handlers: Record<string, (payload?: object, from?: PageWindow) => unknown> = {};
const sync = (files: object, from?: PageWindow) => handlers['ide:monaco-drafts-sync']!(files, from);
const kept = () => (handlers['ide:monaco-drafts-load']!() as { snapshot: DraftSnapshot }).snapshot;

beforeEach(() => {
  home = normalizeGuardPath(mkdtempSync(join(tmpdir(), 'drafts-')));
  for (const folder of ['one', 'two']) mkdirSync(join(home, folder));
  start();
  openWorkspace(join(home, 'one'));
});
afterEach(() => rmSync(home, { recursive: true }));

function start(): void {
  const bridge = {
    handle: ({ name }: { name: string }, run: (payload?: object, from?: PageWindow) => unknown) => {
      handlers[name] = run;
    },
  };
  drafts = registerDrafts({
    bridge: bridge as unknown as Bridge,
    userData: openUserData(join(home, 'userdata')),
  });
}

test('text goes under the folder that holds its file, also after switches; none outside', () => {
  const [before, now] = [join(home, 'one/a.txt'), join(home, 'two/b.txt')];
  openWorkspace(join(home, 'two'));
  sync({
    [before]: { value: 'old', savedMs: 5 },
    [now]: { value: 'new' },
    '/elsewhere/c.txt': { value: 'c' },
  });
  expect(Object.keys(kept())).toEqual([now]);
  openWorkspace(join(home, 'one'));
  expect(kept()).toEqual({ [before]: { lang: '', value: 'old', savedMs: 5 } });
});

test('a blank text and a saved file drop the draft', () => {
  const [a, b] = [join(home, 'one/a.txt'), join(home, 'one/b.txt')];
  sync({ [a]: { value: 'a' }, [b]: { value: 'b' } });
  sync({ [a]: { value: ' \n' } });
  expect(Object.keys(kept())).toEqual([b]);
  drafts.remove(b);
  expect(kept()).toEqual({});
});

test('a file reached through a link is found by its real path', () => {
  writeFileSync(join(home, 'one/a.txt'), '');
  symlinkSync(join(home, 'one/a.txt'), join(home, 'one/link.txt'));
  sync({ [join(home, 'one/link.txt')]: { value: 'typed' } });
  const entry = findMonacoDraftEntry(kept(), join(home, 'one/a.txt'), join(home, 'one/link.txt'));
  expect(entry?.value).toBe('typed');
});

test('untitled texts pass to the next window once theirs has gone, also after a new start', () => {
  const openWindow = () => ({ isOpen: true }) as { isOpen: boolean } & PageWindow;
  const take = (from: PageWindow) =>
    Object.keys((handlers['ide:take-untitled-drafts']!(undefined, from) as { drafts: object }).drafts);
  const [first, second] = [openWindow(), openWindow()];
  sync({ 'untitled://1': { value: 'an idea' }, 'untitled://2': { value: 'saved' } }, first);
  sync({ 'untitled://2': { value: '' } }, first);
  expect(take(second)).toEqual([]);
  first.isOpen = false;
  expect(take(second)).toEqual(['untitled://1']);
  expect(take(openWindow())).toEqual([]);
  start();
  expect(take(openWindow())).toEqual(['untitled://1']);
  expect(kept()).toEqual({});
});

test('a damaged drafts file counts as empty', () => {
  sync({ [join(home, 'one/a.txt')]: { value: 'a' } });
  const file = join(
    openUserData(join(home, 'userdata')).workspaceFolder(join(home, 'one')),
    'drafts/monaco_tabs.json',
  );
  expect(JSON.parse(readFileSync(file, 'utf8')).version).toBe(1);
  writeFileSync(file, '{"files": [');
  expect(kept()).toEqual({});
});
