import {
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { appendLine, atomicWriteUtf8FileSync, readJsonFile, readLines, rewriteFile } from './atomic-write.ts';
import { openUserData } from './userdata.ts';

/** What the system says of the disk, where it is another one than this machine's. */
const disk = vi.hoisted(() => ({ now: undefined as object | undefined }));
vi.mock('node:fs', async (load) => {
  const real = await load<typeof import('node:fs')>();
  return {
    ...real,
    statfsSync: (path: string) => disk.now ?? real.statfsSync(path),
    statSync(path: string, options?: object) {
      const found = real.statSync(path, options);
      return found && path.endsWith('STICK') ? Object.assign(found, { birthtimeMs: 0 }) : found;
    },
  };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'userdata-'));
});

test('a written file keeps its mode, and nothing is left beside it', () => {
  const file = join(folder, 'run.sh');
  writeFileSync(file, 'old');
  chmodSync(file, 0o755);
  atomicWriteUtf8FileSync(file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(statSync(file).mode & 0o777).toBe(0o755);
  expect(readdirSync(folder)).toEqual(['run.sh']);
});

test('a write that fails leaves the target and no temporary file', () => {
  const target = join(folder, 'taken');
  mkdirSync(join(target, 'inner'), { recursive: true });
  expect(() => atomicWriteUtf8FileSync(target, 'text')).toThrow();
  expect(readdirSync(folder)).toEqual(['taken']);
});

test('a program that watches a file of the person hears of each save, as it stays the same file', () => {
  const file = join(folder, 'app.js');
  writeFileSync(file, 'old text');
  const { ino } = statSync(file);
  for (const text of ['a longer text', 'short', '', 'new']) {
    rewriteFile(file, Buffer.from(text));
    expect([readFileSync(file, 'utf8'), statSync(file).ino]).toEqual([text, ino]);
  }
  expect(readdirSync(folder)).toEqual(['app.js']);

  // Package managers keep a file once for all projects.
  linkSync(file, join(folder, 'shared.js'));
  rewriteFile(file, Buffer.from('own'));
  expect(readFileSync(join(folder, 'shared.js'), 'utf8')).toBe('new');
});

test('on a nearly full disk that copies what is written over, the old text stays until the new one is whole', () => {
  const file = join(folder, 'app.js');
  writeFileSync(file, 'old text');
  const { ino } = statSync(file);
  disk.now = { type: 0x9123683e, bavail: 1, bsize: 4096 };
  rewriteFile(file, Buffer.from('new'));
  disk.now = undefined;
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(statSync(file).ino).not.toBe(ino);
});

test('half a line that a full disk has left is no part of the next one', () => {
  const file = join(folder, 'changes');
  expect(readLines(file)).toEqual([]);
  for (const half of ['[{"äh', '', '[']) {
    writeFileSync(file, half, { flag: 'a' });
    appendLine(file, 'whole');
  }
  expect(readLines(file)).toEqual(['whole', 'whole', 'whole']);
});

test('a settings file that lies elsewhere, behind a link, is written there', () => {
  mkdirSync(join(folder, 'own'));
  symlinkSync('../dotfiles.json', join(folder, 'own', 'ide-settings.json'));
  openUserData(join(folder, 'own')).writeJson('ide-settings.json', { theme: 'vs' });
  expect(readJsonFile(join(folder, 'dotfiles.json'), {})).toEqual({ theme: 'vs' });
  expect(readdirSync(join(folder, 'own'))).toEqual(['ide-settings.json']);
});

test('a settings file with a stray comma is set aside, not lost', () => {
  const file = join(folder, 'ide-settings.json');
  writeFileSync(file, '{"theme": "vs",}');
  expect(readJsonFile(file, {})).toEqual({});
  const [kept] = readdirSync(folder);
  expect(kept).toMatch(/^ide-settings\.json\.unreadable-/);
  expect(readFileSync(join(folder, kept!), 'utf8')).toBe('{"theme": "vs",}');
});

test.skipIf(process.platform !== 'linux')('so is one on a disk that fails at it', () => {
  const file = join(folder, 'chat-tabs.json');
  symlinkSync('/proc/self/mem', file);
  expect(readJsonFile(file, {})).toEqual({});
  expect(readdirSync(folder)).toEqual([expect.stringContaining('chat-tabs.json.unreadable-')]);
});

test('a workspace has one private folder, however it is reached', () => {
  const userData = openUserData(folder);
  mkdirSync(join(folder, 'project'));
  symlinkSync(join(folder, 'project'), join(folder, 'link'));
  expect(userData.workspaceFolder(join(folder, 'link'))).toBe(
    userData.workspaceFolder(join(folder, 'project')),
  );
});

test('a yes to what is on a stick counts for no other one that comes to its place', () => {
  const userData = openUserData(folder);
  const place = join(folder, 'STICK');
  const begin = (name: string) => {
    mkdirSync(place);
    writeFileSync(join(place, name), '');
  };
  const allowed = () => userData.trustIn(place).readJson('allowed.json', []);
  begin('anna.py');
  userData.trustIn(place).writeJson('allowed.json', ['tool']);
  writeFileSync(join(place, 'a.txt'), '');
  expect(allowed()).toEqual(['tool']);
  renameSync(place, join(folder, 'out'));
  begin('ben.py');
  expect(allowed()).toEqual([]);
  rmSync(place, { recursive: true });
  renameSync(join(folder, 'out'), place);
  expect(allowed()).toEqual(['tool']);
});
