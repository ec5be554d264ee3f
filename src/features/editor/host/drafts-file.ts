/**
 * One file of drafts, `{ version, savedAt, files }`. Long texts lie beside it, each in a file of its own, with another
 * one that takes up what changes in them.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isJsonObject } from '../../../json.ts';
import {
  appendLine,
  atomicWriteUtf8FileSync,
  readJsonFile,
  readLines,
  writeJsonFile,
} from '../../userdata/host/atomic-write.ts';
import { type EditorDraftEntry, LONG_TEXT, type TextChange, withChanges } from '../drafts.ts';

/** One window's text; the text of a long one is read when it is asked for. */
export interface Draft extends Omit<EditorDraftEntry, 'others'> {
  /** Names the files that hold the text. */
  readonly textFile?: string;
}

/** What windows have typed into each file, the latest first. */
export type Drafts = ReadonlyMap<string, readonly Draft[]>;

export interface DraftsFile {
  readonly savedAt: number;
  readonly drafts: Drafts;
  /** The draft with its text; none where a long text has gone. */
  readonly whole: (draft: Draft) => readonly [Draft] | readonly [];
  /** Fails, and changes nothing, when the disk does not take it. */
  write(drafts: Drafts): void;
  /** For the same texts in other hands: on a full disk that is written with the next change. */
  handOver(drafts: Drafts): void;
  /**
   * Goes on with a long text; false when that does not give the length that is expected, or when the text itself is shorter
   * by now than all that has changed in it. Fails like `write`.
   */
  append(draft: Draft, changes: readonly TextChange[], length: number): boolean;
}

/** So many times the length of its text all changes may have. */
const MOST_KEPT = 4;

export function openDraftsFile(path: string): DraftsFile {
  const texts = path.replace(/\.json$/, '-texts');
  const stored = readJsonFile<{ savedAt?: unknown; files?: unknown } | null>(path, null);
  let savedAt = Number(stored?.savedAt) || 0;
  let drafts: Drafts = readDrafts(stored?.files);
  /** The disk does not know yet who holds each text. */
  let isBehind = false;
  dropTextsExcept(drafts);

  /** How long each long text is; those of an earlier start are counted when needed. */
  const lengths = new Map<string, number>();
  const fileOf = (textFile: string, ending: 'txt' | 'changes') => join(texts, `${textFile}.${ending}`);

  function dropTextsExcept(needed: Drafts): void {
    if (!existsSync(texts)) return;
    const names = new Set([...needed.values()].flat().map(({ textFile }) => textFile));
    for (const name of readdirSync(texts)) {
      if (!names.has(name.replace(/\.\w+$/, ''))) rmSync(join(texts, name), { force: true });
    }
  }

  function setApart({ textFile, ...draft }: Draft): Draft {
    if (textFile && existsSync(fileOf(textFile, 'txt'))) return { ...draft, value: '', textFile };
    if (draft.value.length <= LONG_TEXT) return draft;
    const name = randomUUID();
    atomicWriteUtf8FileSync(fileOf(name, 'txt'), draft.value);
    lengths.set(name, draft.value.length);
    return { ...draft, value: '', textFile: name };
  }

  function textIn(textFile: string): string {
    const changes = readLines(fileOf(textFile, 'changes')).flatMap(
      (line) => JSON.parse(line) as TextChange[],
    );
    return withChanges(readFileSync(fileOf(textFile, 'txt'), 'utf8'), changes);
  }

  const apart = (changed: Drafts): Drafts =>
    new Map([...changed].filter(([, all]) => all.length).map(([key, all]) => [key, all.map(setApart)]));

  function write(changed: Drafts): void {
    const next = apart(changed);
    const files = [...next].map(([key, [first, ...others]]) => [
      key,
      { ...first, ...(others.length && { others }) },
    ]);
    const now = Date.now();
    writeJsonFile(path, { version: 1, savedAt: now, files: Object.fromEntries(files) });
    savedAt = now;
    drafts = next;
    isBehind = false;
    dropTextsExcept(next);
  }

  return {
    get savedAt() {
      return savedAt;
    },
    get drafts() {
      return drafts;
    },
    whole({ textFile, ...draft }) {
      if (!textFile) return [draft];
      const isThere = existsSync(fileOf(textFile, 'txt'));
      return isThere ? [{ ...draft, textFile, value: textIn(textFile) }] : [];
    },
    write,
    handOver(changed) {
      try {
        write(changed);
      } catch {
        drafts = apart(changed);
        isBehind = true;
      }
    },
    append({ textFile }, changes, length) {
      if (!textFile) return false;
      const before = lengths.get(textFile) ?? textIn(textFile).length;
      const after = changes.reduce((sum, change) => sum + change.text.length - change.length, before);
      if (after !== length) return false;
      const kept = statSync(fileOf(textFile, 'changes'), { throwIfNoEntry: false })?.size ?? 0;
      if (kept > MOST_KEPT * Math.max(length, LONG_TEXT)) return false;
      if (isBehind) write(drafts);
      appendLine(fileOf(textFile, 'changes'), JSON.stringify(changes));
      lengths.set(textFile, after);
      return true;
    },
  };
}

function readDrafts(files: unknown): Drafts {
  const drafts = new Map<string, Draft[]>();
  for (const [path, entry] of Object.entries(isJsonObject(files) ? files : {})) {
    if (!isJsonObject(entry)) continue;
    const { others, ...first } = entry;
    const all = [first, ...(Array.isArray(others) ? others : [])].filter(isDraft);
    if (all.length) drafts.set(path, all);
  }
  return drafts;
}

const isDraft = (entry: unknown): entry is Draft => isJsonObject(entry) && typeof entry.value === 'string';

/** A draft that outlives its end this way is the same as its file, and is not offered again. */
export function tryWriting(file: DraftsFile, drafts: Drafts): boolean {
  try {
    file.write(drafts);
    return true;
  } catch {
    return false;
  }
}
