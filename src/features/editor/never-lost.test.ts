/**
 * What a person has typed is never lost, whatever happens to it. Each sequence of steps comes from a seed; the
 * person types words that exist once, and after every step each word has to be somewhere: in a file, in an editor, in
 * a draft, or in what Undo brings back. At the end the person looks for them, with the host killed and started again.
 *
 * `npm run never-lost` goes on for as long as one likes.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import fc from 'fast-check';
import { expect, test, vi } from 'vitest';
import { makeHome } from '../../../test/home.ts';
import { type Host, openHost } from '../../../test/in-process.ts';
import { loseNothing, NO_LIMIT } from '../../../test/never-lost.ts';
import { readLines } from '../userdata/host/atomic-write.ts';
import { workspaceChannels } from '../workspace/channels.ts';
import { decodeText, encodeAs, localEncoding } from '../workspace/host/encoding.ts';
import { isWithin } from '../workspace/paths.ts';
import { LONG_TEXT, type TextChange, withChanges } from './drafts.ts';
import type { OpenDocument } from './page/documents.ts';

/** The disk answers at once, so that a seed always leads the same way. */
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await import('node:fs');
  const now =
    (name: string) =>
    async (...given: unknown[]) =>
      (fs as unknown as Record<string, (...given: unknown[]) => unknown>)[`${name}Sync`]!(...given);
  const names = [
    'readFile',
    'stat',
    'lstat',
    'rm',
    'readdir',
    'readlink',
    'realpath',
    'access',
    'writeFile',
    'mkdir',
  ];
  return {
    ...(await importOriginal<object>()),
    ...Object.fromEntries(names.map((name) => [name, now(name)])),
  };
});

/** The application keeps its own records in `folder`; the person's files lie on another disk. */
const disk = vi.hoisted(() => ({ folder: '', isFull: false, isFullForFiles: false }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const noRoom = () => Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  const writing =
    (write: typeof fs.appendFileSync): typeof write =>
    (path, text, options) => {
      const isRefused = String(path).startsWith(disk.folder) ? disk.isFull : disk.isFullForFiles;
      write(path, isRefused ? text.slice(0, text.length >> 1) : text, options);
      if (isRefused) throw noRoom();
    };
  const writeSync = (file: number, bytes: Uint8Array, from: number, length: number, at: number) => {
    // What stands there already has its room.
    const isRefused = disk.isFullForFiles && at + length > fs.fstatSync(file).size;
    const written = fs.writeSync(file, bytes, from, isRefused ? length >> 1 : length, at);
    if (isRefused) throw noRoom();
    return written;
  };
  return {
    ...fs,
    writeSync,
    appendFileSync: writing(fs.appendFileSync),
    writeFileSync: writing(fs.writeFileSync as typeof fs.appendFileSync),
  };
});

/** What the person answers. */
const person = vi.hoisted(() => ({
  unsaved: async (_name: string): Promise<string> => 'cancel',
  confirm: async (_message: string): Promise<boolean> => true,
  text: '',
  /** Where a new file goes; empty to call the question off. */
  path: '',
}));
vi.mock('../dialogs/page/dialogs.tsx', () => ({
  askUnsaved: (name: string) => person.unsaved(name),
  askText: async () => person.text,
  confirm: async () => false,
  withdrawQuestions() {},
}));
vi.mock('../dialogs/page/remembered.tsx', () => ({
  confirmWithRemember: (_: string, message: string) => person.confirm(message),
}));

const load = async () => {
  const page = {
    ...(await import('./page/documents.ts')),
    ...(await import('./page/saving.ts')),
    ...(await import('./page/closing.ts')),
    ...(await import('./page/drafts.ts')),
    ...(await import('./page/auto-save.ts')),
    ...(await import('./page/follow-disk.ts')),
    ...(await import('../changes/page/apply.ts')),
    ...(await import('../changes/page/given.ts')),
    ...(await import('../explorer/page/flows.tsx')),
    ...(await import('../search/page/search.ts')),
    ...(await import('../search/page/replace.ts')),
    ...(await import('../workspace/page/folder.ts')),
    ...(await import('../workspace/page/opening.ts')),
  };
  page.installDrafts();
  page.installAutoSave();
  page.installFollowDisk();
  page.installUndo();
  page.followProgress();
  return page;
};
type Page = Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;

