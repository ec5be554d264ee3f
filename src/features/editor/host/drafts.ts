/** Keeps the drafts of unsaved text, and hands them to the page that asks for them first. */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject } from '../../../json.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { decodeText } from '../../workspace/host/encoding.ts';
import { onEntryDeleted, onEntryMoved, onFileSaved } from '../../workspace/host/file-handlers.ts';
import { attempt, hashAt } from '../../workspace/host/text.ts';
import { onFolderCopied } from '../../workspace/host/workspace.ts';
import { isSamePath, isWithin, movedPath } from '../../workspace/paths.ts';
import { editorChannels } from '../channels.ts';
import { type DraftSnapshot, type DraftSync, isUntitledPath } from '../drafts.ts';
import { fileText } from '../file-text.ts';
import { type DraftStore, openDraftStore } from './draft-store.ts';
import { type Draft, goOnWith, wholeDraft } from './drafts-file.ts';

/** Tells which files have unsaved text: those that a window names of its own, and all that others have. */
export type UnsavedTest = (own: readonly string[], window: PageWindow) => (path: string) => boolean;

export function registerDrafts({ bridge, userData }: { bridge: Bridge; userData: UserData }): UnsavedTest {
  const store = openDraftStore(userData);
  const held = openHolding(store);
  takeFromPages(bridge, store, held);
  giveToPages(bridge, store, held);
  followFiles(store, held);
  return (own, window) => (path) =>
    held.draftsOf(path).some((draft) => held.pageOf(draft) !== window) ||
    own.some((open) => isSamePath(open, path));
}

type Holding = ReturnType<typeof openHolding>;

/** Knows which page holds a draft: nobody else gets it meanwhile. */
function openHolding(store: DraftStore) {
  /** By the names that drafts give them. */
  const pages = new Map<string, PageWindow>();
  const pageOf = ({ window = '' }: Draft) => pages.get(window);
  const keyOf = (path: string) => store.placeOf(path).key;
  return {
    pages,
    pageOf,
    isHeld: (draft: Draft): boolean => pageOf(draft)?.isOpen === true,
    keyOf,
    draftsOf(path: string): readonly Draft[] {
      const key = keyOf(path);
      return store.drafts.filter((draft) => draft.key === key);
    },
  };
}

function takeFromPages(bridge: Bridge, store: DraftStore, { pages, draftsOf }: Holding): void {
  bridge.handle(editorChannels.monacoDraftsSync, (sync: DraftSync, from) => {
    const sent = Object.entries(isJsonObject(sync) ? sync : {});
    const needsFolder = ([path, draft]: (typeof sent)[number]) =>
      !isUntitledPath(path) && draft?.folder === undefined;
    if (!activeWorkspace() && sent.every(needsFolder)) {
      throw new Refusal('No workspace loaded');
    }
    let all = store.drafts;
    for (const [path, draft] of sent) {
      if (typeof draft?.value !== 'string') continue;
      const { window = '', folder } = draft;
      // nobody holds a rescued one
      if (folder === undefined) pages.set(window, from);
      const entry = entryOf(draft, store.placeOf(path, folder));
      const others = all.filter((other) => other.key !== entry.key || (other.window ?? '') !== window);
      const isDropped = !draft.value.trim() && draft.base === undefined;
      all = isDropped ? others : [entry, ...others];
    }
    attempt('Quorvia', () => store.write(all));
    return {};
  });

  bridge.handle(editorChannels.changeDraft, ({ changes, length, ...about }, from) => {
    const { path, window = '', base } = about;
    const find = () => draftsOf(path).find((draft) => draft.window === window);
    const place = store.placeOf(path);
    return attempt('Quorvia', () => {
      // the first change is one of the file itself
      if (!find() && base && hashAt(place.key) === base) {
        pages.set(window, from);
        const { text } = fileText(decodeText(readFileSync(place.key)) ?? '');
        store.write([entryOf({ ...about, value: text }, place), ...store.drafts]);
      }
      // the disk may not know yet who holds the text
      else store.write(store.drafts);
      const draft = find();
      return { isKnown: draft !== undefined && draft.base === base && goOnWith(draft, changes, length) };
    });
  });

  bridge.listen(editorChannels.leaveDrafts, ({ window }) => void pages.delete(window));
}

