/** Says above the prompt that a request is kept after it got no answer, and offers to send it again. */
import './agent.css';
import { CloudOff } from 'lucide-preact';
import { Answers } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { hold, letGo, retryHeld } from './attempts.ts';

export function HoldBanner({ onDismiss }: { onDismiss: () => void }) {
  // Reading the signal's value while rendering makes the banner come and go with the hold.
  if (!hold.value) return null;
  const { message, canRetry } = hold.value;
  const dismiss = () => {
    // The hold goes first, because installAgent passes sendNext as onDismiss: the next queued
    // prompt then starts with no hold left from the one before. Retry leaves the hold to retryHeld
    // and does not call onDismiss. While canRetry is false only Dismiss can be clicked.
    letGo();
    showStatus('Connection banner dismissed. You can send a new prompt anytime.');
    onDismiss();
  };
  return (
    <div id="ideConnectionHoldBanner" class="hold-banner" role="alert">
      <p id="ideConnectionHoldBannerText">
        <CloudOff size={16} />
        {message}
      </p>
      <Answers>
        <button id="ideConnectionHoldDismissBtn" type="button" class="quiet" onClick={dismiss}>
          Dismiss
        </button>
        <button
          id="ideConnectionHoldRetryBtn"
          type="button"
          class="primary"
          disabled={!canRetry}
          onClick={() => retryHeld({ byPerson: true })}
        >
          Retry
        </button>
      </Answers>
    </div>
  );
}
