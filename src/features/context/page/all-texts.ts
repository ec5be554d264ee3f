/** Only code goes along with prompts by itself. Whoever wants the agent to know all texts of a folder says so once. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { addOffer, type Turn } from '../../chat/page/turn.ts';
import { showStatus } from '../../status/page/status.ts';
import { lookAgain } from '../../workspace/page/tree.ts';
import { forgetAnswers } from './sendable.ts';

export async function sendAllTexts(isOn: boolean): Promise<void> {
  await desktopIDE.sendAllTexts({ isOn });
  // The search index may still be sending them. The next prompt goes on with the rest.
  if (!isOn) desktopIDE.ragStop();
  lookAgain();
  forgetAnswers();
}

/** Below a reply that had to do without them. */
export function offerAllTexts(turn: Turn, askAgain: () => unknown): void {
  const label = 'Send all texts from now on';
  addOffer(turn, {
    label,
    hint: 'Notes, lists and settings of this folder then go along with this prompt and all later ones, but no secrets. The settings of the agent take it back.',
    isAside: true,
    isAgain: true,
    async run() {
      await sendAllTexts(true);
      turn.offers.value = turn.offers.peek().filter((offer) => offer.label !== label);
      showStatus('All texts of this folder go along with your prompts from now on', 6_000);
      await askAgain();
    },
  });
}
