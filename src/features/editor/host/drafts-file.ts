/**
 * One file of drafts, `{ version, savedAt, files }`. Long texts lie beside it, each in a file of its own, with another
 * one that takes up what changes in them.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isJsonObject, recordOf } from '../../../json.ts';
import {
  appendLine,
  atomicWriteUtf8FileSync,
  readJsonFile,
  readLines,
  writeJsonFile,
} from '../../userdata/host/atomic-write.ts';
import { type EditorDraftEntry, LONG_TEXT, type TextChange, withChanges } from '../drafts.ts';

/** What one window has typed into a file. */
export interface Draft extends Omit<EditorDraftEntry, 'others'> {
  /** The file's real path, or "untitled://…". */
  readonly key: string;
  /** The folder in which that was, by its real path; empty where it lies in none. */
  readonly folder: string;
  /** Where a long text lies, without the ending: it is read when it is asked for. The file tells the name alone. */
  readonly textFile?: string;
}

export interface DraftsFile {
  readonly savedAt: number;
  readonly drafts: readonly Draft[];
  /** Fails, and changes nothing, when the disk does not take it. */
  write(drafts: readonly Draft[]): void;
}

/** `folderOf` is for the drafts of earlier versions, which do not tell it. */
export function openDraftsFile(path: string, folderOf: (file: string) => string): DraftsFile {
  const texts = path.replace(/\.json$/, '-texts');
  const stored = readJsonFile<{ savedAt?: unknown; files?: unknown } | null>(path, null);
  let savedAt = Number(stored?.savedAt) || 0;
  let drafts: readonly Draft[] = Object.entries(recordOf(stored?.files)).flatMap(([key, entry]) => {
    const { others, ...first } = recordOf(entry);
    return [first, ...(Array.isArray(others) ? others : [])].filter(isEntry).map((draft) => ({
      ...draft,
      key,
      folder: draft.folder ?? folderOf(draft.path ?? key),
      ...(draft.textFile && { textFile: join(texts, draft.textFile) }),
    }));
  });
  dropOtherTexts();

  function dropOtherTexts(): void {
    if (!existsSync(texts)) return;
    const names = new Set(drafts.map(({ textFile = '' }) => basename(textFile)));
    for (const name of readdirSync(texts)) {
      if (!names.has(name.replace(/\.\w+$/, ''))) rmSync(join(texts, name), { force: true });
    }
  }

  function setApart(draft: Draft): readonly Draft[] {
    if (draft.textFile && dirname(draft.textFile) === texts) return [{ ...draft, value: '' }];
    return wholeDraft(draft).map(({ textFile: _, ...whole }) => {
      if (whole.value.length <= LONG_TEXT) return whole;
      const textFile = join(texts, randomUUID());
      atomicWriteUtf8FileSync(`${textFile}.txt`, whole.value);
      return { ...whole, value: '', textFile };
    });
  }

  return {
    get savedAt() {
      return savedAt;
    },
    get drafts() {
      return drafts;
    },
    write(changed) {
      if (changed.length === drafts.length && changed.every((draft, at) => draft === drafts[at])) return;
      const next = changed.flatMap(setApart);
      const files: Record<string, EditorDraftEntry & { others?: EditorDraftEntry[] }> = {};
      for (const { key, textFile, ...draft } of next) {
        const entry = { ...draft, ...(textFile && { textFile: basename(textFile) }) };
        const first = files[key];
        if (first) first.others = [...(first.others ?? []), entry];
        else files[key] = entry;
      }
      const now = Date.now();
      writeJsonFile(path, { version: 1, savedAt: now, files });
      savedAt = now;
      drafts = next;
      dropOtherTexts();
    },
  };
}

const isEntry = (entry: unknown): entry is EditorDraftEntry & Partial<Draft> =>
  isJsonObject(entry) && typeof entry.value === 'string';

// ---- long texts

/** The draft with its text; none where a long one has gone. */
export function wholeDraft(draft: Draft): readonly [Draft] | readonly [] {
  if (!draft.textFile) return [draft];
  return existsSync(`${draft.textFile}.txt`) ? [{ ...draft, value: textIn(draft.textFile) }] : [];
}

function textIn(textFile: string): string {
  const changes = readLines(`${textFile}.changes`).flatMap((line) => JSON.parse(line) as TextChange[]);
  return withChanges(readFileSync(`${textFile}.txt`, 'utf8'), changes);
}

/** How long each is; one that nobody has gone on with is counted first. */
const lengths = new Map<string, number>();
/** So many times the length of its text all changes may have. */
const MOST_KEPT = 4;

/**
 * Goes on with a long text; false when that does not give the length that is expected, or when the text itself is shorter
 * by now than all that has changed in it. Fails, and changes nothing, when the disk does not take it.
 */
export function goOnWith({ textFile }: Draft, changes: readonly TextChange[], length: number): boolean {
  if (!textFile) return false;
  const before = lengths.get(textFile) ?? textIn(textFile).length;
  const after = changes.reduce((sum, change) => sum + change.text.length - change.length, before);
  if (after !== length) return false;
  const kept = statSync(`${textFile}.changes`, { throwIfNoEntry: false })?.size ?? 0;
  if (kept > MOST_KEPT * Math.max(length, LONG_TEXT)) return false;
  appendLine(`${textFile}.changes`, JSON.stringify(changes));
  lengths.set(textFile, after);
  return true;
}
