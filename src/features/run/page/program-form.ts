/**
 * What is to be run or debugged: the program that was last in view, until the person types or picks another one here. What
 * is only followed is never saved.
 */
import { effect, signal } from '@preact/signals';
import { currentDocument, documents, type OpenDocument } from '../../editor/page/documents.ts';
import { isHtmlPath } from '../../preview/pages.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';
import { runtimeForName, runtimeOf } from '../runtimes.ts';
import { programOf } from './program-of.ts';
import { openSavedForm, type SavedForm } from './saved-form.ts';

export interface Program extends RunTarget {
  readonly name: string;
  /** Separated by white space. */
  readonly args: string;
}

export interface ProgramForm extends SavedForm<Program> {
  /** The file in view, or another one, whatever it is, or its program; the form follows again. */
  takeCurrent(document?: OpenDocument, program?: RunTarget): boolean;
  /** A file stands there that somebody has chosen. */
  isPicked(): boolean;
  /** As it is to be started, and saved where it was picked. Undefined, and said, without a file. */
  toStart(): Program | undefined;
  /** What was typed for this program: no other one gets it. */
  argsFor(path: string): string;
}

interface ProgramFormOptions {
  readonly prefix: string;
  readonly kind: string;
  readonly noTarget: string;
  /** Pages are followed too. */
  readonly takesPages?: boolean;
  /** What is in view now is there for another reason than to be started. */
  readonly isLed?: () => boolean;
}

/** What was typed for a program, in either form: it gets that however it is started. */
const typed = new Map<string, string>();
const lastTyped = signal({ targetPath: '', args: '' });

export function openProgramForm({
  prefix,
  kind,
  noTarget,
  takesPages,
  isLed,
}: ProgramFormOptions): ProgramForm {
  const form = openSavedForm<Program>({
    prefix,
    kind,
    most: 30,
    empty: { name: '', runtime: 'node', targetPath: '', args: '' },
    needs: ['targetPath', noTarget],
  });
  const argsFor = (path: string): string => {
    const { targetPath, args } = form.now.peek();
    return !targetPath || targetPath === path ? args : (typed.get(path) ?? '');
  };
  let isPicked = false;
  /** A start saves under the kind's own name. */
  const hasName = () => (form.active.peek()?.name ?? kind).toLowerCase() !== kind;

  const programIn = (document: OpenDocument | undefined): RunTarget | undefined => {
    const path = document?.path ?? '';
    if (!document || !folder.value || !isWithin(folder.value, path)) return undefined;
    const runtime = takesPages && isHtmlPath(path) ? 'node' : runtimeOf(path, document.read());
    return runtime ? { runtime, targetPath: path } : undefined;
  };
  const inView = signal<RunTarget | undefined>(undefined);

  function follow(target = inView.peek()): void {
    if (isPicked || !target) return;
    const args = argsFor(target.targetPath);
    form.select();
    form.edit({ ...target, args });
  }

  folder.subscribe(() => {
    isPicked = hasName();
    // Nobody has seen yet in which order they were looked at.
    inView.value = documents.peek().map(programIn).findLast(Boolean);
    follow();
  });
  effect(() => {
    const now = programIn(currentDocument.value);
    const last = inView.peek();
    // Not with each key.
    if (now && !(now.targetPath === last?.targetPath && now.runtime === last.runtime)) inView.value = now;
  });
  inView.subscribe(async (target) => {
    if (!target || isLed?.()) return;
    follow(target);
    const program = await programOf(target);
    if (program !== target && inView.peek() === target) follow(program);
  });
  lastTyped.subscribe(({ targetPath, args }) => {
    if (!isPicked && targetPath && form.now.peek().targetPath === targetPath) form.edit({ args });
  });

  return {
    ...form,
    argsFor,
    edit(change) {
      const { runtime } = form.now.peek();
      const told = change.targetPath && { runtime: runtimeForName(change.targetPath, runtime) };
      form.edit({ ...told, ...change });
      const { name, targetPath, args } = form.now.peek();
      typed.set(targetPath, args);
      lastTyped.value = { targetPath, args };
      // Arguments alone pick nothing.
      if (Object.keys(change).some((field) => field !== 'args'))
        isPicked = `${name}${targetPath}`.trim() !== '';
    },
    select(id = '') {
      form.select(id);
      isPicked = id !== '';
      follow();
    },
    save() {
      form.save();
      isPicked ||= form.active.peek() !== undefined;
    },
    remove() {
      form.remove();
      isPicked = hasName();
      follow();
    },
    takeCurrent(document = currentDocument.peek(), program = programIn(document)) {
      if (!document || document.isUntitled) return false;
      isPicked = false;
      follow(program ?? { runtime: 'node', targetPath: document.path });
      return true;
    },
    isPicked: () => isPicked && form.now.peek().targetPath.trim() !== '',
    toStart() {
      const { name, runtime, targetPath, args } = form.now.peek();
      const isFollowed = !isPicked && !form.active.peek() && targetPath !== '';
      return isFollowed ? { name, runtime, targetPath, args: args.trim() } : form.keep();
    },
  };
}
