/** Some of the everyday turns, with the real host and files on disk. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { readTurns, type Turn } from '../../../../test/turns.ts';
import type { FileActionRecord } from '../../changes/actions.ts';
import { workspaceChannels } from '../../workspace/channels.ts';

vi.mock('../../changes/page/review-dialog.tsx', () => ({ askWhatToApply: async () => 'all' }));

/** So that one more file has no room. */
const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('../../userdata/host/atomic-write.ts', async (importOriginal) => {
  const real = await importOriginal<typeof import('../../userdata/host/atomic-write.ts')>();
  return {
    ...real,
    rewriteFile(path: string, bytes: Buffer) {
      if (disk.isFull && path.endsWith('b.txt')) throw Object.assign(new Error(), { code: 'ENOSPC' });
      real.rewriteFile(path, bytes);
    },
  };
});

/** Each so many turns; all of them take a quarter of a minute. */
const EVERY = 12;

const load = async () => ({
  ...(await import('./run.ts')),
  ...(await import('./changes.ts')),
  ...(await import('./recover.ts')),
  ...(await import('../../composer/page/composer.ts')),
  ...(await import('../../preferences/page/settings.ts')),
  ...(await import('../../workspace/page/folder.ts')),
});

test('without a folder nothing is written, into whichever one is picked', async () => {
  const host = await openHost({ files: { 'w/README.md': 'mine' } });
  const folderPath = join(host.home.folder, 'w');
  const page = await host.openWindow(load);
  host.bridge.handle(workspaceChannels.pickWorkspace, async () => {
    await page.desktopIDE.openWorkspace({ folderPath });
    return { folderPath };
  });
  const run = new page.Run({ prompt: 'fix it', mode: 'agent', errand: page.beginErrand('fix it') });
  run.begin();
  run.end('finished');
  await page.landChanges(run, [{ type: 'create_file', path: 'README.md', content: 'sly' }]);
  expect(readFileSync(join(folderPath, 'README.md'), 'utf8')).toBe('mine');
  expect(run.turn.proposals.peek()[0]?.files).toHaveLength(1);
});

test('what a full disk has kept out can be written once there is room', async () => {
  const host = await openHost({ files: { 'w/a.txt': 'old\n' } });
  const folderPath = join(host.home.folder, 'w');
  const page = await host.openWindow(load);
  await page.desktopIDE.openWorkspace({ folderPath });
  await page.adoptFolder(folderPath);
  await page.changeSettings({ aiAutoApplyActions: true });
  disk.isFull = true;
  const prompt = 'change a.txt and b.txt';
  const run = new page.Run({ prompt, mode: 'agent', errand: page.beginErrand(prompt) });
  run.begin();
  run.end('finished');
  const actions = ['a.txt', 'b.txt'].map((path) => ({ type: 'write_full_file', path, content: 'new\n' }));
  await page.landChanges(run, actions as FileActionRecord[]);
  const said = () => run.turn.facts.peek()?.text;
  run.turn.isLive.value = false;
  const full = 'Changed 1 file · 1 file to review · no commands run · b.txt not changed: The disk is full';
  expect(said()).toBe(full);
  await page.reviewChanges(run);
  expect(said()).toBe(full);
  disk.isFull = false;
  await page.reviewChanges(run);
  expect(said()).toBe('Changed 2 files · no commands run');
  expect(readFileSync(join(folderPath, 'b.txt'), 'utf8')).toBe('new\n');
});

test('a whole text that comes beside an edit of its file brings that edit, too', async () => {
  const host = await openHost({ files: { 'w/a.html': '<h1>Yoga</h1>\n' } });
  const folderPath = join(host.home.folder, 'w');
  const page = await host.openWindow(load);
  await page.desktopIDE.openWorkspace({ folderPath });
  await page.adoptFolder(folderPath);
  await page.changeSettings({ aiAutoApplyActions: true });
  const run = new page.Run({ prompt: 'add times', mode: 'agent', errand: page.beginErrand('add times') });
  run.begin();
  const edits = [{ old_text: '</h1>', new_text: '</h1>\n<p>at 7</p>' }];
  const content = '<h1>Yoga</h1>\n<p>at 7</p>\n<p>at 9</p>\n';
  const changes = await run.rooted([
    { type: 'apply_edit', path: 'a.html', edits },
    { type: 'write_full_file', path: 'a.html', content },
  ]);
  run.end('finished');
  await page.landChanges(run, changes);
  expect(readFileSync(join(folderPath, 'a.html'), 'utf8')).toBe(content);
});

test('what is decided about changes is what happens to the files', async () => {
  const host = await openHost();
  const page = await host.openWindow(load);
  await page.changeSettings({ aiAutoApplyActions: true });

  async function play({ prompt, earlier, mode, files, actions, reply }: Turn, folderPath: string) {
    for (const path of files) {
      mkdirSync(dirname(join(folderPath, path)), { recursive: true });
      writeFileSync(join(folderPath, path), 'old\n');
    }
    await page.desktopIDE.openWorkspace({ folderPath });
    await page.adoptFolder(folderPath);
    page.setMode(mode);
    const run = new page.Run({ prompt, mode, errand: page.beginErrand(prompt, earlier) });
    run.begin();
    run.changes = actions.map((action) =>
      action.type === 'apply_edit' ? { ...action, edits: [{ old_text: 'old', new_text: 'new' }] } : action,
    );
    const { changes } = await page.findChanges(run, reply);
    run.end('finished');
    await page.landChanges(run, changes);

    const { batches, proposals, notes } = run.turn;
    const placeOf = (path: string) => path.slice(folderPath.length + 1);
    const written = batches.peek().flatMap((batch) => batch.files);
    return {
      written: written.map(({ path }) => placeOf(path)).sort(),
      offered: proposals
        .peek()
        .flatMap(({ files }) => files)
        .map(({ path }) => placeOf(path))
        .sort(),
      isTold: notes.peek().some((note) => `${note}`.includes('left alone')),
    };
  }

  for (const [at, turn] of readTurns().entries()) {
    if (at % EVERY) continue;
    const folderPath = join(host.home.folder, `${at}`);
    mkdirSync(folderPath);
    const those = (outcome: string) =>
      turn.expected
        .flatMap((line) =>
          line.replace(': ruled out', ': offered').includes(`: ${outcome}`)
            ? line.replace(/: [^:]*$/, '')
            : [],
        )
        .sort();
    const [written, offered, refused] = ['written', 'offered', 'refused'].map(those);
    expect({ prompt: turn.prompt, ...(await play(turn, folderPath)) }).toEqual({
      prompt: turn.prompt,
      written,
      offered,
      isTold: refused!.length > 0,
    });
  }
});
