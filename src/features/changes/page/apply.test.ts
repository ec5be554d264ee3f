/** Runs against the host's own file service in a temporary folder, with the page's own documents. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import fc from 'fast-check';
import { afterAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { RequestChannel } from '../../../bridge/channel.ts';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import { fileChannels } from '../../workspace/channels.ts';
import { activeWorkspace, openWorkspace } from '../../workspace/host/active.ts';
import { registerFiles } from '../../workspace/host/file-handlers.ts';
import { isWithin, movedPath } from '../../workspace/paths.ts';
import type { FileActionRecord } from '../actions.ts';
import type { PreviewedChange } from './preview.ts';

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

/** What the user answers in the review dialog. */
const answer = vi.hoisted(() => ({ decide: (_changes: readonly PreviewedChange[]): unknown => undefined }));
vi.mock('./review-dialog.tsx', () => ({
  askWhatToApply: async (changes: readonly PreviewedChange[]) => answer.decide(changes),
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

host.handlers.set('getActiveWorkspace', () => ({ workspace: activeWorkspace() }));

const { applyActions, canUndo, undoLastApply } = await import('./apply.ts');
const { reviewAndApply } = await import('./review.tsx');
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

async function startAfresh() {
  host.before = async () => {};
  while (canUndo.value) await undoLastApply();
  documents.closeFilesOutside('');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  openWorkspace(folder);
  await adoptFolder(folder);
}

beforeEach(startAfresh);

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
    expect([read('a.txt'), read('b.txt'), existsSync(at('n'))]).toEqual(['one two', 'b', false]);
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
      { type: 'write_full_file', path: 'x', content: '\n'.repeat(501) },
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

  it('writes nothing into another folder that was opened meanwhile', async () => {
    const other = join(home, 'other');
    mkdirSync(other, { recursive: true });
    host.before = async (method) => {
      if (method !== 'saveFile') return;
      openWorkspace(other);
      await adoptFolder(other);
    };
    await expect(apply(create('a.txt', 'a'), create('b.txt', 'b'))).rejects.toThrow();
    expect(readdirSync(other)).toEqual([]);
    await expect(applyActions([create('a.txt', 'a')], { ...OPTIONS, folder })).rejects.toThrow(
      'The folder of this change is no longer open.',
    );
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

describe('a review', () => {
  const review = (...actions: FileActionRecord[]) =>
    reviewAndApply(actions, { ...OPTIONS, applyInferred: false });
  const seen = vi.fn();
  const decide = (decision: unknown) => {
    answer.decide = (changes) => {
      seen(changes.map(({ plus, minus, problem }) => problem || `+${plus} -${minus}`));
      return decision;
    };
  };
  beforeEach(() => seen.mockClear());

  it('writes the chosen hunks alone, each where it belongs', async () => {
    write('a.txt', '1\n2\n3\n4\n');
    const line = (number: number, new_text: string) => ({
      range: { start_line: number, end_line: number },
      new_text,
    });
    // The second counts lines as the first leaves them.
    const edits = [line(1, 'one\nand a half'), line(4, 'three'), { old_text: 'nine', new_text: '9' }];
    decide(new Set([1]));
    await review({ type: 'apply_edit', file: 'a.txt', edits });
    expect(seen).toHaveBeenCalledWith(['+2 -1', '+1 -1', expect.stringMatching(/Could not find/)]);
    expect(read('a.txt')).toBe('1\n2\nthree\n4\n');
  });

  it('shows the changes of a file over the text of its tab', async () => {
    write('a.txt', 'saved');
    (await open('a.txt')).replace('typed');
    decide('all');
    await review(edit('a.txt', 'typed', 'edited'));
    expect(seen).toHaveBeenCalledWith(['+1 -1']);
    expect(read('a.txt')).toBe('edited');
  });

  it.each<[string, FileActionRecord[], string, number]>([
    [
      'writes new files without a question',
      [create('b', 'b'), create('n/c', 'c')],
      'Applied 2 file changes',
      0,
    ],
    ['asks before it writes over a file', [create('b', 'b'), create('a', 'x')], 'Apply cancelled', 1],
    [
      'has nothing to ask without changes',
      [],
      'No structured code actions found. Ask in Agent mode or include target files.',
      0,
    ],
  ])('%s', async (_name, actions, status, questions) => {
    write('a', 'mine');
    decide(undefined);
    await review(...actions);
    expect(statusText.value).toBe(status);
    expect(seen).toHaveBeenCalledTimes(questions);
    expect(read('a')).toBe('mine');
  });
});

/**
 * The user's last version of each file, whatever the agent did to it since. A version counts once the user has
 * written, typed or moved it, until the user replaces, moves or deletes it.
 */
test('no sequence of changes and undos loses what the user wrote', async () => {
  const PATHS = ['a.txt', 'b.txt', 'dir/c.txt', 'dir', 'logo.png'];
  const path = fc.constantFrom(...PATHS);
  const action = fc.record({
    type: fc.constantFrom('create_file', 'write_full_file', 'apply_edit', 'delete_file'),
    path,
  });
  const step = fc.oneof(
    fc.record({ user: fc.constantFrom('write', 'picture', 'type', 'save', 'delete'), path }),
    fc.record({ user: fc.constant('rename'), path, to: path }),
    fc.record({
      agent: fc.array(action, { minLength: 1, maxLength: 3 }),
      /** The user types in this file when the host is asked for the nth time. */
      typing: fc.option(fc.record({ path, call: fc.nat(12) }), { nil: undefined }),
    }),
    fc.constant('undo' as const),
  );

  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 24 }), async (steps) => {
      await startAfresh();
      const mine = new Map<string, string>();
      let versions = 0;
      const next = (who: string) => `${who} ${++versions}\nsecond line\n`;
      const bytes = (name: string) => readFileSync(at(name), 'latin1');
      const isFile = (name: string) => existsSync(at(name)) && statSync(at(name)).isFile();
      const forget = (name: string) => {
        for (const known of mine.keys()) if (isWithin(name, known)) mine.delete(known);
      };
      /** A file of the user's in a folder settles that no file of theirs stands in the folder's place. */
      const keep = (name: string, text: string) => {
        mine.set(name, text);
        for (const known of mine.keys()) if (known !== name && isWithin(known, name)) mine.delete(known);
      };
      const type = (name: string) => {
        const tab = documents.documentAt(at(name));
        if (!tab) return;
        tab.replace(next('typed'));
        keep(name, tab.read());
      };

      const asUser = async (what: string, name: string, to = '') => {
        const tab = documents.documentAt(at(name));
        switch (what) {
          case 'write':
          case 'picture': {
            // Another program writes; a tab without edits follows.
            if (tab?.isDirty || (existsSync(at(name)) && !isFile(name)) || isFile(dirname(name))) return;
            const text = what === 'write' ? next('user') : `${next('picture')}\xff`;
            write(name, Buffer.from(text, 'latin1'));
            keep(name, text);
            if (tab && what === 'write')
              await documents.openFileByPath(at(name), undefined, { forceReload: true });
            else if (tab) await documents.closeDocument(tab);
            return;
          }
          case 'type':
            if (!tab && isFile(name)) await documents.openFileByPath(at(name));
            return type(name);
          case 'save':
            return void (await documents.saveFileByPath(at(name)));
          case 'delete':
            if (!existsSync(at(name))) return;
            for (const open of documents.documentsUnder(at(name))) {
              open.markSaved(open.snapshot());
              await documents.closeDocument(open);
            }
            rmSync(at(name), { recursive: true, force: true });
            return forget(name);
          case 'rename':
            if (
              !existsSync(at(name)) ||
              existsSync(at(to)) ||
              isWithin(name, to) ||
              !existsSync(dirname(at(to)))
            )
              return;
            if (!statSync(dirname(at(to))).isDirectory() || documents.documentAt(at(to))) return;
            renameSync(at(name), at(to));
            documents.repointOpenTabsAfterRename(at(name), at(to));
            for (const [known, text] of [...mine].filter(([known]) => isWithin(name, known))) {
              mine.delete(known);
              mine.set(movedPath(known, name, to), text);
            }
        }
      };

      let batches = 0;
      for (const step of steps) {
        if (step === 'undo') await undoLastApply();
        else if ('user' in step) await asUser(step.user, step.path, 'to' in step ? step.to : undefined);
        else if (++batches <= 8) {
          let calls = 0;
          host.before = async () => {
            if (step.typing && calls++ === step.typing.call) type(step.typing.path);
          };
          const range = { start_line: 1, end_line: 1 };
          const actions = step.agent.map(({ type, path }) => {
            const text = next('agent');
            return {
              type,
              path,
              file: path,
              content: text,
              edits: [{ range, new_text: text.split('\n')[0]! }],
            };
          });
          await apply(...actions).catch(() => {});
          host.before = async () => {};
        }
      }
      while (canUndo.value) {
        const { refused } = await undoLastApply();
        expect(refused).toEqual([]);
      }
      for (const [name, text] of mine) {
        const tab = documents.documentAt(at(name));
        const found = tab?.isDirty ? tab.read() : isFile(name) ? bytes(name) : undefined;
        expect([name, found]).toEqual([name, text]);
      }
    }),
    { numRuns: 150 },
  );
}, 60_000);
