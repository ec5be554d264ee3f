/** What is to be run or debugged: as it stands in a form, and as it is saved for the folder. */
import { type ReadonlySignal, signal, untracked } from '@preact/signals';
import { showStatus } from '../../status/page/status.ts';
import { openSaved, type Saved, type SavedList } from './saved.ts';

export interface Program {
  readonly name: string;
  readonly runtime: string;
  readonly targetPath: string;
  /** Separated by white space. */
  readonly args: string;
}

type SavedProgram = Program & Saved;

export interface ProgramForm {
  readonly now: ReadonlySignal<Program>;
  readonly saved: SavedList<SavedProgram>;
  edit(change: Partial<Program>): void;
  /** Without an id the form holds a new one. */
  select(id?: string): void;
  /** Undefined, and said, while there is no file. */
  keep(): SavedProgram | undefined;
  /** The same, and says so. */
  save(): void;
  remove(): void;
}

interface ProgramFormOptions {
  /** Of the storage's key. */
  readonly prefix: string;
  /** What the person calls what is saved. */
  readonly kind: string;
  readonly noTarget: string;
}

const EMPTY: Program = { name: '', runtime: 'node', targetPath: '', args: '' };

export function openProgramForm({ prefix, kind, noTarget }: ProgramFormOptions): ProgramForm {
  const unnamed = kind[0]!.toUpperCase() + kind.slice(1);
  const saved = openSaved<SavedProgram>({
    prefix,
    most: 30,
    read: ({ id = '', name = '', runtime = '', targetPath = '', args = '' }) => ({
      id,
      name: name || unnamed,
      runtime: runtime || 'node',
      targetPath,
      args,
    }),
  });
  const now = signal(EMPTY);
  const show = (program = EMPTY) => void (now.value = program);
  saved.active.subscribe((program) => untracked(() => show(program)));

  function keep(): SavedProgram | undefined {
    const { name, runtime, targetPath, args } = now.peek();
    if (targetPath.trim()) {
      return saved.save({
        name: name.trim() || unnamed,
        runtime,
        targetPath: targetPath.trim(),
        args: args.trim(),
      });
    }
    showStatus(noTarget);
    return undefined;
  }

  return {
    now,
    saved,
    edit: (change) => show({ ...now.peek(), ...change }),
    select(id = '') {
      saved.select(id);
      show(saved.active.peek());
    },
    keep,
    save() {
      const kept = keep();
      if (kept) showStatus(`Saved ${kind}: ${kept.name}`);
    },
    remove() {
      const gone = saved.remove();
      if (gone) showStatus(`Deleted ${kind}: ${gone.name}`);
    },
  };
}
