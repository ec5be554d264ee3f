/** What a program says, in the bottom panel: its screen, and a line in which to answer it. */
import './run.css';
import { Sparkles, Square } from 'lucide-preact';
import type { TargetedKeyboardEvent } from 'preact';
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { Empty, IconButton } from '../../../ui/controls.tsx';
import { keepSent, type SentLines } from '../../../ui/sent-lines.ts';
import { asksForSecret } from '../../secrets/texts.ts';
import { ScreenView } from '../../terminal/page/screen-view.tsx';
import { chordText } from '../../workbench/page/commands.ts';
import { goBackFrom } from '../../workbench/page/focus.ts';
import type { Console } from './console.ts';
import type { TypedSince } from './early-answer.ts';
import { SessionBadge } from './last-lines.tsx';
import {
  earlyAnswer,
  misplaced,
  type Session,
  sessions,
  shownSession,
  showOutput,
  takeMisplaced,
} from './sessions.ts';

/**
 * The name buttons need at least two sessions, as one alone leaves nothing to choose. Reading
 * `session.name` here also subscribes to it, so a name that follows a command, as in place.ts, is
 * redrawn when that command changes.
 */
export function OutputActions() {
  const shown = shownSession.value;
  if (!shown) return null;
  return (
    <>
      {sessions.value.length > 1 && (
        <div class="output-choice" role="group" aria-label="Output of">
          {sessions.value.map((session) => (
            <button
              key={session.name}
              type="button"
              class="output-name cut"
              data-tip={session.name}
              aria-pressed={session === shown}
              onClick={() => showOutput(session)}
            >
              {session.name}
            </button>
          ))}
        </div>
      )}
      <SessionActions of={shown} />
    </>
  );
}

/**
 * Offer, program and `ask` are optional parts of a session, and a missing one simply leaves its
 * button out. Stop also goes away once the program is no longer active.
 */
export const SessionActions = ({ of: session }: { readonly of: Session }) => {
  const { program, ask } = session;
  const offer = session.offer?.value;
  return (
    <>
      {offer && (
        <button type="button" class="output-offer" data-tip={offer.hint} onClick={offer.run}>
          {offer.label}
        </button>
      )}
      <SessionBadge of={session} />
      {program?.isActive.value && <IconButton icon={Square} label="Stop" size={14} onClick={program.stop} />}
      {ask && <IconButton icon={Sparkles} label="Ask QAV about this output" onClick={ask} />}
    </>
  );
};

export const OutputPanel = () =>
  shownSession.value ? (
    <SessionPanel of={shownSession.value} />
  ) : (
    <Empty title="No run output yet.">
      <p>{chordText('run-current-file')} runs the open file.</p>
    </Empty>
  );

const HINTS = {
  program: 'Answer the program, then press Enter',
  debugger: 'Tell the debugger something, then press Enter',
};

/**
 * Without a `program` there is just the screen: no input is rendered and `field.current` stays
 * null. Both the screen and the input are keyed by the session's name, so a change of name makes
 * new elements and half a line typed for one session is not carried to another.
 */
export function SessionPanel({ of: session }: { readonly of: Session }) {
  const { name, output, program } = session;
  const field = useRef<HTMLInputElement>(null);
  const early = earlyAnswer.value;
  const isActive = program?.isActive.value ?? false;
  // A new list whenever `isActive` flips, so the arrows do not bring back for one run what was
  // answered in the run before it.
  const sent = useMemo(keepSent, [isActive]);
  // What was begun for a program that has ended is for no other one.
  useLayoutEffect(() => {
    // The input keeps its own value, as no `value` is passed to it, so it has to be emptied by
    // hand.
    if (!isActive && field.current) field.current.value = '';
  }, [isActive]);
  // Text that was typed before this field was there is handed over once. The signal is emptied
  // before the release, so the render that follows finds nothing and returns at the first line. A
  // layout effect runs after the ref is set, which the `!` below relies on.
  useLayoutEffect(() => {
    if (early?.to !== session) return;
    earlyAnswer.value = undefined;
    const { text, isInUse } = early.release();
    answerWith(field.current!, text, output);
    if (isInUse) field.current!.focus();
  }, [early, session]);
  return (
    <div class="output">
      <div class="output-screen">
        <ScreenView key={name} of={output} />
      </div>
      {isActive && misplaced.value?.to === session && <Misplaced typed={misplaced.value.typed} />}
      {program && (
        <input
          ref={field}
          key={`${name} input`}
          class="output-input"
          aria-label="Input for the program"
          placeholder={isActive ? HINTS[program.reader?.value ?? 'program'] : 'Nothing runs'}
          readonly={!isActive}
          autocomplete="off"
          spellcheck={false}
          onKeyDown={(event) => answer(event, session, sent)}
          onPaste={(event) => {
            // A single-line input drops line breaks from what is pasted, so a text with several
            // lines is taken over here. Pasting "a\nb" into an empty field sends "a" and leaves
            // "b" standing. Text without a line break is left to the browser.
            const text = event.clipboardData?.getData('text/plain') ?? '';
            if (!isActive || !text.includes('\n')) return;
            event.preventDefault();
            answerWith(event.currentTarget, text, output);
          }}
        />
      )}
    </div>
  );
}

