/** While the agent waits for a command all chats wait. One that never ends, as `make watch`, may run on beside them. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { addOffer } from '../../chat/page/turn.ts';
import { showStatus } from '../../status/page/status.ts';
import type { Run } from './run.ts';

/** Most commands end before, in ms. */
const LONG_MS = 10_000;

export let stopWaiting = (): void => {};

export function waitForCommand({ turn, ended }: Run): void {
  stopWaiting();
  const offer = {
    label: 'Let It Run On',
    hint: 'It goes on under "Output", and the agent no longer waits for it.',
    isAside: true,
    async run() {
      const answer = await desktopIDE.letAgentCommandRun();
      if (!answer.ok) showStatus(answer.message, 5_000);
    },
  };
  const timer = setTimeout(() => addOffer(turn, offer), LONG_MS);
  stopWaiting = () => {
    clearTimeout(timer);
    turn.offers.value = turn.offers.peek().filter((one) => one !== offer);
  };
  ended.addEventListener('abort', stopWaiting, { once: true });
}
