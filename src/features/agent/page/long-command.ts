/** While the agent waits for a command all chats wait. One that never ends, as `make watch`, may run on beside them. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { addOffer } from '../../chat/page/turn.ts';
import type { Run } from './run.ts';

/** Most commands end before, in ms. */
const LONG_MS = 10_000;

export let stopWaiting = (): void => {};

const LET_RUN = 'Let It Run On';

export function waitForCommand({ turn, ended }: Run): void {
  stopWaiting();
  const timer = setTimeout(() => {
    addOffer(turn, {
      label: LET_RUN,
      hint: 'It goes on under "Output", and the agent no longer waits for it.',
      isAside: true,
      run: () => desktopIDE.letAgentCommandRun(),
    });
  }, LONG_MS);
  stopWaiting = () => {
    clearTimeout(timer);
    turn.offers.value = turn.offers.peek().filter(({ label }) => label !== LET_RUN);
  };
  ended.addEventListener('abort', stopWaiting, { once: true });
}