function giveToPages(bridge: Bridge, store: DraftStore, held: Holding): void {
  const { pages, pageOf, isHeld, keyOf, draftsOf } = held;

  bridge.handle(editorChannels.monacoDraftsLoad, (request, from) => {
    if (!activeWorkspace()) return { snapshot: {} };
    const { window = '', path, open = [] } = request ?? {};
    const { drafts, savedAt } = path ? { drafts: draftsOf(path), savedAt: 0 } : store.ofLatest();
    const opened = new Set(open.map(keyOf));
    // a page that comes back to its folder takes up its own as well, except what it has open
    const free = drafts.filter((draft) => (pageOf(draft) === from ? !opened.has(draft.key) : !isHeld(draft)));
    return { snapshot: handOver(free, window, from, opened), savedAt };
  });

  bridge.handle(editorChannels.takeUntitledDrafts, ({ window }, from) => {
    const free = store.drafts.filter((draft) => isUntitledPath(draft.key) && !isHeld(draft));
    return { drafts: handOver(free, window, from, new Set()) };
  });

  /**
   * Where several windows have left texts for one file, the latest goes with the file unless the page has that open, and the
   * others become untitled texts.
   */
  function handOver(
    taken: readonly Draft[],
    window: string,
    from: PageWindow,
    open: ReadonlySet<string>,
  ): DraftSnapshot {
    pages.set(window, from);
    // a page may hand over twice what an earlier one has rescued
    const texts = taken
      .flatMap(wholeDraft)
      .filter(({ key, value }, at, all) => all.findIndex((o) => o.key === key && o.value === value) === at);
    const snapshot: Record<string, Draft> = {};
    const handed = texts.map((draft) => {
      const { key } = draft;
      if (!open.has(key) && !snapshot[key]) return (snapshot[key] = { ...draft, window });
      const untitled = { key: `untitled://${crypto.randomUUID()}`, folder: '', window: '' };
      return { ...draft, ...untitled, name: basename(key) };
    });
    store.tryWriting([...handed, ...store.drafts.filter((draft) => !taken.includes(draft))]);
    return snapshot;
  }

  bridge.handle(editorChannels.getUnsavedTexts, ({ path, below }) => {
    const place = keyOf(path);
    const found = store.drafts.filter(({ key }) => (below ? isWithin(place, key) : key === place));
    // of several texts for one file the latest stays
    const texts = found.flatMap(wholeDraft).reverse();
    return { drafts: Object.fromEntries(texts.map((draft) => [draft.key, draft])) };
  });

  bridge.handle(editorChannels.saveElsewhere, async ({ path }, from) => {
    for (const window of new Set(draftsOf(path).map(pageOf))) {
      if (window?.isOpen && window !== from) {
        await bridge.deliver(window, editorChannels.onSaveAsked, { path: keyOf(path) }).catch(() => {});
      }
    }
    return {};
  });
}

/** A draft ends with its file, or once it stands there, and goes where that goes. */
function followFiles(store: DraftStore, { pageOf, isHeld, keyOf }: Holding): void {
  const drop = (isOver: (draft: Draft) => boolean) =>
    store.tryWriting(store.drafts.filter((draft) => !isOver(draft)));

  // What the window that saved had sent before is older than the file now. Others that are open still show their text, and end its
  // draft themselves: the file may lose it again.
  onFileSaved(({ path, content, by }) => {
    const key = keyOf(path);
    const isInFile = (draft: Draft) =>
      wholeDraft(draft).every(({ value, encoding }) => (encoding ? '\uFEFF' : '') + value === content);
    drop((draft) => draft.key === key && (pageOf(draft) === by || (!isHeld(draft) && isInFile(draft))));
  });

  const moved = (draft: Draft, from: string, to: string): Draft => ({
    ...draft,
    key: movedPath(draft.key, from, to),
    folder: movedPath(draft.folder, from, to),
  });
  onEntryMoved((from, to) =>
    store.tryWriting(
      store.drafts.map((draft) => (isWithin(from, draft.key) ? moved(draft, from, to) : draft)),
    ),
  );
  // One goes on in the copy with what one sees, and the files that it came from stay as they were.
  onFolderCopied((from, to) => {
    const copies = store.drafts.filter(({ key }) => isWithin(from, key));
    store.tryWriting([
      ...store.drafts,
      ...copies.map((draft) => ({ ...moved(draft, from, to), window: '' })),
    ]);
  });

  // another window still shows its own text, and may have gone on with it since the person was asked
  onEntryDeleted((path, by) =>
    drop((draft) => isWithin(path, draft.key) && !(isHeld(draft) && pageOf(draft) !== by)),
  );
}

function entryOf(
  { value, language, savedMs, window, base, encoding, eol, name }: DraftSync[string],
  place: Pick<Draft, 'key' | 'folder' | 'path'>,
): Draft {
  return {
    ...place,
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
