/** Prompts that another program hands over: loaded for review, never sent by themselves. */
import { showStatus } from '../../status/page/status.ts';
import { openComposer, promptText, setMode } from './composer.ts';

export interface Handoff {
  /** May be missing or blank: the column then opens for a prompt that is pasted. */
  readonly prompt?: string;
  /** When it was handed over, in milliseconds since the epoch. */
  readonly ts?: number;
}

/** The host tells one hand-off several times, so that a page that still loads hears it. */
const SAME_WITHIN_MS = 800;
let lastTaken = 0;

export function applyHandoff({ prompt = '', ts }: Handoff): void {
  const stamp = Number(ts) || Date.now();
  if (Math.abs(stamp - lastTaken) < SAME_WITHIN_MS) return;
  lastTaken = stamp;
  setMode('agent');
  const text = String(prompt).trim();
  if (text) promptText.value = text;
  openComposer();
  showStatus(
    text
      ? 'Corvel: Structured IDE Prompt loaded — review and Run.'
      : 'Corvel opened QAV. Paste the copied prompt into Agent, then Run.',
  );
}