/** Stands in for the editor component's model, which tells of each change and takes it back. Gives back what undoes a step. */
function showInEditor(document: OpenDocument): () => { gone: string } | undefined {
  let steps = [{ text: document.read(), version: 0 }];
  let at = 0;
  let last = 0;
  let isBack = false;
  const show = (next: number) => {
    const [text, shown] = [steps[at]!.text, steps[next]!.text];
    let same = 0;
    while (same < text.length && text[same] === shown[same]) same++;
    at = next;
    document.edited([{ at: same, length: text.length - same, text: shown.slice(same) }]);
  };
  document.holdIn({
    read: () => steps[at]!.text,
    get length() {
      return steps[at]!.text.length;
    },
    get version() {
      return steps[at]!.version;
    },
    replace(text) {
      steps = [...steps.slice(0, at + 1), { text, version: ++last }];
      show(at + 1);
      if (isBack) queueMicrotask(() => document.joinAgain());
      isBack = false;
    },
    endStep() {},
    dispose() {},
  });
  return () => {
    const from = at;
    isBack = true;
    while (at > 0) {
      const gone = steps[at]!.text;
      show(at - 1);
      if (!document.isBeforeOthers) return { gone };
    }
    // Only what others have written is left to undo.
    if (from !== at) show(from);
    return undefined;
  };
}

// ---- what can happen

const FILES = ['w/a.txt', 'w/b.txt', 'w/sub/c.txt', 'w/sub/d.txt', 'other/e.txt'];
const FOLDERS = ['w', 'w/sub', 'other'];

const which = fc.nat(3);
const file = fc.constantFrom(...FILES);
const action = fc.record({
  type: fc.constantFrom('apply_edit', 'apply_edit', 'create_file', 'delete_file'),
  path: fc.constantFrom(...FILES, 'w/sub'),
});
const STEPS = {
  open: fc.record({ file }),
  type: fc.record({
    which,
    how: fc.constantFrom('end', 'end', 'start', 'all', 'long', 'huge'),
    /** Older programs have a byte for the first of them, and none for the second. */
    letter: fc.constantFrom('', '', 'é', 'ж'),
  }),
  takeBack: fc.record({ which }),
  save: fc.record({ which }),
  saveAs: fc.record({ which }),
  write: fc.record({}),
  close: fc.record({ which, answer: fc.constantFrom('save', 'discard', 'cancel') }),
  revert: fc.record({}),
  choose: fc.record({ which, text: fc.constantFrom('mine', 'theirs') }),
  agent: fc.record({ actions: fc.array(action, { minLength: 1, maxLength: 3 }) }),
  /** The agent sees the files, and answers later: meanwhile the person types on. */
  prompt: fc.record({ isShown: fc.boolean() }),
  answer: fc.record({ which, how: fc.constantFrom('whole', 'line', 'delete') }),
  undo: fc.record({ which: fc.option(which) }),
  elsewhere: fc.record({ file, what: fc.constantFrom('change', 'add', 'delete', 'move'), to: file }),
  /** Another program writes the same text in another way. */
  rewrite: fc.record({ file, as: fc.constantFrom('local', 'utf-8', 'marked', 'crlf') }),
  /** `git stash`, and the next time `git stash pop`. */
  stash: fc.record({}),
  rename: fc.record({
    file: fc.constantFrom(...FILES, 'w/sub'),
    name: fc.constantFrom('a.txt', 'A.txt', 'x.txt', 'lib'),
  }),
  move: fc.record({ file: fc.constantFrom(...FILES, 'w/sub'), to: fc.constantFrom(...FOLDERS) }),
  delete: fc.record({ file: fc.constantFrom(...FILES, 'w/sub') }),
  /** In all files of the open folder. */
  replace: fc.record({ text: fc.constantFrom('line', 'row') }),
  undoReplace: fc.record({}),
  folder: fc.record({ folder: fc.constantFrom(...FOLDERS, '') }),
  /** The project gets another name, whoever has it open. */
  project: fc.record({ isOpen: fc.boolean() }),
  /** Its disk is taken out, and the next time put back. */
  away: fc.record({}),
  autoSave: fc.record({ on: fc.boolean() }),
  /** The window closes as it should. */
  quit: fc.record({ answer: fc.constantFrom('save', 'discard', 'cancel') }),
  reload: fc.record({}),
  window: fc.record({}),
  /** The host ends; in an ordinary browser its pages go on for a while. */
  kill: fc.record({ pagesGoOn: fc.boolean() }),
  disk: fc.record({ isFull: fc.boolean(), isForFiles: fc.boolean() }),
  wait: fc.record({ ms: fc.constantFrom(10, 30, 300, 800, 1500, 4000) }),
};
type Steps = { [K in keyof typeof STEPS]: (typeof STEPS)[K] extends fc.Arbitrary<infer T> ? T : never };
type Step = {
  [K in keyof Steps]: { readonly do: K; readonly window: number; readonly pause: number } & Steps[K];
}[keyof Steps];

