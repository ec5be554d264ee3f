/** The card at the foot of the AI column in which prompts are written and sent. */
import './composer.css';
import { ArrowUp, Square } from 'lucide-preact';
import { MODEL_OPTIONS } from '../models.ts';
import {
  demoRunning,
  holdPromptBox,
  model,
  promptText,
  running,
  sendPrompt,
  setModel,
  stopRun,
} from './composer.ts';

/**
 * Passes no prompt text along: the box writes each edit to `promptText`, and `sendPrompt` reads it
 * from there, whether Enter, the button or a form submit calls it.
 */
export function Composer() {
  // `|| undefined` leaves the data attributes out when false; otherwise they would be present with
  // the text "false", and a selector that only asks for their presence would match.
  return (
    <form
      id="aiComposer"
      class="composer"
      aria-label="Prompt"
      data-running={running.value || undefined}
      data-locked={demoRunning.value || undefined}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        sendPrompt();
      }}
    >
      <Prompt />
      <div class="composer-footer">
        <ModelPicker />
        <span class="composer-gap" />
        <SendButton />
      </div>
    </form>
  );
}

function Prompt() {
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and Escape belong to it: confirming a word must
    // not send the prompt.
    if (event.isComposing) return;
    if (event.key === 'Escape' && running.peek()) {
      event.preventDefault();
      stopRun('AI stream stopped (Esc)');
    } else if (event.key === 'Enter' && !event.shiftKey) {
      // Keeps the line break out of the box; Shift+Enter skips this branch and still adds one.
      event.preventDefault();
      sendPrompt();
    }
  };
  return (
    <textarea
      id="aiPromptInput"
      class="composer-prompt"
      ref={holdPromptBox}
      rows={2}
      aria-label="Prompt"
      placeholder={
        demoRunning.value ? 'Guided demo running — wait for it to finish…' : 'Plan, search, build anything…'
      }
      readOnly={demoRunning.value}
      value={promptText.value}
      onInput={(event) => {
        promptText.value = event.currentTarget.value;
      }}
      onKeyDown={onKeyDown}
    />
  );
}

function ModelPicker() {
  return (
    <select
      class="composer-model"
      aria-label="Model"
      data-tip="Model"
      value={model.value}
      onChange={(event) => setModel(event.currentTarget.value)}
    >
      {MODEL_OPTIONS.map(({ id, label }) => (
        <option key={id} value={id}>
          {label}
        </option>
      ))}
    </select>
  );
}

function SendButton() {
  // Comes before `running`, so during a demo the button stays disabled even while a run is on.
  if (demoRunning.value) {
    const why = 'Send is disabled while a guided demo is running';
    return (
      <button id="aiSendBtn" type="submit" class="composer-send" aria-label={why} data-tip={why} disabled>
        <ArrowUp size={16} aria-hidden="true" />
      </button>
    );
  }
  const label = running.value ? 'Stop agent' : 'Send';
  // With type "button" a click does not also submit the form, which would call `sendPrompt` again,
  // even after a stop.
  return (
    <button
      id="aiSendBtn"
      type="button"
      class="composer-send"
      aria-label={label}
      data-tip={label}
      onClick={() => (running.peek() ? stopRun('AI stream stopped') : sendPrompt())}
    >
      {running.value ? (
        <Square size={12} fill="currentcolor" aria-hidden="true" />
      ) : (
        <ArrowUp size={16} aria-hidden="true" />
      )}
    </button>
  );
}
