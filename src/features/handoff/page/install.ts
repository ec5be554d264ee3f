/** Takes prompts that were handed over, also one that came before this page was there. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { applyHandoff } from '../../composer/page/handoff.ts';

export function installHandoff(): void {
  desktopIDE.onCorvelBridge((handoff) => {
    applyHandoff(handoff);
    void takeWaiting();
  });
  void takeWaiting();
}

/** Tells the host, too, that it need not say it again. */
async function takeWaiting(): Promise<void> {
  const answer = await desktopIDE.consumeCorvelBridge().catch(() => undefined);
  if (answer?.payload) applyHandoff(answer.payload);
}
