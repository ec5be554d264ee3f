/** What the line at the foot of the window says, and the developer log behind it. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import type { DevLogEntry } from '../../../bridge/channels.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { withNumbers } from '../../../unseen.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';

const IDLE = 'Ready';
/** How long a message stays, in ms: one looks for the line first, and then reads letter by letter. */
const HOLD = 1400;
const READING = 50;
/** Why something failed, one may have to find with a magnifier. */
const HOLD_REASON = 8_000;

/** A line that says one thing at a time, and `idle` in between. */
export function createStatusLine(idle: string) {
  const text = signal(idle);
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** After `hold` ms the line is idle again; 0 keeps the message until the next one. */
  const say = (message: string, hold = HOLD + message.length * READING): void => {
    clearTimeout(timer);
    text.value = withNumbers(message.trim());
    if (hold > 0) timer = setTimeout(() => (text.value = idle), hold);
  };
  return { text, say };
}

/** Says something that the page composed itself, as it stands. */
export const { text: statusText, say: showStatus } = createStatusLine(IDLE);

/** Says what is still to be typed, and leads there: who presses the button first types it next. */
export function askFor(message: string, field: string): void {
  showStatus(message);
  document.querySelector<HTMLElement>(field)?.focus();
}

/** What failed last, as the line said it. */
export const failureText = signal('');

/** Says why something failed, in words that the page composed itself: it stands out. */
export function showReason(message: string): void {
  showStatus(message, Math.max(HOLD_REASON, message.length * READING));
  failureText.value = statusText.peek();
}

const lastRemark = signal('');
/** What is read aloud: neither that the line has nothing to say, nor what nobody has asked for. */
export const isNews = computed(() => ![IDLE, lastRemark.value].includes(statusText.value));

/** Says something that nobody has asked for: it never takes the place of what one is to read. */
export function remark(message: string): void {
  if (isNews.peek()) return;
  lastRemark.value = withNumbers(message);
  showStatus(message);
}

/** A failure that the workbench has told of. */
export interface Diagnostic {
  /** Milliseconds since the epoch; no two have the same. */
  readonly ts: number;
  readonly message: string;
}

const MOST_DIAGNOSTICS = 80;
const failures = signal<readonly Diagnostic[]>([]);
/** What has failed since the folder was opened, the newest first: "Problems" lists it. */
export const diagnostics: ReadonlySignal<readonly Diagnostic[]> = failures;
export const forgetFailures = (): void => void (failures.value = []);

function pushDiagnostic(message: string): void {
  const ts = Math.max(Date.now(), (failures.peek()[0]?.ts ?? 0) + 1);
  failures.value = [{ ts, message }, ...failures.peek()].slice(0, MOST_DIAGNOSTICS);
}

/**
 * Says why something failed, in words fit for the user; the text may come from anywhere. `fallback` names what
 * failed ("Save failed"): it stands in for a missing reason, and before the reason in the list of what has failed.
 */
export function showFailure(error: unknown, fallback?: string): void {
  const text = error instanceof Error ? error.message : String(error ?? '');
  const reason = withNumbers(sanitizeUserFacingMessage(text, fallback ? { fallback } : {}));
  const what = fallback?.replace(/[.:]$/, '');
  pushDiagnostic(what && !reason.startsWith(what) ? `${what}: ${reason}` : reason);
  showReason(reason);
}

/** A refusal of a picker that the person called off is no news. */
export const CANCELLED = 'Selection cancelled';

interface Outcome {
  readonly ok: boolean;
  readonly message?: string;
}

/** Shows how a request went, and tells whether it went well. */
export function report(answer: Outcome, { done, failed }: { done?: string; failed: string }): boolean {
  if (answer.ok && done) showStatus(done);
  if (!answer.ok && answer.message !== CANCELLED) showFailure(answer.message, failed);
  return answer.ok;
}

/** The log keeps only its newest lines. */
const IDE_DEVELOPER_LOG_CAP = 520;

export const devLog = signal<readonly Required<DevLogEntry>[]>([]);

/** Writes a line into the developer log; it may hold technical detail, never a secret. */
export function logDev(entry: DevLogEntry): void {
  const line = {
    ts: typeof entry.ts === 'number' ? entry.ts : Date.now(),
    category: entry.category?.trim() || 'log',
    channel: entry.channel ?? '',
    message: entry.message?.trim() || '(empty)',
  };
  devLog.value = [...devLog.peek(), line].slice(-IDE_DEVELOPER_LOG_CAP);
}

desktopIDE.onDevLogPush(logDev);
