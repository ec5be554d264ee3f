/** Keeps the drafts of unsaved text, and hands them to the page that asks for them first. */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject } from '../../../json.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { onEntryDeleted, onEntryMoved, onFileSaved } from '../../workspace/host/file-handlers.ts';
import { attempt, hashAt } from '../../workspace/host/text.ts';
import { isSamePath, isWithin, movedPath } from '../../workspace/paths.ts';
import { editorChannels } from '../channels.ts';
import { type DraftSnapshot, type DraftSync, type EditorDraftEntry, isUntitledPath } from '../drafts.ts';
import { fileText } from '../file-text.ts';
import { openDraftPlaces } from './draft-places.ts';
import { type Draft, type Drafts, type DraftsFile, tryWriting } from './drafts-file.ts';

/** Tells which files have unsaved text: those that a window names of its own, and all that others have. */
export type UnsavedTest = (own: readonly string[], window: PageWindow) => (path: string) => boolean;

export function registerDrafts({ bridge, userData }: { bridge: Bridge; userData: UserData }): UnsavedTest {
  const { untitled, placeOf, openAgain, latest, takeAlong } = openDraftPlaces(userData);

  /** The page behind each name under which drafts are held. */
  const pages = new Map<string, PageWindow>();
  const pageOf = ({ window = '' }: Draft) => pages.get(window);
  const isHeld = (draft: Draft) => pageOf(draft)?.isOpen === true;

  bridge.handle(editorChannels.monacoDraftsSync, (sync: DraftSync, from) => {
    const sent = Object.entries(isJsonObject(sync) ? sync : {});
    const needsFolder = ([path, draft]: (typeof sent)[number]) =>
      !isUntitledPath(path) && draft?.folder === undefined;
    if (!activeWorkspace() && sent.every(needsFolder)) {
      throw new Refusal('No workspace loaded');
    }
    const changed = new Map<DraftsFile, Map<string, readonly Draft[]>>();
    for (const [path, draft] of sent) {
      if (typeof draft?.value !== 'string') continue;
      const { window = '', folder } = draft;
      const isRescued = folder !== undefined;
      if (isRescued) openAgain(path, folder);
      const { key, file, isLinkedOut } = placeOf(path);
      if (!file) continue;
      if (!isRescued) pages.set(window, from);
      const all = changed.get(file) ?? new Map(file.drafts);
      const others = (all.get(key) ?? []).filter((other) => (other.window ?? '') !== window);
      const isDropped = !draft.value.trim() && draft.base === undefined;
      const entry = { ...entryOf(draft), ...(isLinkedOut && { path }) };
      changed.set(file, all.set(key, isDropped ? others : [entry, ...others]));
    }
    for (const [file, all] of changed) attempt('Quorvia', () => file.write(all));
    return {};
  });

  bridge.handle(editorChannels.changeDraft, ({ changes, length, ...about }, from) => {
    const { path, window = '', base } = about;
    const { key, file, isLinkedOut } = placeOf(path);
    const find = () => file?.drafts.get(key)?.find((draft) => draft.window === window);
    // the first change is one of the file itself
    if (file && !find() && base && hashAt(key) === base) {
      pages.set(window, from);
      const { text } = fileText(readFileSync(key, 'utf8'));
      const entry = { ...entryOf({ ...about, value: text }), ...(isLinkedOut && { path }) };
      attempt('Quorvia', () =>
        file.write(new Map(file.drafts).set(key, [entry, ...(file.drafts.get(key) ?? [])])),
      );
    }
    const draft = find();
    if (!file || !draft || draft.base !== base) return { isKnown: false };
    return { isKnown: attempt('Quorvia', () => file.append(draft, changes, length)) };
  });

  bridge.handle(editorChannels.monacoDraftsLoad, (request, from) => {
    const only = request?.path ? placeOf(request.path) : undefined;
    // the folder of a single file may have been left since
    const file = only ? only.file : latest()?.file;
    if (!activeWorkspace() || !file) return { snapshot: {} };
    if (!only) takeAlong();
    // a page that comes back to its folder takes up its own as well
    const isFree = (draft: Draft) => !isHeld(draft) || pageOf(draft) === from;
    const isWanted = (draft: Draft, key: string) => isFree(draft) && (!only || key === only.key);
    const open = new Set(request?.open?.map((path) => placeOf(path).key));
    const snapshot = take(file, request?.window ?? '', from, isWanted, open);
    return { snapshot, savedAt: file.savedAt };
  });

  bridge.handle(editorChannels.takeUntitledDrafts, ({ window }, from) => ({
    drafts: take(untitled, window, from, (draft) => !isHeld(draft)),
  }));

  /**
   * Hands over the drafts that are wanted. Where several windows have left texts for one file, the latest goes with
   * the file, and the others become untitled texts.
   */
  function take(
    file: DraftsFile,
    window: string,
    from: PageWindow,
    isWanted: (draft: Draft, key: string) => boolean,
    open: ReadonlySet<string> = new Set(),
  ): DraftSnapshot {
    pages.set(window, from);
    const all = new Map(file.drafts);
    const further = new Map(untitled.drafts);
    const snapshot: Record<string, EditorDraftEntry> = {};
    for (const [key, drafts] of file.drafts) {
      const isOpen = open.has(key);
      const wanted = drafts.filter((draft) => isWanted(draft, key) && !(isOpen && pageOf(draft) === from));
      // a page may hand over twice what an earlier one has rescued
      const texts = wanted
        .flatMap(file.whole)
        .filter(({ value }, at, all) => all.findIndex((other) => other.value === value) === at);
      const first = isOpen ? undefined : texts.shift();
      if (first) snapshot[key] = { ...first, window };
      const left = drafts.filter((draft) => !wanted.includes(draft));
      all.set(key, first ? [snapshot[key]!, ...left] : left);
      for (const other of texts) {
        further.set(`untitled://${crypto.randomUUID()}`, [{ ...other, name: basename(key), window: '' }]);
      }
    }
    // on a full disk all stays where it is, and can be read all the same
    const hasFurther = further.size > untitled.drafts.size;
    const isKept = !hasFurther || tryWriting(untitled, further);
    if (isKept && (hasFurther || Object.keys(snapshot).length)) file.handOver(all);
    return snapshot;
  }

  bridge.listen(editorChannels.leaveDrafts, ({ window }) => void pages.delete(window));

  bridge.handle(editorChannels.getUnsavedTexts, ({ path, below }) => {
    const { key: place, file } = placeOf(path);
    const drafts: Record<string, EditorDraftEntry> = {};
    for (const [key, all] of file?.drafts ?? []) {
      const [latest] = (below ? isWithin(place, key) : key === place) ? all.flatMap(file!.whole) : [];
      if (latest) drafts[key] = latest;
    }
    return { drafts };
  });

  bridge.handle(editorChannels.saveElsewhere, async ({ path }, from) => {
    const { key, file } = placeOf(path);
    const holders = new Set(file?.drafts.get(key)?.map(pageOf));
    for (const window of holders) {
      if (window?.isOpen && window !== from) {
        await bridge.deliver(window, editorChannels.onSaveAsked, { path: key }).catch(() => {});
      }
    }
    return {};
  });

  // What the window that saved had sent before is older than the file now; of the others, the same text ends.
  onFileSaved(({ path, content, by }) => {
    const { key, file } = placeOf(path);
    const drafts = file?.drafts.get(key);
    if (!file || !drafts) return;
    const isInFile = (draft: Draft) =>
      file.whole(draft).every(({ value, encoding }) => (encoding ? '\uFEFF' : '') + value === content);
    const left = drafts.filter((draft) => pageOf(draft) !== by && !isInFile(draft));
    tryWriting(file, new Map(file.drafts).set(key, left));
  });

  onEntryMoved((from, to) =>
    changeUnder(from, (drafts) => {
      const moved = new Map<string, readonly Draft[]>();
      for (const [key, all] of drafts) {
        const place = movedPath(key, from, to);
        moved.set(place, [...(moved.get(place) ?? []), ...all]);
      }
      return moved;
    }),
  );

  // another window still shows its own text, and may have gone on with it since the person was asked
  onEntryDeleted((path, by) =>
    changeUnder(path, (drafts) => {
      const isLeft = (draft: Draft) => isHeld(draft) && pageOf(draft) !== by;
      return new Map([...drafts].map(([key, all]) => [key, isWithin(path, key) ? all.filter(isLeft) : all]));
    }),
  );

  function changeUnder(path: string, change: (drafts: Drafts) => Drafts): void {
    const { file } = placeOf(path);
    if (file && [...file.drafts.keys()].some((key) => isWithin(path, key))) {
      tryWriting(file, change(file.drafts));
    }
  }

  return (own, window) => (path) => {
    const { key, file } = placeOf(path);
    const isElsewhere = file?.drafts.get(key)?.some((draft) => pageOf(draft) !== window);
    return isElsewhere || own.some((open) => isSamePath(open, path));
  };
}

function entryOf({ value, language, savedMs, window, base, encoding, eol, name }: DraftSync[string]): Draft {
  return {
    lang: typeof language === 'string' ? language : '',
    value,
    savedMs: typeof savedMs === 'number' ? savedMs : Date.now(),
    ...(base !== undefined && { base }),
    ...(encoding && { encoding }),
    ...(eol && { eol }),
    ...(window && { window }),
    ...(name && { name }),
  };
}
