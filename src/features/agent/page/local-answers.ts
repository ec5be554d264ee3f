/** Replies that the page gives itself, without the agent. */
import { requireSignIn } from '../../account/page/account.ts';
import { type AgentBubble, addTurn, ensureReply } from '../../chat/page/transcript.ts';
import type { ComposerMode } from '../../composer/modes.ts';
import { focusPrompt, setMode } from '../../composer/page/composer.ts';
import { showStatus } from '../../status/page/status.ts';
import { buildNonAgentModeSwitchToAgentReply } from '../guidance.ts';

/** Answers a prompt that asks for more than its mode does. */
export function answerWithSwitchToAgent(prompt: string, mode: ComposerMode): void {
  addTurn({ userText: prompt, replyText: buildNonAgentModeSwitchToAgentReply(mode) });
  offerAgentMode(ensureReply());
}

const SIGN_IN = `Sign in to use Agent tools.

Agent runs can read and edit files in your workspace, so we require a logged-in account.

Click **Login** below. When you finish in the browser, come back and send your message again.

[log: Waiting for sign-in…]`;

/** Asks for an account first; the prompt stays where it was written. */
export function answerWithSignIn(prompt: string, sendAgain: () => unknown): void {
  addTurn({ userText: prompt, replyText: SIGN_IN });
  const signIn = () => requireSignIn('Opening browser for sign-in…');
  const hint = 'Opens your browser for account sign-in.';
  ensureReply().offers.value = [
    { label: 'Login', run: signIn },
    { label: 'Login & run', hint, run: async () => (await signIn()) && sendAgain() },
  ];
}

const SWITCH = {
  label: 'Switch to Agent',
  hint: 'Switches composer mode only — your message stays in the input so you can send again.',
  run() {
    setMode('agent');
    showStatus('Switched to Agent mode — send your message again.');
    focusPrompt();
  },
};

export function offerAgentMode({ offers }: AgentBubble): void {
  offers.value = [...offers.peek().filter(({ label }) => label !== SWITCH.label), SWITCH];
}