const Misplaced = ({ typed }: { readonly typed: TypedSince }) => {
  // Shown on one line: "13\n  4\n" becomes "13 ↵ 4", without the indentation. This changes the
  // display alone, not the text that is held in `typed`.
  const text = typed.text();
  return text === '' ? null : (
    <p class="output-misplaced row aside">
      <span>
        You typed <code>{text.trim().replace(/\n\s*/g, ' ↵ ')}</code> into {typed.name()}.
      </span>
      <button type="button" class="output-offer" onClick={takeMisplaced}>
        It was the answer
      </button>
    </p>
  );
};

/** Each whole line is an answer of its own, as in a terminal; the rest waits for Enter. */
function answerWith(field: HTMLInputElement, text: string, { type }: Console): void {
  // The text replaces the selection, or goes in at the cursor, just as the browser would have done
  // it.
  const { value, selectionStart, selectionEnd } = field;
  // With "ab" in the field, the cursor after "a" and "X\nY" coming in, the whole is "aX\nYb": "aX"
  // is sent and "Yb" stays.
  const lines = (value.slice(0, selectionStart!) + text + value.slice(selectionEnd!)).split(/\r?\n/);
  // `split` gives at least one piece, so there is always one to pop; it is empty where the text
  // ends in a line break.
  field.value = lines.pop()!;
  for (const line of lines) type(`${line}\r`);
}

/**
 * A line goes with Enter; with Ctrl+D the program hears that there is no more, with Ctrl+C that it is to end. PageUp and
 * PageDown move what it has said, the arrows bring back what it was answered before. Escape leads back to where the keyboard came
 * from, and what was typed waits.
 */
function answer(event: TargetedKeyboardEvent<HTMLInputElement>, session: Session, sent: SentLines): void {
  const { type } = session.output;
  const field = event.currentTarget;
  // Lower case makes Ctrl+D and Ctrl+C work with Caps Lock too. It also turns Ctrl+Enter into
  // "Ctrl+enter", which matches nothing below and is left to others.
  const key = event.ctrlKey ? `Ctrl+${event.key.toLowerCase()}` : event.key;
  // With something selected, Ctrl+C has to remain the browser's copy.
  const hasSelection = field.selectionStart !== field.selectionEnd;
  if (key === 'Escape') return void goBackFrom('.output-input');
  if (key === 'PageUp' || key === 'PageDown') return session.output.scroll(key === 'PageUp' ? -1 : 1);
  const recalled = sent.recall(event, field.value);
  if (recalled !== undefined) return void (field.value = recalled);
  // Looks at the last line on the screen, where the question stands. It is a function so that this
  // happens just for Enter with text in the field.
  const isSecret = () => asksForSecret(session.output.lastLines.peek().split('\n').at(-1)!);
  // Has to come before the line is sent, while the question is still the last line. An answer to a
  // question for a secret is not kept for the arrows.
  if (key === 'Enter' && field.value && !isSecret()) sent.add(field.value);
  // An empty field still sends "\r", as a bare Enter is an answer too.
  if (key === 'Enter') type(`${field.value}\r`);
  else if (key === 'Ctrl+d') type(`${field.value}\x04`);
  else if (key === 'Ctrl+c' && !hasSelection) type('\x03');
  else return;
  event.preventDefault();
  field.value = '';
  // Once something was sent from here, the offer to send what was typed elsewhere is out of date.
  misplaced.value = undefined;
}
