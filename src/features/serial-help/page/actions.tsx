/*
 * Draws the serial log's analyse button and, as a side effect of being loaded, registers a
 * listener for the end of each agent run. The listener stands at module level and not in the
 * component, so drawing the button again adds no second one. Both lead to the same log: the button
 * starts an analysis, the listener marks what an answer mentions.
 */
import { Sparkles } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { Chip } from '../../../ui/controls.tsx';
import { earlierTurnsAreDone } from '../../agent/page/finish.ts';
import { onRunEnd } from '../../agent/page/run.ts';
import { looksLikeHardwareDebugPrompt } from '../../context/task-type.ts';
import { highlightIotLogsFromAiResponse, textLog } from '../../serial/page/monitor.ts';
import { iotMonitorConnected } from '../../serial/page/state.ts';
import { attempt } from '../../workbench/page/commands.ts';
import { bottomPanel } from '../../workbench/page/panel.ts';
import { triggerAnalyzeWithQav } from './analyze.ts';

// What an answer speaks of is shown in the log. Any may speak of an error: one about something else brings no log to the front.
onRunEnd(async ({ turn }) => {
  // Gives way once, so that code running synchronously at the end of the run is through before the
  // earlier turns are waited for.
  await null;
  await earlierTurnsAreDone();
  if (bottomPanel.peek() === 'iot' || looksLikeHardwareDebugPrompt(turn.prompt)) {
    highlightIotLogsFromAiResponse(turn.reply.peek());
  }
});

export function SerialActions() {
  const [isBusy, setIsBusy] = useState(false);
  // Text left over from a connection that has ended can still be analysed, so either one enables
  // the button.
  const hasLog = iotMonitorConnected.value || textLog.blocks.value.length > 0;
  const analyze = async () => {
    setIsBusy(true);
    await attempt(triggerAnalyzeWithQav);
    setIsBusy(false);
  };
  return (
    <>
      {!iotMonitorConnected.value && <Chip>iot disconnected</Chip>}
      <button
        type="button"
        id="iotAnalyzeQavHeaderBtn"
        class="serial-analyze"
        disabled={!hasLog || isBusy}
        aria-busy={isBusy}
        data-tip="Analyze hardware logs with QAV AI"
        onClick={analyze}
      >
        <Sparkles size={14} />
        Analyze with QAV
      </button>
    </>
  );
}
