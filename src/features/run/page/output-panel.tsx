/** What a run says, in the bottom panel: its screen, and a line in which to answer it. */
import './run.css';
import { Sparkles, Square } from 'lucide-preact';
import type { TargetedKeyboardEvent } from 'preact';
import { Empty, IconButton } from '../../../ui/controls.tsx';
import { ScreenView } from '../../terminal/page/screen-view.tsx';
import { askAboutRun, isActive, output, stopRun } from './run.ts';
import { RunBadge } from './run-section.tsx';

export const OutputActions = () => (
  <>
    <RunBadge />
    {isActive.value && <IconButton icon={Square} label="Stop" size={14} onClick={stopRun} />}
    {output.lastLines.value && (
      <IconButton icon={Sparkles} label="Ask QAV about this output" size={15} onClick={askAboutRun} />
    )}
  </>
);

export function OutputPanel() {
  if (!output.lastLines.value) return <Empty title="No run output yet." />;
  return (
    <div class="output">
      <div class="output-screen">
        <ScreenView of={output} />
      </div>
      <input
        class="output-input"
        aria-label="Input for the program"
        placeholder={isActive.value ? 'Answer the program, then press Enter' : 'Nothing runs'}
        readonly={!isActive.value}
        autocomplete="off"
        spellcheck={false}
        onKeyDown={sendLine}
      />
    </div>
  );
}

/** A line goes with Enter; with Ctrl+D the program hears that there is no more, with Ctrl+C that it is to end. */
function sendLine(event: TargetedKeyboardEvent<HTMLInputElement>): void {
  const field = event.currentTarget;
  const key = event.ctrlKey ? `Ctrl+${event.key.toLowerCase()}` : event.key;
  const hasSelection = field.selectionStart !== field.selectionEnd;
  if (key === 'Enter' && !event.isComposing) output.type(`${field.value}\r`);
  else if (key === 'Ctrl+d') output.type(`${field.value}\x04`);
  else if (key === 'Ctrl+c' && !hasSelection) output.type('\x03');
  else return;
  event.preventDefault();
  field.value = '';
}
