/** What a run or a task says, in the bottom panel: its screen, and a line in which to answer it. */
import './run.css';
import { Sparkles, Square } from 'lucide-preact';
import type { TargetedKeyboardEvent } from 'preact';
import { Empty, IconButton } from '../../../ui/controls.tsx';
import { ScreenView } from '../../terminal/page/screen-view.tsx';
import type { Console } from './console.ts';
import { SessionBadge } from './last-lines.tsx';
import { sessions, shownSession, showOutput } from './sessions.ts';

export function OutputActions() {
  const shown = shownSession.value;
  if (!shown) return null;
  const { program, ask } = shown;
  return (
    <>
      {sessions.value.length > 1 && (
        <div class="output-choice" role="group" aria-label="Output of">
          {sessions.value.map((session) => (
            <button
              key={session.name}
              type="button"
              class="output-name"
              aria-pressed={session === shown}
              onClick={() => showOutput(session)}
            >
              {session.name}
            </button>
          ))}
        </div>
      )}
      <SessionBadge of={shown} />
      {program?.isActive.value && <IconButton icon={Square} label="Stop" size={14} onClick={program.stop} />}
      {ask && <IconButton icon={Sparkles} label="Ask QAV about this output" size={15} onClick={ask} />}
    </>
  );
}

export function OutputPanel() {
  const shown = shownSession.value;
  if (!shown) return <Empty title="No run output yet." />;
  const isActive = shown.program?.isActive.value ?? false;
  return (
    <div class="output">
      <div class="output-screen">
        <ScreenView key={shown.name} of={shown.output} />
      </div>
      {shown.program && (
        <input
          key={`${shown.name} input`}
          class="output-input"
          aria-label="Input for the program"
          placeholder={isActive ? 'Answer the program, then press Enter' : 'Nothing runs'}
          readonly={!isActive}
          autocomplete="off"
          spellcheck={false}
          onKeyDown={(event) => sendLine(event, shown.output)}
        />
      )}
    </div>
  );
}

/** A line goes with Enter; with Ctrl+D the program hears that there is no more, with Ctrl+C that it is to end. */
function sendLine(event: TargetedKeyboardEvent<HTMLInputElement>, { type }: Console): void {
  const field = event.currentTarget;
  const key = event.ctrlKey ? `Ctrl+${event.key.toLowerCase()}` : event.key;
  const hasSelection = field.selectionStart !== field.selectionEnd;
  if (key === 'Enter' && !event.isComposing) type(`${field.value}\r`);
  else if (key === 'Ctrl+d') type(`${field.value}\x04`);
  else if (key === 'Ctrl+c' && !hasSelection) type('\x03');
  else return;
  event.preventDefault();
  field.value = '';
}
