/** Where one was in each file: cursor and scroll position. One goes on there when it opens again, also the next day. */
import type * as Monaco from 'monaco-editor/editor.js';
import { readStored, writeStored } from '../../../ui/storage.ts';
import { isUntitledPath } from '../drafts.ts';

export type Place = Monaco.editor.ICodeEditorViewState | null;
const PLACES = 'kuv_ide_places';
/** By path; the last ones come last. */
const left = new Map(Object.entries((readStored(PLACES) ?? {}) as Record<string, Place>));

export const lastPlace = (path: string): Place | undefined => left.get(path);

export function keepPlace(path: string, place: Place): void {
  left.delete(path);
  left.set(path, place);
}

export function storePlaces(): void {
  const files = [...left].filter(([path]) => !isUntitledPath(path)).slice(-50);
  writeStored(PLACES, Object.fromEntries(files.map(([path, place]) => [path, withoutSelection(place)])));
}

/** The first key of the next day would replace what somebody had selected to copy it. */
const withoutSelection = (place: Place): Place =>
  place && {
    ...place,
    cursorState: place.cursorState
      .slice(0, 1)
      .map(({ position }) => ({ inSelectionMode: false, selectionStart: position, position })),
  };
