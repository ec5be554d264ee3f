/** Replies that the page gives itself, without the agent. */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { requireSignIn, signIn } from '../../account/page/account.ts';
import { addTurn, chatOf, removeTurn } from '../../chat/page/chats.ts';
import { pushAiHistory } from '../../chat/page/history.ts';
import { addOffer, type Turn } from '../../chat/page/turn.ts';
import { focusPrompt, promptText, setMode } from '../../composer/page/composer.ts';
import { showStatus } from '../../status/page/status.ts';
import type { Run } from './run.ts';

/** Ends a run with a reply in the agent's place. */
export function answerHere(run: Run, reply: string, how: 'success' | 'error' = 'success'): void {
  run.closeLog(how);
  run.end('finished');
  run.say(reply);
  run.turn.isLive.value = false;
  pushAiHistory(run.prompt, reply, run.folder);
}

const SIGN_IN = `Sign in to use Agent tools.

Agent runs can read and edit files in your workspace, so we require a logged-in account.

Click **Login** below. When you finish in the browser, come back and send your message again.

[log: Waiting for sign-in…]`;

/** The sign-in takes this page's place for a while. */
const SIGN_IN_HERE = 'Sign in to ask the agent. Your prompt stays here: send it once you are back.';

const OPENING = 'Opening browser for sign-in…';

/** Asks for an account first; the prompt stays where it was written. `title` is what the chat shows of it. */
export function answerWithSignIn(title: string, sendAgain: () => unknown): void {
  const turn = addTurn(title, hasDesktop ? SIGN_IN : SIGN_IN_HERE);
  const signInFirst = async () => {
    const isSignedIn = await requireSignIn(OPENING);
    if (isSignedIn) turn.offers.value = [];
    return isSignedIn;
  };
  const hint = 'Opens your browser for account sign-in.';
  const signInAndSend = async () => {
    // Meanwhile another folder may have opened.
    if (!(await signInFirst()) || !chatOf(turn)) return;
    removeTurn(turn);
    await sendAgain();
  };
  turn.offers.value = [
    { label: 'Login', run: signInFirst },
    ...(hasDesktop ? [{ label: 'Login & run', hint, run: signInAndSend }] : []),
  ];
}

/** The platform no longer knows who asks. */
export function offerSignIn(turn: Turn): void {
  addOffer(turn, { label: 'Login', run: () => signIn(OPENING) });
}

/** `prompt` is the one to send again; it comes back unless another one is being written. */
export function offerAgentMode(turn: Turn, prompt: string): void {
  if (!hasDesktop) return;
  addOffer(turn, {
    label: 'Switch to Agent',
    hint: 'Switches composer mode only — your message stays in the input so you can send again.',
    run() {
      setMode('agent');
      // What a terminal or a device has said would pass for the person's own words.
      if (turn.subject) return showStatus('Switched to Agent mode — “Regenerate” asks again.');
      if (!promptText.peek().trim()) promptText.value = prompt;
      showStatus('Switched to Agent mode — send your message again.');
      focusPrompt();
    },
  });
}
