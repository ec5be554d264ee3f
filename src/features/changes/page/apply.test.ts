/** Runs against the host's own file service, in a temporary folder, with the page's real documents. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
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
});
