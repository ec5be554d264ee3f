/** What a person saves under a name for the open folder, newest first, and the one that a form shows. */
import { batch, computed, type ReadonlySignal, signal } from '@preact/signals';
import { isJsonObject } from '../../../json.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';

export interface Saved {
  readonly id: string;
  readonly name: string;
}

export interface SavedList<R extends Saved> {
  readonly all: ReadonlySignal<readonly R[]>;
  /** None while the form holds a new one. */
  readonly active: ReadonlySignal<R | undefined>;
  select(id: string): void;
  /** In place of the active one, or as a new one before all others. */
  save(fields: Omit<R, 'id'>): R;
  /** Removes the active one; the first of the others follows it. */
  remove(): R | undefined;
}

interface SavedOptions<R extends Saved> {
  /** Of the storage's key. */
  readonly prefix: string;
  /** So many are read. */
  readonly most: number;
  readonly read: (fields: Readonly<Record<string, string>>) => R;
}

export function openSaved<R extends Saved>({ prefix, most, read }: SavedOptions<R>): SavedList<R> {
  const all = signal<readonly R[]>([]);
  const activeId = signal('');
  const active = computed(() => all.value.find(({ id }) => id === activeId.value));
  const change = (to: readonly R[], shown: string) => {
    batch(() => {
      all.value = to;
      activeId.value = shown;
    });
    writeForFolder(prefix, to);
  };
  folder.subscribe((path) => {
    const stored = readForFolder(prefix, path);
    const found = Array.isArray(stored) ? stored.slice(0, most).filter(isJsonObject) : [];
    batch(() => {
      all.value = found.map((fields) => read(textsIn(fields)));
      activeId.value = all.value[0]?.id ?? '';
    });
  });
  return {
    all,
    active,
    select: (id) => void (activeId.value = id),
    save(fields) {
      const before = active.peek();
      const record = { ...fields, id: before?.id ?? newId() } as R;
      const others = all.peek();
      change(before ? others.map((one) => (one === before ? record : one)) : [record, ...others], record.id);
      return record;
    },
    remove() {
      const gone = active.peek();
      const left = all.peek().filter((one) => one !== gone);
      if (gone) change(left, left[0]?.id ?? '');
      return gone;
    },
  };
}

const newId = () => `${Date.now()}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;

/** A field that is no text counts as missing. */
const textsIn = (fields: object): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => typeof value === 'string'));
