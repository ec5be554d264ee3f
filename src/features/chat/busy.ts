/** What happens when the language-model provider is busy: when a run is retried, after how long, in which words. */

export const DEFAULT_MAX_RETRIES = 2;

/** Waits in milliseconds, by retry index; later retries wait as long as the last one. */
const RETRY_DELAYS_MS = [1200, 2800, 4500] as const;

const BUSY_PHRASES = [
  'rate limit',
  'too many requests',
  'quota exceeded',
  'resource exhausted',
  'that model is busy right now',
  'that model was busy',
  'model is busy',
  'next available pro/backend model',
  'ai is busy right now (temporary provider limit)',
  'provider temporarily busy',
  'backend busy',
  'switching to the next',
  'trying another model',
];

export function isProviderRateLimitMessage(text = ''): boolean {
  const lower = text.toLowerCase();
  return /\b429\b/.test(lower) || BUSY_PHRASES.some((phrase) => lower.includes(phrase));
}

export function retryDelayMs(retryCount = 0): number {
  const last = RETRY_DELAYS_MS.length - 1;
  return RETRY_DELAYS_MS[Math.min(Math.max(Math.trunc(retryCount) || 0, 0), last)]!;
}

export function retryStatusMessage(retryIndex: number): string {
  return `Finishing your request (attempt ${retryIndex + 1} of ${DEFAULT_MAX_RETRIES + 1})…`;
}

export function finalErrorMessage(): string {
  return 'QAV could not finish this request just now. Wait a moment and tap Retry.';
}

/** Why a run is held back until the user taps Retry. */
export type HoldReason = 'network' | 'provider_busy';

export function holdBannerMessage({
  online = true,
  wasOffline = false,
  reason = 'network',
}: {
  online?: boolean;
  /** The network was away since, not only the platform. */
  wasOffline?: boolean;
  reason?: HoldReason;
} = {}): string {
  if (reason === 'provider_busy') {
    return online
      ? 'Your last prompt was saved — tap Retry to send it again.'
      : 'You are offline. Reconnect, then tap Retry to resend your last prompt.';
  }
  const held = 'Connection lost. Quorvia is holding your progress…';
  if (!online) return held;
  return `${held} ${wasOffline ? 'You are back online — tap' : 'Tap'} Retry to resend your last Agent prompt.`;
}
