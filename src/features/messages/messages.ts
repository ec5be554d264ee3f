/** The product's names, and the words in which a failure reaches the user. */
import { explainSystemErrors } from './system-errors.ts';

export const DISPLAY_NAME = 'Quorvia';
export const USER_AGENT_PREFIX = 'Quorvia';
export const PACKAGE_SLUG = 'quorvia';

export const DEFAULT_GENERIC = `${DISPLAY_NAME} could not complete this request. Try again.`;
export const DEFAULT_NETWORK =
  "You're offline or the connection dropped. Try again when you are back online.";
export const DEFAULT_TIMEOUT = 'The request timed out. Check your connection and try again.';
export const DEFAULT_SERVER = 'The service is temporarily unavailable. Try again in a moment.';
export const UNEXPECTED_RESPONSE =
  'The server returned an unexpected response. Check your connection and try again in a moment.';
export const DEFAULT_CONFIG = `${DISPLAY_NAME} could not connect to your account server. Check your internet connection or sign in again.`;

/** The categories in the order in which they are tried, with the words that lead to each. */
const CATEGORIES: readonly { readonly text: string; readonly markers: readonly string[] }[] = [
  {
    text: DEFAULT_NETWORK,
    markers: [
      'offline',
      'connection dropped',
      'no internet',
      'enotfound',
      'could not be resolved',
      'dns',
      'network',
      'econn',
      'enetunreach',
      'ehostunreach',
      'eai_again',
      'epipe',
      'socket hang up',
      'fetch failed',
    ],
  },
  { text: DEFAULT_TIMEOUT, markers: ['timeout', 'timed out'] },
  { text: DEFAULT_CONFIG, markers: ['missing app_url', 'kuv_ide_app_url', 'not configured', 'ide.env'] },
  { text: DEFAULT_SERVER, markers: ['cloudflare', 'html instead', 'non-json', 'waf', 'http 5', 'http 4'] },
];

/** Each entry is technical when the text holds all of its words. */
const TECHNICAL_MARKERS: readonly (readonly string[])[] = [
  ['http://'],
  ['https://'],
  ['ide.env'],
  ['kuv_ide_'],
  ['app_url'],
  ['sorvik/'],
  ['/api/ide/'],
  ['invalid ai endpoint'],
  ['could not be resolved'],
  ['check dns'],
  ['err_name_not_resolved'],
  ['enotfound'],
  ['econnrefused'],
  ['econnreset'],
  ['econnaborted'],
  ['enetunreach'],
  ['ehostunreach'],
  ['eai_again'],
  ['epipe'],
  ['socket hang up'],
  ['fetch failed'],
  ['err_connection'],
  ['etimedout'],
  ['ai backend'],
  ['set correct'],
  ['manifest request'],
  ['sse request failed'],
  ['unexpected sse'],
  ['http', 'status'],
  ['laravel', 'diagnostic'],
];

/** Turns any failure text into one fit for the user; `fallback` stands in for an empty text. */
export function sanitizeUserFacingMessage(
  raw: unknown,
  { fallback = '' }: { fallback?: string } = {},
): string {
  const text = explainSystemErrors(stripPrefixes(String(raw ?? '')));
  if (!text) return fallback.trim() || DEFAULT_GENERIC;
  return looksTechnical(text) ? categoryText(text) : text.replace(/\s{2,}/g, ' ');
}

/** Whether the text must not be shown to the user: it holds an address, a setting, an error code … */
function looksTechnical(text: string): boolean {
  const lower = text.toLowerCase();
  return TECHNICAL_MARKERS.some((words) => words.every((word) => lower.includes(word)));
}

/** Whether a failure will likely pass by itself. Counts time-outs, unlike `isTransientNetworkErrorMessage`. */
export function isTransientNetworkMessage(text: string): boolean {
  const category = categoryText(text);
  return category === DEFAULT_NETWORK || category === DEFAULT_TIMEOUT;
}

function stripPrefixes(text: string): string {
  return text
    .trim()
    .replace(/^AI\s+error:\s*/i, '')
    .replace(/^AI\s+request\s+failed\.?\s*/i, '')
    .replace(/^Error:\s*/i, '')
    .trim();
}

function categoryText(text: string): string {
  const lower = text.toLowerCase();
  return (
    CATEGORIES.find(({ markers }) => markers.some((marker) => lower.includes(marker)))?.text ??
    DEFAULT_GENERIC
  );
}
