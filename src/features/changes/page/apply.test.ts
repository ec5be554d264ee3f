/** Runs against the host's own file service in a temporary folder, with the page's own documents. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { RequestChannel } from '../../../bridge/channel.ts';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import { fileChannels } from '../../workspace/channels.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { registerFiles } from '../../workspace/host/files.ts';
import type { FileActionRecord } from '../actions.ts';

const host = vi.hoisted(() => ({
  handlers: new Map<string, (payload: unknown, from: unknown) => unknown>(),
  /** Runs before the host does what it is asked. */
  before: async (_method: string, _payload: unknown) => {},
}));

vi.mock('../../../bridge/page/bridge.ts', () => ({
  desktopIDE: new Proxy(
    {},
    {
      get: (_, method: string) => async (payload: unknown) => {
        if (method.startsWith('on')) return () => {};
        await host.before(method, payload);
        try {
          return { ok: true, ...((await host.handlers.get(method)!(payload, {})) as object) };
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          return { ...error.fields, ok: false, message: error.message };
        }
      },
    },
  ),
}));

const home = realpathSync(mkdtempSync(join(tmpdir(), 'changes-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

const methods = new Map(Object.entries(fileChannels).map(([method, { name }]) => [name, method]));
registerFiles({
  bridge: {
    handle: (channel: RequestChannel<unknown, object>, handler: never) =>
      host.handlers.set(methods.get(channel.name)!, handler),
  } as unknown as Bridge,
  userData: openUserData(join(home, 'user-data')),
});

const { applyActions, canUndo, undoLastApply } = await import('./apply.ts');
const documents = await import('../../editor/page/documents.ts');
const { adoptFolder } = await import('../../workspace/page/folder.ts');
const { statusText } = await import('../../status/page/status.ts');

const folder = join(home, 'w');
const at = (path: string) => join(folder, path);
const write = (path: string, data: string | Uint8Array) => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), data);
};
const read = (path: string) => (existsSync(at(path)) ? readFileSync(at(path), 'utf8') : undefined);

const OPTIONS = { gate: { mode: 'agent' }, prompt: 'change it', scope: null } as const;
const apply = (...actions: FileActionRecord[]) => applyActions(actions, OPTIONS);
const edit = (file: string, old_text: string, new_text: string) => ({
  type: 'apply_edit',
  file,
  old_text,
  new_text,
});
const create = (path: string, content: string) => ({ type: 'create_file', path, content });
const remove = (path: string) => ({ type: 'delete_file', path });

const open = async (path: string) => (await documents.openFileByPath(at(path)))!;
const link = (path: string, target: string) => symlinkSync(join(home, target), at(path));
const PICTURE = new Uint8Array([137, 80, 78, 71, 255]);
/** Every file below the temporary home, with its bytes. */
const snapshot = () =>
  readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .map((path) => [path, readFileSync(path, 'hex')]);

beforeEach(async () => {
  host.before = async () => {};
  while (canUndo.value) await undoLastApply();
  documents.closeFilesOutside('');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  openWorkspace(folder);
  await adoptFolder(folder);
});

