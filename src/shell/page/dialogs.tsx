/** The shell's dialogs, drawn in the window: the same on every system. */
import { type Signal, signal } from '@preact/signals';
import { onQuestion } from '../../bridge/page/bridge.ts';
import { openDialog } from '../../features/dialogs/page/dialogs.tsx';
import { PICK, PICKED, type PickerView, type PickerWish } from '../questions.ts';
import './dialogs.css';
import { Picker } from './picker.tsx';

export function installShellDialogs(): void {
  onQuestion(PICK, showPicker);
  onQuestion(PICKED, (id) => pickers.get(id)?.close());
}

interface OpenPicker {
  readonly view: Signal<PickerView>;
  readonly close: () => void;
  /** Answers the host's question; there is none while it looks a wish up. */
  answer: ((wish?: PickerWish) => void) | undefined;
  /** The latest wish that came meanwhile. */
  next: PickerWish | undefined;
  /** The person has taken a path, and goes on elsewhere. */
  isLeft: boolean;
}

const pickers = new Map<string, OpenPicker>();

function showPicker({ id, view }: { id: string; view: PickerView }): Promise<PickerWish | undefined> {
  const picker = pickers.get(id) ?? openPicker(id, view);
  // What has been wished for since has an answer of its own.
  if (!picker.next) picker.view.value = view;
  return new Promise((resolve) => {
    picker.answer = resolve;
    if (picker.next) wish(picker, picker.next);
    // Should the host object, it opens another dialog.
    if (picker.isLeft) pickers.delete(id);
  });
}

function wish(picker: OpenPicker, what: PickerWish | undefined): void {
  const { answer } = picker;
  picker.answer = undefined;
  picker.next = answer ? undefined : what;
  answer?.(what);
}

function openPicker(id: string, first: PickerView): OpenPicker {
  const end = new AbortController();
  const picker: OpenPicker = {
    view: signal(first),
    close: () => end.abort(),
    answer: undefined,
    next: undefined,
    isLeft: false,
  };
  pickers.set(id, picker);
  void openDialog(
    (close) => {
      const hear = (what: PickerWish, isSettled = false) => {
        wish(picker, what);
        // What one types from here on is no longer for the path.
        if (isSettled) close();
      };
      return <Picker view={picker.view} wish={hear} cancel={() => close()} />;
    },
    // A question's "Browse" button opens it: it must not wait for that question.
    { signal: end.signal, kind: 'over' },
  ).then(() => {
    picker.isLeft = picker.next !== undefined && 'take' in picker.next;
    if (picker.isLeft) return;
    pickers.delete(id);
    wish(picker, undefined);
  });
  return picker;
}
