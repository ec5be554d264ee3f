/** The shell's dialogs, drawn in the window: the same on every system. */
import { type Signal, signal } from '@preact/signals';
import { CircleAlert, CircleQuestionMark, Info, TriangleAlert } from 'lucide-preact';
import { onQuestion } from '../../bridge/page/bridge.ts';
import { openDialog } from '../../features/dialogs/page/dialogs.tsx';
import { MESSAGE, type MessageBox, PICK, PICKED, type PickerView, type PickerWish } from '../questions.ts';
import './dialogs.css';
import { Picker } from './picker.tsx';

const ICONS = { info: Info, warning: TriangleAlert, error: CircleAlert, question: CircleQuestionMark };

export function installShellDialogs(): void {
  onQuestion(MESSAGE, showMessage);
  onQuestion(PICK, showPicker);
  onQuestion<string>(PICKED, (id) => pickers.get(id)?.close());
}

function showMessage({
  kind,
  title,
  message,
  detail,
  buttons = [],
}: MessageBox): Promise<number | undefined> {
  const Icon = ICONS[kind];
  return openDialog<number>((close) => (
    <form method="dialog" class="message-box" data-kind={kind}>
      <h2>
        <Icon size={18} aria-hidden />
        {title}
      </h2>
      <div class="dialog-message">{message}</div>
      {detail && <div class="message-box-detail">{detail}</div>}
      <footer>
        {/* The first button is the one to press; it stands last, where the hand looks for it. */}
        {[...buttons.entries()].reverse().map(([index, label]) => (
          <button
            key={label}
            type="button"
            class={index === 0 ? 'primary' : ''}
            autofocus={index === 0}
            onClick={() => close(index)}
          >
            {label}
          </button>
        ))}
      </footer>
    </form>
  ));
}

interface OpenPicker {
  readonly view: Signal<PickerView>;
  readonly close: () => void;
  /** Answers the host's question; there is none while it looks a wish up. */
  answer: ((wish?: PickerWish) => void) | undefined;
  /** The latest wish that came meanwhile. */
  next: PickerWish | undefined;
}

const pickers = new Map<string, OpenPicker>();

function showPicker({ id, view }: { id: string; view: PickerView }): Promise<PickerWish | undefined> {
  const picker = pickers.get(id) ?? openPicker(id, view);
  picker.view.value = view;
  return new Promise((resolve) => {
    picker.answer = resolve;
    if (picker.next) wish(picker, picker.next);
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
  };
  pickers.set(id, picker);
  void openDialog(
    (close) => <Picker view={picker.view} wish={(what) => wish(picker, what)} cancel={() => close()} />,
    // A question's "Browse" button opens it: it must not wait for that question.
    { signal: end.signal, kind: 'over' },
  ).then(() => {
    pickers.delete(id);
    wish(picker, undefined);
  });
  return picker;
}
