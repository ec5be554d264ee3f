/** One file of drafts, `{ version, savedAt, files }`. Texts above 1 MB lie beside it, each in a file of its own. */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isJsonObject } from '../../../json.ts';
import { atomicWriteUtf8FileSync, readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import { hashOf } from '../../workspace/host/text.ts';
import type { EditorDraftEntry } from '../drafts.ts';

const LONGEST_INSIDE = 1_000_000;

/** One window's text; the text of a long one is read when it is asked for. */
export interface Draft extends Omit<EditorDraftEntry, 'others'> {
  /** Names the file that holds the text. */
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
}

export function openDraftsFile(path: string): DraftsFile {
  const texts = path.replace(/\.json$/, '-texts');
  const stored = readJsonFile<{ savedAt?: unknown; files?: unknown } | null>(path, null);
  let savedAt = Number(stored?.savedAt) || 0;
  let drafts: Drafts = readDrafts(stored?.files);
  dropTextsExcept(drafts);

  function dropTextsExcept(needed: Drafts): void {
    if (!existsSync(texts)) return;
    const names = new Set([...needed.values()].flat().map(({ textFile }) => textFile));
    for (const name of readdirSync(texts)) if (!names.has(name)) rmSync(join(texts, name), { force: true });
  }

  function setApart(draft: Draft): Draft {
    if (draft.value.length <= LONGEST_INSIDE) return draft;
    const textFile = `${hashOf(draft.value)}.txt`;
    if (!existsSync(join(texts, textFile))) atomicWriteUtf8FileSync(join(texts, textFile), draft.value);
    return { ...draft, value: '', textFile };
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
      const file = join(texts, textFile);
      return existsSync(file) ? [{ ...draft, value: readFileSync(file, 'utf8') }] : [];
    },
    write(changed) {
      const next: Drafts = new Map(
        [...changed].filter(([, all]) => all.length).map(([key, all]) => [key, all.map(setApart)]),
      );
      const files = [...next].map(([key, [first, ...others]]) => [
        key,
        { ...first, ...(others.length && { others }) },
      ]);
      const now = Date.now();
      writeJsonFile(path, { version: 1, savedAt: now, files: Object.fromEntries(files) });
      savedAt = now;
      drafts = next;
      dropTextsExcept(next);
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