const LIKELY: Partial<Record<keyof Steps, number>> = {
  open: 4,
  type: 12,
  agent: 4,
  answer: 4,
  prompt: 3,
  wait: 4,
  save: 3,
  folder: 3,
};
const step = fc.oneof(
  ...Object.entries(STEPS).map(([name, more]) => ({
    weight: LIKELY[name as keyof Steps] ?? 1,
    arbitrary: fc
      .tuple(
        fc.record({ window: fc.constantFrom(0, 0, 0, 1), pause: fc.constantFrom(1, 1, 3, 200, 200) }),
        more,
      )
      .map(([common, own]) => ({ do: name, ...common, ...own }) as unknown as Step),
  })),
);

/** What changes in the first is sent alone; the second travels in pieces. */
const LENGTHS = { long: LONG_TEXT, huge: 300_000 };

/** The person waits for their end. */
const BIG: ReadonlySet<string> = new Set(
  'reload window kill wait prompt answer project quit replace undoReplace'.split(' '),
);

/** Moments in which what is under way gets on, however the clock stands. */
async function moments(count: number): Promise<void> {
  for (let at = 0; at < count; at++) await new Promise((resolve) => setImmediate(resolve));
}
const LONG_ENOUGH = 300;
/** The clock never gets far ahead of what is under way. */
const MOMENT_MS = 50;

// ---- one sequence

