/**
 * Sends a run's request, and again when it got no answer: twice by itself while the provider is busy, and once
 * the network is back. What could not be sent is held until the person decides.
 */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import {
  DEFAULT_MAX_RETRIES,
  finalErrorMessage,
  type HoldReason,
  holdBannerMessage,
  retryDelayMs,
  retryStatusMessage,
} from '../../chat/busy.ts';
import { withoutTalk } from '../../chat/page/turn.ts';
import { fateOf } from '../../context/page/sendable.ts';
import { DEFAULT_NETWORK, isTransientNetworkMessage } from '../../messages/messages.ts';
import { logDev, showStatus } from '../../status/page/status.ts';
import type { AgentErrorEvent } from '../protocol.ts';
import { stopStreams } from './control.ts';
import { buildRequest } from './request.ts';
import { currentRun, isRunning, type Run } from './run.ts';

export function startStream(run: Run): void {
  if (run.request) desktopIDE.startAiAgentStream({ ...run.request, run: run.listen() });
}

/** Sends the files as they read by now: the run may have changed them, and somebody taken out what nobody was to see. */
export async function askAnew(run: Run): Promise<void> {
  run.request = await buildRequest(run);
  if (run.isActive) startStream(run);
}

// ---- a busy provider

/** False when the run has had its retries. */
export function retryWhenFree(run: Run): boolean {
  if (!run.request || run.retries.busy >= DEFAULT_MAX_RETRIES) return false;
  const retry = ++run.retries.busy;
  run.stopListening();
  announceRetry(run, retry);
  const timer = setTimeout(async () => {
    const hasNotes = await hasNotesSince(run);
    if (!run.isActive) return;
    if (hasNotes) return giveUpBusy(run);
    run.log = withoutTalk(run.log);
    announceRetry(run, retry);
    void askAnew(run);
  }, retryDelayMs(retry));
  run.ended.addEventListener('abort', () => clearTimeout(timer));
  return true;
}

function announceRetry(run: Run, retry: number): void {
  const text = retryStatusMessage(retry);
  run.note(text, 'loading', { kind: 'latency_fallback' });
  run.announce(text);
  showStatus(`Retrying (${retry + 1}/${DEFAULT_MAX_RETRIES + 1})…`);
}

export function giveUpBusy(run: Run): void {
  holdRequest(run, 'provider_busy');
  run.fail(finalErrorMessage());
  showStatus('Tap Retry to continue');
}

// ---- the network

/** A time-out is no loss: the platform was there, only slow. */
export function isTransientAgentNetworkEvent(event: AgentErrorEvent, friendly: string): boolean {
  const text = `${event.message} ${friendly}`;
  if (event.transient_network) return true;
  if (/timed out|timeout/i.test(text)) return false;
  return /cannot (?:be reached|reach)/i.test(text) || isTransientNetworkMessage(text);
}

export function loseNetwork(run: Run, message: string, detail = ''): void {
  stopStreams();
  const text = message.trim() || DEFAULT_NETWORK;
  run.note(text, 'loading', { kind: 'connect' });
  if (detail) logDev({ category: 'ai_network', message: detail.slice(0, 1_200) });
  holdRequest(run, 'network');
  run.fail(text);
  showStatus('Connection lost — tap Retry to send your prompt again.', 8_000);
}

const networkIsThere = signal(true);
/** A platform on this machine is there without any network. */
const platformIsLocal = signal(false);
const isOnline = computed(() => networkIsThere.value || platformIsLocal.value);
/** Since something is held. */
const wasOffline = signal(false);

const BACK_ONLINE_WAIT = 900; // ms
const MOST_NETWORK_RETRIES = 1;

export async function watchNetwork(): Promise<void> {
  networkIsThere.value = navigator.onLine;
  window.addEventListener('offline', () => {
    networkIsThere.value = false;
    wasOffline.value = !isOnline.peek();
    const run = currentRun.peek();
    if (run?.request && !isOnline.peek()) {
      loseNetwork(run, 'Connection lost. Quorvia is holding your progress…');
    }
  });
  window.addEventListener('online', () => {
    networkIsThere.value = true;
    const run = held.peek()?.run;
    if (!run || run.retries.network >= MOST_NETWORK_RETRIES) return;
    run.retries.network += 1;
    setTimeout(async () => {
      const isSame = !(await hasNotesSince(run));
      if (isSame && held.peek()?.run === run) retryHeld();
    }, BACK_ONLINE_WAIT);
  });
  const build = await desktopIDE.getBuildInfo();
  if (build.ok) platformIsLocal.value = isThisMachine(new URL(build.info.ideBackendOrigin).hostname);
}

/**
 * Whether somebody or a script has written on in a text that is no code: that leaves with a click of theirs, and with nothing that
 * the agent is asked by itself.
 */
export async function hasNotesSince({ errand: { asked }, given }: Run): Promise<boolean> {
  for (const path of asked.shown) {
    if ((await given.isUnchanged(path)) !== false) continue;
    const { why, isNote } = await fateOf(path, asked);
    if (!why && isNote) return true;
  }
  return false;
}

const isThisMachine = (host: string): boolean =>
  /^(?:localhost|.*\.localhost|127\.[\d.]+|\[::1\])$/.test(host);

// ---- what is held

const held = signal<{ readonly run: Run; readonly reason: HoldReason } | null>(null);

/** Null while nothing is held. */
export const hold = computed(
  () =>
    held.value && {
      prompt: held.value.run.prompt,
      turn: held.value.run.turn,
      /** What the banner says. */
      message: holdBannerMessage({
        online: isOnline.value,
        wasOffline: wasOffline.value,
        reason: held.value.reason,
      }),
      /** Whether Retry can work now. */
      canRetry: isOnline.value && !isRunning.value,
    },
);

function holdRequest(run: Run, reason: HoldReason): void {
  wasOffline.value = !isOnline.peek();
  if (run.request) held.value = { run, reason };
}

/** What was held is done with, or given up. */
export const letGo = (): void => void (held.value = null);

export function retryHeld({ byPerson = false } = {}): void {
  const holding = held.peek();
  if (!holding || !hold.peek()?.canRetry) return;
  letGo();
  const run = holding.run.again();
  if (byPerson) Object.assign(run.retries, { busy: 0, network: 0 });
  if (holding.reason === 'provider_busy') announceRetry(run, run.retries.busy);
  else {
    const text = 'Retrying Agent…';
    run.note(text, 'loading', { kind: 'start' });
    run.announce(text);
  }
  void askAnew(run);
}
