/**
 * Keeps a prompt that was handed over until a page has taken it: the link may have started the application, or
 * the page may still be loading.
 */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Shell } from '../../../shell/shell.ts';
import { type CorvelBridgePayload, handoffChannels } from '../channels.ts';

/** How long after the link the page is told, in ms. */
const TELL_AFTER = [0, 500, 1_400, 2_800, 5_000];

interface HandoffHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'clipboard' | 'focusNewest'>;
}

/** Gives back what takes the prompt of a link; without one the clipboard's text counts. */
export function registerHandoff({ bridge, shell }: HandoffHost): (prompt: string) => Promise<void> {
  let pending: CorvelBridgePayload | null = null;

  function takePrompt(): CorvelBridgePayload | null {
    const taken = pending;
    pending = null;
    return taken;
  }

  function tell(): void {
    const window = bridge.newest();
    if (!pending || !window) return;
    bridge.push(window, handoffChannels.onCorvelBridge, pending);
    void shell.focusNewest();
  }

  bridge.handle(handoffChannels.consumeCorvelBridge, () => ({ payload: takePrompt() }));

  return async function offerPrompt(prompt) {
    const ts = Date.now();
    const text = prompt || (await shell.clipboard.readText().catch(() => '')).trim();
    pending = { prompt: text, source: prompt ? 'deeplink' : 'clipboard', ts };
    for (const ms of TELL_AFTER) setTimeout(tell, ms).unref();
  };
}
