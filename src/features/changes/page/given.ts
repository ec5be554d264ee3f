/**
 * What the agent works from. Each of its changes carries the text that it was made from (`meta.base`): so what a person has
 * written since can be told from what the agent has changed.
 */
import { isJsonObject } from '../../../json.ts';
import { openStoredList } from '../../../ui/stored-list.ts';
import { documentAt, documents, textOf } from '../../editor/page/documents.ts';
import { onMoved } from '../../editor/page/events.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { EMAIL_MARK } from '../../secrets/texts.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { isSamePath, movedPath, relativePath } from '../../workspace/paths.ts';
import { type FileActionEdit, type FileActionRecord, isEmptyFile, writesWhole } from '../actions.ts';
import { asMeant } from '../meant.ts';
import { isDone, linesOf, mergedTextOf, newTextIfItFits } from '../new-text.ts';
import { addressesFor, secretsTaken } from '../restore-redacted.ts';

/** Empty where there is none, or no folder is open. */
export const fullPathOf = ({ path }: FileActionRecord): string => resolveActionFilePath(path, folder.peek());

interface Move {
  /** When it was, in ms since the epoch; no two have the same. */
  readonly number: number;
  readonly from: string;
  readonly to: string;
}

/**
 * What the person has renamed or moved, the last one first. The agent goes on calling it as it was called at the prompt, and what
 * it changes there may wait for a review over the next start.
 */
const renamed = openStoredList('kuv_ide_renamed', (one): one is Move => isJsonObject(one));
const MOST_RENAMED = 200;
const countRenamed = (): number => renamed.now.peek()[0]?.number ?? 0;
onMoved(({ from, to }) => {
  const number = Math.max(Date.now(), countRenamed() + 1);
  renamed.change((moves) => [{ number, from, to }, ...moves].slice(0, MOST_RENAMED));
});

/** Where a file lies by now that was at this path after an earlier renaming, or at a time. */
export const placeNow = (path: string, renamedBefore: number): string =>
  renamed.now
    .peek()
    .filter(({ number }) => number > renamedBefore)
    .reduceRight((at, { from, to }) => movedPath(at, from, to), path);

/** A change of the agent's for its file under the name that this has by now. */
export function underNewName(action: FileActionRecord): FileActionRecord {
  const { renamedBefore = countRenamed() } = action.meta ?? {};
  const place = fullPathOf(action);
  const now = placeNow(place, renamedBefore);
  if (now === place) return action;
  const meta = { ...action.meta, renamedBefore: countRenamed() };
  return { ...action, path: relativePath(folder.peek(), now), meta };
}

const keyOf = (path: string): string => documentAt(path)?.path ?? path;

function losesLines(before: string | undefined, after: string | undefined, seen: string): boolean {
  const left = new Set(linesOf(after));
  return linesOf(before).some((line) => line.trim() && !left.has(line) && !seen.includes(line.trim()));
}

const isWhole = (action: FileActionRecord): boolean => writesWhole(action) || action.full_file === true;

/** The edits without those that the text has got since it read as at `first`. */
function editsLeft(action: FileActionRecord, first: string, text: string): FileActionEdit[] | undefined {
  let now = text;
  return action.edits?.filter((edit) => {
    const after = newTextIfItFits(now, { ...action, edits: [edit] });
    if (after === now || isDone(edit, first, now)) return false;
    now = after ?? now;
    return true;
  });
}

/** What a file reads like for the agent, while its changes are gone through; undefined where there is none. */
interface FileOfAgent {
  readonly first: string | undefined;
  now: string | undefined;
}

export class GivenTexts {
  readonly #renamedBefore = countRenamed();
  /** What files read like as far as it knows, by absolute path. */
  readonly #texts = new Map<string, string>();
  /** Those that it has seen. */
  readonly #seen = new Set<string>();
  /** Files that it has changed itself since the prompt, as they were before that. */
  readonly #written = new Map<string, string>();

  /** The agent is shown these, by absolute path. What is typed into any other file from now on is new to it as well. */
  show(texts: ReadonlyMap<string, string>): void {
    for (const document of documents.peek()) this.#texts.set(document.path, document.read());
    for (const [path, text] of texts) this.#know(path, text);
  }