async function run(steps: readonly Step[]): Promise<void> {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
  });
  localStorage.clear();
  const home = makeHome(Object.fromEntries(FILES.map((path) => [path, `first line of ${path}\n`])));
  const projects = ['w'];
  const at = (path: string) => join(home.folder, path.replace(/^w\b/, projects.at(-1)!));
  const startHost = async () => {
    const started = await openHost({ home });
    started.bridge.handle(workspaceChannels.pickSaveFile, () =>
      person.path ? { filePath: person.path } : { ok: false, message: 'Selection cancelled' },
    );
    return started;
  };
  let host = await startHost();
  let pages: Page[] = [];
  let folder = 'w';
  Object.assign(disk, { folder: home.userData, isFull: false, isFullForFiles: false });
  /** When the disk was full last: what was typed then is kept once there is room, and a few seconds have passed. */
  const full = { from: 0, to: 0 };
  const ROOM_MS = 4000;

  /** When each word was typed, for as long as the person wants it. */
  const words = new Map<string, number>();
  const wordsIn = (text = '') => text.match(/word\d+[éж]?/g) ?? [];
  const letGo = (text: string, except = '') => {
    const stay = new Set(wordsIn(except));
    for (const word of wordsIn(text)) if (!stay.has(word)) words.delete(word);
  };
  /** What takes back the last step in an editor. */
  const shown = new WeakMap<OpenDocument, ReturnType<typeof showInEditor>>();
  /** Files with unsaved text that were to be deleted without a word about it. */
  const unnamed: string[] = [];
  /** The window in which the person has a question to answer; further questions wait. */
  let asking: Page | undefined;
  const ask = async (page: Page, answers: Partial<typeof person>, run: () => Promise<unknown>) => {
    if (asking) return;
    asking = page;
    Object.assign(person, answers);
    await run().finally(() => asking === page && (asking = undefined));
  };
  const prompts = new Map<
    Page,
    { given: InstanceType<Page['GivenTexts']>; texts: Map<string, string>; count: number }
  >();
  /** Typed since the prompt, and gone from its file with the answer. */
  const overwritten: string[] = [];
  let count = 0;
  const nextWord = (letter = '') => {
    const word = `word${++count}${letter}`;
    words.set(word, Date.now());
    return word;
  };

  const openPage = async () => {
    const page = (await host.openWindow(load)) as Page;
    // long messages take their time, and short ones of other lanes pass them
    let last = Promise.resolve();
    const lanes = new Map<string | undefined, Promise<void>>();
    page.onAsked((_, { lane, length }) => {
      const before = lanes.get(lane);
      if (!before && length < 256 * 1024) return (last = last.then(() => moments(2)));
      const arriving = Promise.all([before, last]).then(() => moments(12));
      lanes.set(lane, arriving);
      return arriving.then(() => void (lanes.get(lane) === arriving && lanes.delete(lane)));
    });
    pages.push(page);
    return page;
  };
  const openFolder = async (page: Page, name: string) => {
    folder = name;
    if (name) await page.desktopIDE.openWorkspace({ folderPath: at(name) });
    else await page.adoptFolder('');
  };
  const textAt = (path: string) => decodeText(readFileSync(path)) ?? '';
  const fileText = (path: string) => (existsSync(path) && statSync(path).isFile() ? textAt(path) : '');
  /** Other programs write beside a file, and put that in its place. */
  const writeElsewhere = (path: string, text: string | Buffer) => {
    const { isFullForFiles } = disk;
    disk.isFullForFiles = false;
    writeFileSync(`${path}.new`, text);
    renameSync(`${path}.new`, path);
    disk.isFullForFiles = isFullForFiles;
  };
  const textsUnder = (path: string): string[] => {
    const found = statSync(path, { throwIfNoEntry: false });
    if (!found) return [];
    if (!found.isFile()) return readdirSync(path).flatMap((name) => textsUnder(join(path, name)));
    if (!path.endsWith('.changes')) return [textAt(path)];
    const changes = readLines(path).flatMap((line) => JSON.parse(line) as TextChange[]);
    return [withChanges(readFileSync(path.replace(/changes$/, 'txt'), 'utf8'), changes)];
  };
  const textsIn = (page: Page) => page.documents.peek().map((document) => document.read());
  const missing = (...texts: string[]) => {
    const found = new Set(texts.flatMap(wordsIn));
    return [...words.keys()].filter((word) => !found.has(word));
  };

  /** By path, in git alone. */
  let stashed: Map<string, string> | undefined;
  const inGit: string[] = [];
  const awayFolder = join(home.folder, 'away');

  const missingEverywhere = () => {
    const open = pages.flatMap(textsIn);
    if (!missing(...open).length) return [];
    const stored = Object.keys(localStorage).map((key) => localStorage.getItem(key) ?? '');
    return missing(...open, ...stored, ...inGit, ...(stashed?.values() ?? []), ...textsUnder(home.folder));
  };
  const isPromised = (typed: number) => {
    const isWithoutRoom = typed > full.from - 1000 && Date.now() < full.to + ROOM_MS;
    return Date.now() - typed > 1000 && !isWithoutRoom;
  };
  /** Ends pages from one moment to the next. Of what was typed within the last second nothing is promised. */
  const end = (...gone: readonly Page[]) => {
    for (const page of gone) page.kill();
    pages = pages.filter((page) => !gone.includes(page));
    if (asking && gone.includes(asking)) asking = undefined;
    const lost = new Set(missingEverywhere());
    for (const [word, typed] of words) if (!isPromised(typed) && lost.has(word)) words.delete(word);
  };
  const killAll = async () => {
    end(...pages);
    const now = Date.now();
    vi.clearAllTimers();
    // that has set the clock back
    vi.setSystemTime(now);
    host = await startHost();
  };

  /** The explorer shows what is in the open folder. */
  const isListed = (page: Page, path: string) => existsSync(path) && isWithin(page.folder.peek(), path);

  const newPath = (page: Page) => page.folder.peek() && join(page.folder.peek(), `new${++count}.txt`);
  /** Answers what becomes of unsaved texts. */
  const answering = (page: Page, { pause, answer }: { pause: number; answer: string }) => ({
    path: newPath(page),
    async unsaved(name: string) {
      // Another folder may open below the question.
      const asked = page.documents.peek().filter((each) => each.name === name);
      await moments(pause);
      person.path = newPath(page);
      for (const document of asked) {
        const kept = document.isUntitled ? '' : document.savedText;
        if (answer === 'discard') letGo(document.read(), kept);
      }
      return answer;
    },
  });

  const typeMeanwhile = (step: Step) => act({ ...step, do: 'type', which: 0, how: 'end', letter: '' });
  const act = async (step: Step): Promise<unknown> => {
    const page = pages[step.window % pages.length]!;
    const documents = page.documents.peek();
    const documentAt = (which: number): OpenDocument | undefined => documents[which % documents.length];
    switch (step.do) {
      case 'open':
        return page.openFileByPath(at(step.file));
      case 'type': {
        const document = documentAt(step.which);
        if (!document) return;
        if (!shown.has(document)) shown.set(document, showInEditor(document));
        const text = document.read();
        if (step.how === 'all') letGo(text);
        const word = nextWord(step.letter);
        if (step.how === 'end') document.replace(`${text}${word} `);
        else if (step.how === 'start') document.replace(`${word}\n${text}`);
        else if (step.how === 'all') document.replace(word);
        else document.replace(`${text}${word}\n${'.'.repeat(LENGTHS[step.how])}\n`);
        return;
      }
      case 'takeBack': {
        const document = documentAt(step.which);
        const back = document && shown.get(document)?.();
        if (back) letGo(back.gone, document.read());
        return;
      }
      case 'save': {
        const document = documentAt(step.which);
        return document && !document.isUntitled && page.saveDocument(document);
      }
      case 'saveAs': {
        const document = documentAt(step.which);
        // Nobody picks one file for two texts at once.
        return ask(page, { path: newPath(page) }, () =>
          document?.isUntitled
            ? page.saveDocument(document)
            : page.saveCurrentFileAs(page.currentDocument.peek()),
        );
      }
      case 'write':
        return page.createUntitledFileTab().replace(nextWord());
      case 'close': {
        const document = documentAt(step.which);
        return document && ask(page, answering(page, step), () => page.closeDocument(document));
      }
      case 'revert': {
        const document = page.currentDocument.peek();
        if (document?.isDirty) letGo(document.read(), document.rival?.text ?? document.savedText);
        return page.revertCurrentFileToSaved(document);
      }
      case 'choose': {
        const document = documentAt(step.which);
        if (!document?.rival) return;
        const texts = [document.read(), document.rival.text] as const;
        if (step.text === 'theirs') letGo(...texts);
        else letGo(texts[1], texts[0]);
        return page.chooseText(document, step.text);
      }
      case 'agent': {
        const range = { start_line: 1, end_line: 1 };
        const actions = step.actions.map(({ type, path }) => ({
          type,
          path: at(path),
          content: `written by the agent ${++count}\n`,
          edits: [{ range, new_text: `changed by the agent ${++count}` }],
        }));
        return page.applyActions(actions);
      }
      case 'prompt': {
        const given = new page.GivenTexts();
        const texts = new Map<string, string>();
        // An agent changes what it was shown, as a whole or in part.
        for (const path of FILES.map(at))
          if (step.isShown || page.documentAt(path))
            texts.set(path, (await page.textOf(path).catch(() => '')) ?? '');
        given.show(step.isShown ? texts : new Map());
        prompts.set(page, { given, texts, count });
        return;
      }
      case 'answer': {
        const prompt = prompts.get(page);
        const document = documentAt(step.which);
        if (!document || !prompt) return;
        const { path } = document;
        const seen = prompt.texts.get(path);
        // Where another window has moved the file, its words are there.
        if (!seen || seen.length > 100_000 || !existsSync(path)) return;
        const line = `written by the agent ${++count}`;
        const edits = [{ range: { start_line: 1, end_line: 1 }, new_text: line }];
        const action = {
          whole: { type: 'write_full_file', path, content: seen.replace(/.*/, line) },
          line: { type: 'apply_edit', path, edits },
          delete: { type: 'delete_file', path },
        }[step.how];
        // Its folder may get another name meanwhile.
        const textNow = async () => (await page.textOf(document.path).catch(() => '')) ?? '';
        // What others in the agent's name have begun ends first.
        await Promise.all(pages.map((each) => each.applyActions([])));
        const isNew = (word: string) => Number.parseInt(word.slice(4), 10) > prompt.count;
        const typed = wordsIn(await textNow()).filter(isNew);
        const actions = await prompt.given.root([action]);
        const { applied } = await page.applyActions(actions);
        if (applied) prompt.given.follow(actions);
        const left = new Set(wordsIn(await textNow()));
        overwritten.push(...typed.filter((word) => words.has(word) && !left.has(word)));
        return;
      }
      case 'undo': {
        if (step.which === null) return page.undoLastApply();
        const { batches } = await page.desktopIDE.getUndoableBatches();
        const batch = batches?.[step.which % batches.length];
        return batch && page.undoApply(batch.id);
      }
      case 'elsewhere': {
        const path = at(step.file);
        if (!existsSync(path)) return;
        if (step.what === 'move' && !existsSync(at(step.to)) && existsSync(dirname(at(step.to)))) {
          return renameSync(path, at(step.to));
        }
        const line = `written by another program ${++count}\n`;
        if (step.what === 'add') return writeElsewhere(path, line + fileText(path));
        letGo(fileText(path));
        return step.what === 'change' ? writeElsewhere(path, line) : rmSync(path);
      }
      case 'rewrite': {
        const path = at(step.file);
        const text = fileText(path).replace(/^\uFEFF/, '');
        if (!text) return;
        const bytes = {
          local: encodeAs(localEncoding, text),
          'utf-8': text,
          marked: `\uFEFF${text}`,
          crlf: text.replace(/\r?\n/g, '\r\n'),
        }[step.as];
        return bytes && writeElsewhere(path, bytes);
      }
      case 'stash': {
        const committed = (path: string) => `first line of ${path}\n`;
        const files = FILES.filter((path) => path.startsWith('w/') && existsSync(at(path)));
        const before = stashed;
        stashed = before ? undefined : new Map();
        for (const path of files) {
          const text = fileText(at(path));
          const isChanged = text !== committed(path);
          if (!before && isChanged) {
            stashed!.set(path, text);
            writeElsewhere(at(path), committed(path));
          } else if (!isChanged && before?.has(path)) {
            writeElsewhere(at(path), before.get(path)!);
            before.delete(path);
          }
        }
        // What does not fit any more stays in git.
        inGit.push(...(before?.values() ?? []));
        return;
      }
      case 'rename': {
        person.text = step.name;
        const fullPath = at(step.file);
        if (!isListed(page, fullPath)) return;
        return page.renameEntryFlow({
          name: basename(fullPath),
          fullPath,
          isDirectory: statSync(fullPath).isDirectory(),
        });
      }
      case 'move': {
        const [from, to] = [at(step.file), at(step.to)];
        if (!isListed(page, from) || !isListed(page, to)) return;
        const entryAt = (fullPath: string) => ({
          name: basename(fullPath),
          fullPath,
          isDirectory: statSync(fullPath).isDirectory(),
        });
        page.hold(entryAt(from), true);
        return page.paste(entryAt(to));
      }
      case 'delete': {
        const fullPath = at(step.file);
        if (!isListed(page, fullPath)) return;
        const unsaved = page.documentsUnder(fullPath).flatMap(({ isDirty, name }) => (isDirty ? name : []));
        const confirm = async (message: string) => {
          // it opens when the person pauses in their typing
          await moments(step.pause);
          const named = /Unsaved text in (.+) goes with it/.exec(message)?.[1] ?? '';
          unnamed.push(...unsaved.splice(0).filter((name) => !named.includes(`"${name}"`)));
          const isNamed = (path: string) => named.includes(`"${basename(path)}"`);
          const { drafts = {} } = await page.desktopIDE.getUnsavedTexts({ path: fullPath, below: true });
          for (const [path, { value }] of Object.entries(drafts)) if (isNamed(path)) letGo(value);
          for (const document of page.documentsUnder(fullPath))
            if (isNamed(document.path)) letGo(document.read());
          letGo(textsUnder(fullPath).join(' '));
          return true;
        };
        const entry = { name: basename(fullPath), fullPath, isDirectory: false };
        return ask(page, { confirm }, () => page.deleteEntryFlow(entry));
      }
      case 'replace': {
        page.searchText.value = step.text;
        page.replaceText.value = step.text === 'line' ? 'row' : 'line';
        await page.previewReplace();
        const replacing = ask(page, { confirm: async () => true }, page.applyReplace);
        await typeMeanwhile(step);
        return replacing;
      }
      case 'undoReplace': {
        const undoing = ask(page, { confirm: async () => true }, page.undoReplace);
        await typeMeanwhile(step);
        return undoing;
      }
      case 'folder':
        return existsSync(at(step.folder)) && openFolder(page, step.folder);
      case 'project': {
        // On a full disk its texts stay where they are until there is room, and by then its files may tell nothing any more.
        if (!existsSync(at('w')) || disk.isFull) return;
        await Promise.all(pages.map((each) => each.syncDrafts()));
        const { drafts = {} } = await page.desktopIDE.getUnsavedTexts({ path: at('w'), below: true });
        const isKnown = ([path, { base }]: [string, { base?: string }]) =>
          fileText(path) !== '' && createHash('sha256').update(fileText(path)).digest('hex') === base;
        // Nothing would tell that it is the same.
        if (!Object.entries(drafts).some(isKnown)) return;
        if (!step.isOpen) end(...pages);
        const before = at('w');
        projects.push(`w${projects.length}`);
        renameSync(before, at('w'));
        if (!step.isOpen) await killAll();
        await openFolder(step.isOpen ? page : await openPage(), 'w');
        return moments(LONG_ENOUGH);
      }
      case 'away': {
        const place = at('w');
        if (!existsSync(awayFolder)) return existsSync(place) && renameSync(place, awayFolder);
        // Where it is put back, nobody finds what was written there meanwhile.
        rmSync(place, { recursive: true, force: true });
        return renameSync(awayFolder, place);
      }
      case 'autoSave':
        page.autoSaveEnabled.value = step.on;
        return;
      case 'quit':
        return ask(page, answering(page, step), async () => {
          if (!(await page.mayClose())) return;
          page.kill();
          pages = pages.filter((each) => each !== page);
          asking = undefined;
          if (!pages.length) await openFolder(await openPage(), folder);
        });
      case 'reload': {
        const before = page.folder.peek();
        end(page);
        await (await openPage()).adoptFolder(before);
        return;
      }
      case 'window':
        if (pages.length < 2) await (await openPage()).adoptFolder(folder && at(folder));
        return;
      case 'kill':
        if (step.pagesGoOn) {
          host.kill();
          await typeMeanwhile(step);
          await act({ ...step, do: 'wait', ms: 1500 });
        }
        await killAll();
        await openFolder(await openPage(), folder);
        return;
      case 'disk':
        if (step.isForFiles) return void (disk.isFullForFiles = step.isFull);
        if (step.isFull && Date.now() > full.to + ROOM_MS) full.from = Date.now();
        full.to = step.isFull ? Number.POSITIVE_INFINITY : Math.min(full.to, Date.now());
        disk.isFull = step.isFull;
        return;
      case 'wait':
        for (let left = step.ms; left > 0; left -= MOMENT_MS) {
          await vi.advanceTimersByTimeAsync(Math.min(left, MOMENT_MS));
          await moments(5);
        }
        return;
    }
  };

  try {
    await openFolder(await openPage(), 'w');
    await moments(LONG_ENOUGH);
    for (const step of steps) {
      const isBig = BIG.has(step.do);
      const acting = act(step).catch(() => {});
      if (isBig) await acting;
      await moments(step.pause);
      expect(unnamed, `before ${JSON.stringify(step)}`).toEqual([]);
      expect(overwritten, `after ${JSON.stringify(step)}`).toEqual([]);
      expect(missingEverywhere(), `after ${JSON.stringify(step)}`).toEqual([]);
    }
    await moments(LONG_ENOUGH);
    Object.assign(disk, { isFull: false, isFullForFiles: false });
    if (existsSync(awayFolder)) await act({ do: 'away', window: 0, pause: 1 });
    await vi.advanceTimersByTimeAsync(ROOM_MS);
    await moments(LONG_ENOUGH);

    // The person looks for it: in each folder's files and tabs, and in what can be undone there.
    await killAll();
    const found: string[] = [...inGit, ...(stashed?.values() ?? [])];
    for (const folderPath of [...projects, 'other'].map((name) => join(home.folder, name))) {
      if (!existsSync(folderPath)) continue;
      const page = pages[0] ?? (await openPage());
      await page.desktopIDE.openWorkspace({ folderPath });
      await moments(3 * LONG_ENOUGH);
      found.push(...textsUnder(folderPath), ...textsIn(page), ...replaced(home.userData));
    }
    expect(missing(...found), 'when the person looks for it').toEqual([]);
  } finally {
    for (const page of pages) page.kill();
    vi.clearAllTimers();
    vi.useRealTimers();
    home.remove();
  }

  /** What Undo can bring back. */
  function replaced(userData: string): string[] {
    const all = join(userData, 'workspace-meta');
    const folders = existsSync(all) ? readdirSync(all) : [];
    return folders.flatMap((name) => textsUnder(join(all, name, 'replaced')));
  }
}

test(
  'no sequence of what people, agents and programs do loses a word that was typed',
  () => loseNothing(step, 25, run),
  NO_LIMIT,
);