describe('a batch', () => {
  it('is taken back as a whole, each file to its first text', async () => {
    write('a.txt', 'one two');
    write('b.txt', 'b');
    const result = await apply(
      edit('a.txt', 'one', '1'),
      edit('a.txt', 'two', '2'),
      create('n/c.txt', 'c'),
      remove('b.txt'),
    );
    expect(result).toMatchObject({
      ok: true,
      applied: 3,
      changedPaths: ['a.txt', 'n/c.txt', 'b.txt'].map(at),
    });
    expect([read('a.txt'), read('b.txt'), read('n/c.txt')]).toEqual(['1 2', undefined, 'c']);
    await undoLastApply();
    expect([read('a.txt'), read('b.txt'), read('n/c.txt')]).toEqual(['one two', 'b', undefined]);
    expect(statusText.value).toBe('Undid last AI apply (3 files)');
    expect(canUndo.value).toBe(false);
  });

  it('starts from what is typed in a tab, and undo goes back to that', async () => {
    write('a.txt', 'saved');
    const tab = await open('a.txt');
    tab.replace('typed, not saved');
    await apply(edit('a.txt', 'typed', 'edited'));
    expect([read('a.txt'), tab.read(), tab.isDirty]).toEqual([
      'edited, not saved',
      'edited, not saved',
      false,
    ]);
    await undoLastApply();
    expect([read('a.txt'), tab.read()]).toEqual(['typed, not saved', 'typed, not saved']);
  });

  it('takes in what is typed while it writes', async () => {
    write('a.txt', 'one two');
    const tab = await open('a.txt');
    host.before = async (method) => {
      if (method !== 'saveFile') return;
      host.before = async () => {};
      tab.replace('one two three');
    };
    await apply(edit('a.txt', 'one', '1'));
    expect([read('a.txt'), tab.read()]).toEqual(['1 two three', '1 two three']);
    await undoLastApply();
    expect(read('a.txt')).toBe('one two three');
  });

  it.each<[string, () => void, FileActionRecord, RegExp]>([
    ['delete a picture', () => write('x', PICTURE), remove('x'), /bring back only a text file/],
    ['delete a folder', () => write('x/a.txt', 'a'), remove('x'), /bring back only a text file/],
    ['write over a picture', () => write('x', PICTURE), create('x', 'text'), /not a UTF-8 text file/],
    ['delete through a link', () => link('x', 'w/real'), remove('x'), /is a link/],
    [
      'write through a link that leads out',
      () => link('x', 'out'),
      create('x', 't'),
      /outside active workspace/,
    ],
    ['write out of the folder', () => {}, create('/etc/x', 'text'), /./],
    [
      'rewrite 501 lines',
      () => {},
      { type: 'write_full_file', path: 'x', content: '\n'.repeat(500) },
      /500 lines/,
    ],
    ['edit what is not there', () => write('x', 'a'), edit('x', 'b', 'c'), /Could not find/],
    ['edit without a change', () => write('x', 'a'), edit('x', 'a', 'a'), /produced no file changes/],
    ['change no file at all', () => {}, create(' ', 'text'), /Invalid AI file path for create_file action/],
  ])('refuses to %s', async (_name, prepare, action, reason) => {
    write('real', 'real');
    writeFileSync(join(home, 'out'), 'outside');
    prepare();
    const before = snapshot();
    await expect(apply(action)).rejects.toThrow(reason);
    expect(snapshot()).toEqual(before);
    expect(canUndo.value).toBe(false);
  });

  it('keeps both texts when a file was changed under unsaved edits', async () => {
    write('a.txt', 'saved');
    const tab = await open('a.txt');
    tab.replace('typed');
    write('a.txt', 'from elsewhere');
    await expect(apply(create('a.txt', 'agent'))).rejects.toThrow(/another program has changed/);
    expect([read('a.txt'), tab.read()]).toEqual(['from elsewhere', 'typed']);
  });

  it('can be undone as far as it came when a later action has no path', async () => {
    write('a.txt', 'a');
    await expect(apply(create('a.txt', 'b'), remove(''))).rejects.toThrow(/Invalid AI file path/);
    await undoLastApply();
    expect(read('a.txt')).toBe('a');
  });

  it('names what failed beside what was done, and what it left alone', async () => {
    write('index.html', 'mine');
    const stub = { ...create('index.html', 'stub'), meta: { inferred: true, source: 'plan_stub' } };
    const result = await apply(
      stub,
      create('.env', 'KEY=1'),
      edit('gone.txt', 'a', 'b'),
      create('b.txt', 'b'),
    );
    expect(result.changedPaths).toEqual([at('b.txt')]);
    expect(result.kept.map(({ path }) => path)).toEqual(['index.html', '.env']);
    expect(result.failed).toEqual([{ path: 'gone.txt', message: '"gone.txt" no longer exists.' }]);
    expect([read('index.html'), read('.env')]).toEqual(['mine', undefined]);
  });

  it('changes only what the mode and the scope allow', async () => {
    const scope = { active: true, paths: ['a.txt'], reason: 'create_only_targets' } as const;
    const actions = [create('a.txt', 'a'), create('b.txt', 'b')];
    const blocked = await applyActions(actions, { ...OPTIONS, gate: { mode: 'ask' } });
    expect(blocked).toMatchObject({ ok: false, blocked: true, message: expect.stringMatching(/^Ask mode/) });
    await applyActions(actions, { ...OPTIONS, scope: { ...scope, paths: [...scope.paths] } });
    expect([read('a.txt'), read('b.txt')]).toEqual(['a', undefined]);
  });

  it('waits for the one before, so that both find the files as they are', async () => {
    write('a.txt', '0');
    const steps = [edit('a.txt', '0', '1'), edit('a.txt', '1', '2')].map((action) => apply(action));
    await Promise.all([...steps, undoLastApply()]);
    expect(read('a.txt')).toBe('1');
  });
});

describe('an undo', () => {
  it('keeps what was changed since, and counts only what it restored', async () => {
    for (const name of ['a', 'b', 'c', 'd']) write(name, name);
    await apply(...['a', 'b', 'c', 'd'].map((name) => create(name, 'agent')));
    write('b', 'mine');
    (await open('c')).replace('typed');
    rmSync(at('d'));
    expect(await undoLastApply()).toEqual({
      restored: [at('a')],
      kept: ['b', 'c', 'd'].map(at),
      refused: [],
    });
    expect(['a', 'b', 'c', 'd'].map(read)).toEqual(['a', 'mine', 'agent', undefined]);
    expect(statusText.value).toBe('Undid last AI apply (1 file); changed since and kept: b, c, d');
    expect(canUndo.value).toBe(false);
  });

  it('tries again later what the host refuses', async () => {
    write('a.txt', 'mine');
    await apply(create('a.txt', 'agent'));
    const other = join(home, 'other');
    mkdirSync(other, { recursive: true });
    openWorkspace(other);
    expect(await undoLastApply()).toMatchObject({ restored: [], refused: [{ path: at('a.txt') }] });
    openWorkspace(folder);
    await undoLastApply();
    expect([read('a.txt'), canUndo.value]).toEqual(['mine', false]);
  });

  it('reaches eight batches back', async () => {
    write('a.txt', '0');
    for (let step = 1; step <= 9; step++) await apply(create('a.txt', String(step)));
    for (let step = 1; step <= 8; step++) await undoLastApply();
    expect(read('a.txt')).toBe('1');
    await undoLastApply();
    expect(statusText.value).toBe('Nothing to undo');
  });
});