  #know(path: string, text: string): void {
    this.#texts.set(path, text);
    this.#seen.add(path);
  }

  /** What it has written itself it knows. */
  follow(written: readonly FileActionRecord[]): void {
    for (const action of written) {
      const { base = '', renaming } = action.meta ?? {};
      const text = renaming ? undefined : newTextIfItFits(base, action);
      if (text === undefined) continue;
      const key = keyOf(fullPathOf(action));
      this.#know(key, text);
      if (!this.#written.has(key)) this.#written.set(key, base);
    }
  }

  /**
   * Its changes, each with the text that it was made from. It has also read what its commands have `printed`, and goes on from what
   * is `waiting`.
   */
  async root(
    actions: readonly FileActionRecord[],
    printed = '',
    waiting: readonly FileActionRecord[] = [],
  ): Promise<FileActionRecord[]> {
    const files = new Map<string, FileOfAgent>();
    let rooted: FileActionRecord[] = [];
    const take = async (action: FileActionRecord): Promise<void> => {
      const path = fullPathOf(action);
      if (isRenaming(action)) {
        // What somebody has typed since the prompt goes along, and what waits for a review.
        const content = files.has(path)
          ? files.get(path)!.now
          : withAll(waiting, path, await this.#textNow(path));
        if (content !== undefined) {
          if (!files.has(path)) files.set(path, { first: content, now: content });
          const meta = { ...action.meta, renaming: { from: action.path, to: action.to } };
          await take({ type: 'create_file', path: action.to, content, meta });
          return take({ type: 'delete_file', path: action.path, meta });
        }
      }
      const file = files.get(path) ?? (await this.#fileAt(path));
      files.set(path, file);
      const before = rooted.filter((other) => other.path === action.path);
      const saysAll =
        isWhole(action) &&
        !isEmptyFile(action) &&
        newTextIfItFits(file.first ?? '', action) !== undefined &&
        !before.some(({ meta }) => meta?.renaming);
      if (saysAll) {
        rooted = rooted.filter((other) => !before.includes(other));
        file.now = file.first;
      }
      const text = file.now;
      const isBlind =
        isWhole(action) &&
        // What a plan was made from is not known here.
        this.#texts.size > 0 &&
        !this.#seen.has(keyOf(path)) &&
        losesLines(text, action.content, printed);
      const first = this.#written.get(keyOf(path)) ?? file.first ?? '';
      const edits = editsLeft(action, first, text ?? '');
      // What it has done itself needs no word.
      if (edits?.length === 0 && text !== first) return;
      const left = edits ? { ...action, edits } : action;
      const next = newTextIfItFits(text ?? '', left);
      // An edit that does not fit what it was made from may fit what stands there by now.
      const base = next === undefined ? undefined : text;
      const renamedBefore = this.#renamedBefore;
      const meta = { ...action.meta, base, isNew: text === undefined, isBlind, renamedBefore };
      rooted.push({ ...left, meta });
      file.now = action.type === 'delete_file' ? undefined : (next ?? text);
    };
    for (const sent of await inFolder(actions)) await take(this.#knowingAddresses(sent, printed));
    return withMovedKeys(rooted.map(underNewName), [...files.values()]);
  }

  #knowingAddresses(action: FileActionRecord, printed: string): FileActionRecord {
    const { content = '', edits = [] } = action;
    const text = [content, ...edits.map(({ new_text }) => new_text)].join('\n');
    if (!text.includes(EMAIL_MARK)) return action;
    const seen = [...this.#seen].map((path) => this.#texts.get(path) ?? '');
    return { ...action, meta: { ...action.meta, addresses: addressesFor(text, [...seen, printed]) } };
  }

  async #fileAt(path: string): Promise<FileOfAgent> {
    const text = this.#texts.get(keyOf(path)) ?? (path ? await this.#textNow(path) : undefined);
    return { first: text, now: text };
  }

  #textNow = (path: string): Promise<string | undefined> =>
    textOf(placeNow(path, this.#renamedBefore)).catch(() => undefined);

  /** Whether a file still reads as it knows it; undefined where it knows nothing. */
  async isUnchanged(path: string): Promise<boolean | undefined> {
    const known = this.#texts.get(keyOf(path));
    return known === undefined ? undefined : (await textOf(path).catch(() => undefined)) === known;
  }

  /** Nothing more comes of it. */
  forget(): void {
    this.#texts.clear();
  }
}

/** "Move the key to .env": the agent has never seen it, so such a file is told what the same answer takes out of others. */
function withMovedKeys(actions: FileActionRecord[], files: readonly FileOfAgent[]): FileActionRecord[] {
  const isForKeys = ({ content, path }: FileActionRecord) =>
    content?.includes('[REDACTED') && isSecretFile(path);
  if (!actions.some(isForKeys)) return actions;
  const moved = files.flatMap(({ first = '', now = '' }) => secretsTaken(first, now) || []).join('\n');
  return actions.map((action) =>
    isForKeys(action) ? { ...action, meta: { ...action.meta, moved } } : action,
  );
}

/** The text of a file with those changes of it that fit. */
const withAll = (actions: readonly FileActionRecord[], path: string, text?: string): string | undefined =>
  actions
    .filter((action) => fullPathOf(action) === path)
    .reduce((now, action) => {
      try {
        return mergedTextOf(now, action).text;
      } catch {
        return now;
      }
    }, text);

async function inFolder(actions: readonly FileActionRecord[]): Promise<readonly FileActionRecord[]> {
  const root = folder.peek();
  if (!root || !actions.length) return actions;
  await refreshTree();
  const files = workspaceFiles.peek().map(({ fullPath }) => relativePath(root, fullPath));
  return asMeant(actions, root, files);
}

/** Where the system does not tell letter case apart, "a.js" and "A.js" are one file, which has to stay. */
const isRenaming = (action: FileActionRecord): action is FileActionRecord & { readonly to: string } =>
  !!action.to && !isSamePath(fullPathOf(action), fullPathOf({ ...action, path: action.to }));
