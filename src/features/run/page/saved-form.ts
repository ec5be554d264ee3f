/**
 * A form whose content is saved under a name for the open folder: what is run, debugged, or given to the shell as a task.
 * All its fields are texts.
 */
import { batch, computed, type ReadonlySignal, signal } from '@preact/signals';
import { isJsonObject, type JsonObject, recordOf } from '../../../json.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { openForFolder } from '../../workspace/page/storage.ts';

export interface Named {
  readonly name: string;
}
type Saved<F> = F & { readonly id: string };

export interface SavedForm<F extends Named> {
  /** As it stands in the fields. */
  readonly now: ReadonlySignal<F>;
  /** The newest first. */
  readonly all: ReadonlySignal<readonly Saved<F>[]>;
  /** The one that the form shows; none while it holds a new one. */
  readonly active: ReadonlySignal<Saved<F> | undefined>;
  edit(change: Partial<F>): void;
  /** Without an id the form holds a new one. */
  select(id?: string): void;
  /** In place of the active one, or as a new one. Undefined, and said, while the form lacks what it is for. */
  keep(): Saved<F> | undefined;
  /** The same, and says so. */
  save(): void;
  /** The first of the others takes its place. */
  remove(): void;
}

interface FormOptions<F extends Named> {
  /** Of the storage's key. */
  readonly prefix: string;
  /** What the person calls what is saved. */
  readonly kind: string;
  /** So many are read. */
  readonly most: number;
  readonly empty: F;
  /** What it is for, and what is said where that is missing. */
  readonly needs: readonly [field: keyof F & string, otherwise: string];
}

export function openSavedForm<F extends Named>({
  prefix,
  kind,
  most,
  empty,
  needs,
}: FormOptions<F>): SavedForm<F> {
  const saved = openForFolder(prefix, (stored): readonly Saved<F>[] =>
    Array.isArray(stored)
      ? stored
          .slice(0, most)
          .filter(isJsonObject)
          .map((fields) => read(fields))
      : [],
  );
  const all = saved.now;
  const activeId = signal('');
  const active = computed(() => all.value.find(({ id }) => id === activeId.value));
  const now = signal(empty);
  /** What the form held before the person changed something. */
  let shown = empty;
  const show = (fields: F = empty) => void (now.value = shown = fields);
  // Another window may have saved it anew: what is being typed here stays.
  active.subscribe((one) => {
    if (one && now.peek() === shown) show(one);
  });

  /** A field that is no text counts as missing. */
  function read(fields: JsonObject, id = fields.id): Saved<F> {
    const texts = Object.entries({ ...empty, name: kind[0]!.toUpperCase() + kind.slice(1) }).map(
      ([field, usual]) => [field, (typeof fields[field] === 'string' && fields[field].trim()) || usual],
    );
    return { ...Object.fromEntries(texts), id: typeof id === 'string' ? id : '' };
  }

  const select = (id = '') =>
    batch(() => {
      activeId.value = id;
      show(active.peek());
    });
  folder.subscribe(() => select(all.peek()[0]?.id));

  function keep(): Saved<F> | undefined {
    const [field, otherwise] = needs;
    const before = active.peek();
    const record = read(recordOf(now.peek()), before?.id ?? newId());
    if (!record[field]) {
      showStatus(otherwise);
      return undefined;
    }
    const isRecord = ({ id }: Saved<F>) => id === record.id;
    saved.change((others) =>
      others.some(isRecord) ? others.map((one) => (isRecord(one) ? record : one)) : [record, ...others],
    );
    select(record.id);
    return record;
  }

  return {
    now,
    all,
    active,
    edit: (fields) => void (now.value = { ...now.peek(), ...fields }),
    select,
    keep,
    save() {
      const kept = keep();
      if (kept) showStatus(`Saved ${kind}: ${kept.name}`);
    },
    remove() {
      const gone = active.peek();
      if (!gone) return;
      saved.change((now) => now.filter(({ id }) => id !== gone.id));
      select(all.peek()[0]?.id);
      showStatus(`Deleted ${kind}: ${gone.name}`);
    },
  };
}

const newId = () => `${Date.now()}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;
