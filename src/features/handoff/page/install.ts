/** Takes prompts that another program hands over: loaded for review, never sent by themselves. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isSomebodyAtText, whenNobodyTypes } from '../../../ui/typing.ts';
import { withoutHidden } from '../../../unseen.ts';
import { activeChat, newChat } from '../../chat/page/chats.ts';
import { focusPrompt, holdUnread, promptText, setMode } from '../../composer/page/composer.ts';
import { noteForeign } from '../../composer/page/pasted.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import type { CorvelBridgePayload } from '../channels.ts';

/** The host tells one hand-off several times, so that a page that still loads hears it. */
const SAME_WITHIN_MS = 800;
let lastTaken = 0;

export function installHandoff(): void {
  desktopIDE.onCorvelBridge((handoff) => {
    take(handoff);
    void takeWaiting();
  });
  void takeWaiting();
}

/** Tells the host, too, that it need not say it again. */
async function takeWaiting(): Promise<void> {
  const answer = await desktopIDE.consumeCorvelBridge().catch(() => undefined);
  if (answer?.payload) take(answer.payload);
}

function take({ prompt = '', ts }: Partial<CorvelBridgePayload>): void {
  const stamp = Number(ts) || Date.now();
  if (Math.abs(stamp - lastTaken) < SAME_WITHIN_MS) return;
  lastTaken = stamp;
  whenNobodyTypes(() => load(withoutHidden(String(prompt)).trim()));
}

/** Without a prompt the column opens for one that is pasted. */
function load(prompt: string): void {
  setMode('agent');
  if (prompt) {
    // what the person is writing stays in its own chat
    if (promptText.peek().trim()) activeChat.value = newChat();
    promptText.value = prompt;
    noteForeign(prompt);
    holdUnread();
  }
  setAssistantPanelOpen(true);
  // Whoever types elsewhere goes on there. In the prompt box, what they type next takes the place of a stranger's words.
  const isElsewhere = isSomebodyAtText() && !document.activeElement?.closest('#aiComposer');
  if (!isElsewhere) focusPrompt({ isSelected: true });
  showStatus(
    prompt
      ? 'A link has brought a prompt: read all of it before you run it.'
      : 'Corvel opened QAV. Paste the copied prompt into Agent, then Run.',
  );
}
