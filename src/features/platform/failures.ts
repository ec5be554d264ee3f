/** What goes wrong between the host and the platform, and how it is told to the user and to the page. */
import { isJsonObject, type JsonObject, parseObject, textOf, wordsOf } from '../../json.ts';
import {
  DEFAULT_NETWORK,
  DEFAULT_SERVER,
  DEFAULT_TIMEOUT,
  sanitizeUserFacingMessage,
  UNEXPECTED_RESPONSE,
} from '../messages/messages.ts';

interface FailureDetails {
  readonly status?: number;
  readonly payload?: JsonObject | null;
  readonly isTransientNetwork?: boolean;
  readonly isBlocked?: boolean;
  readonly devDetail?: string;
}

/** The failure of every request to the platform; its message may be shown once it is sanitised. */
export class BackendRequestError extends Error {
  /** HTTP status of the answer; 0 when there was none. */
  readonly status: number;
  /** The answer's body when it was a JSON object. */
  readonly payload: JsonObject | null;
  /** The network is away for a while, which is not the same as a slow answer. */
  readonly isTransientNetwork: boolean;
  /** Something on the way, like a firewall, lets no event stream through. */
  readonly isBlocked: boolean;
  /** The address and the raw cause, for the developer log alone. */
  readonly devDetail: string;

  constructor(message: string, details: FailureDetails = {}) {
    super(message);
    this.name = 'BackendRequestError';
    this.status = details.status ?? 0;
    this.payload = details.payload ?? null;
    this.isTransientNetwork = details.isTransientNetwork ?? false;
    this.isBlocked = details.isBlocked ?? false;
    this.devDetail = details.devDetail ?? '';
  }
}

/** Gives the trimmed address, or fails with what is wrong with it. */
export function validateAiEndpointUrl(url: string): string {
  const endpoint = url.trim();
  if (!endpoint) throw new BackendRequestError('AI endpoint URL is empty.');
  if (!URL.canParse(endpoint)) throw new BackendRequestError(`Invalid AI endpoint URL: ${url}`);
  if (!/^https?:$/.test(new URL(endpoint).protocol))
    throw new BackendRequestError('AI endpoint must use http:// or https://');
  return endpoint;
}

const MOVES = [301, 302, 307, 308];
export const MOST_MOVES = 5;

interface Move {
  readonly url: URL;
  /** What was posted is posted again; else the way leads to a page, as after a lost sign-in. */
  readonly isSameRequest: boolean;
  /** It knows nothing of the person, and must not. */
  readonly isElsewhere: boolean;
}

/** Where an answer sends whoever has asked; undefined for one that ends there. */
export function moveIn(from: URL, status: number, location: string | null | undefined): Move | undefined {
  if (!MOVES.includes(status) || !location || !URL.canParse(location, from.href)) return undefined;
  const url = new URL(location, from);
  const pathOf = ({ pathname }: URL) => pathname.replace(/\/+$/, '');
  const isElsewhere = url.hostname !== from.hostname || ![from.protocol, 'https:'].includes(url.protocol);
  return { url, isSameRequest: status >= 307 || pathOf(url) === pathOf(from), isElsewhere };
}

export const describeMove = ({ url }: Move): string =>
  `Not the service but "${url.host}" answered. It may be where your Wi-Fi asks you to sign in, or the service has another address now.`;

const includesAny = (text: string, markers: readonly string[]): boolean => {
  const lower = text.toLowerCase();
  return markers.some((marker) => lower.includes(marker));
};

export const isTimeoutLikeError = (text: string): boolean =>
  includesAny(text, [
    'timeout',
    'timed out',
    'err_timed_out',
    'http 524',
    'status 524',
    'status code 524',
    'status 504',
  ]);

const REFUSED = [
  'err_connection_refused',
  'econnrefused',
  'err_failed',
  'err_connection_reset',
  'econnreset',
];
const UNRESOLVED = ['err_name_not_resolved', 'enotfound'];
const AWAY = [
  'err_internet_disconnected',
  'err_network_changed',
  'enetunreach',
  'ehostunreach',
  // Nothing comes back from there: a tunnel, and no slow answer.
  'etimedout',
  'eai_again',
  'socket hang up',
  'network error',
];

/** Whether the network is away; a time-out does not count, unlike in `isTransientNetworkMessage`. */
const isTransientNetworkErrorMessage = (text: string): boolean =>
  includesAny(text, [...REFUSED, ...UNRESOLVED, ...AWAY]);

const START_LOCAL = '"node dist/dev/platform/main.js 8000"';

const WRONG_DATE =
  'The certificate of the service does not fit the date on this computer. Set its clock right and try again.';

/** The first row whose test fits gives the message: for a platform on this machine, else for a remote one. */
const NETWORK_MESSAGES = [
  {
    fits: (text: string) => includesAny(text, REFUSED),
    local: `The local account server cannot be reached. Start it with ${START_LOCAL} (127.0.0.1, port 8000), restart it if it hangs, and try again.`,
    remote: 'The service cannot be reached right now. Check your connection and try again.',
  },
  {
    fits: (text: string) => includesAny(text, UNRESOLVED),
    local:
      'The local account server cannot be reached. Check that it runs at the address set as APP_URL in ide.env.',
    remote: "No internet connection detected. Try again when you're back online.",
  },
  {
    fits: isTimeoutLikeError,
    local: `The local account server timed out and may hang. Restart it with ${START_LOCAL} (127.0.0.1, port 8000).`,
    remote: DEFAULT_TIMEOUT,
  },
  {
    fits: (text: string) => includesAny(text, ['not yet valid', 'has expired']),
    local: WRONG_DATE,
    remote: WRONG_DATE,
  },
  {
    // Node.js knows no certificates but its own and those named to it.
    fits: (text: string) => includesAny(text, ['certificate', 'eproto', 'ssl routines']),
    local: 'The local account server gives no secure connection. Try its address with http:// in ide.env.',
    remote:
      'There is no secure connection to the service. Your Wi-Fi may ask you to sign in first. Where a company reads along, name the file with its certificate as NODE_EXTRA_CA_CERTS in the environment.',
  },
];

/**
 * Shapes the failure of a request that got no answer. `remote` is what to say of a platform elsewhere when the
 * request was no prompt, which one could send again.
 */
export function describeNetworkError(error: unknown, endpoint: string, remote = ''): BackendRequestError {
  const raw = causeText(error);
  const isTransientNetwork = isTransientNetworkErrorMessage(raw);
  const known = NETWORK_MESSAGES.find(({ fits }) => fits(raw));
  const isLocal = includesAny(endpoint, ['127.0.0.1', 'localhost']);
  const unknown = isTransientNetwork
    ? DEFAULT_NETWORK
    : sanitizeUserFacingMessage(raw, { fallback: DEFAULT_NETWORK });
  const message = isLocal ? known?.local : remote || known?.remote;
  return new BackendRequestError(message ?? unknown, {
    isTransientNetwork,
    devDetail: [endpoint, raw].filter(Boolean).join(' · '),
  });
}

/** The text of what really happened: HTTP clients wrap it, or leave only a code. */
export function causeText(error: unknown): string {
  if (!(error instanceof Error)) return String(error ?? '').trim();
  const { cause, code } = error as Error & { code?: string };
  if (code === 'UND_ERR_SOCKET') return 'socket hang up';
  return cause instanceof Error ? causeText(cause) : error.message.trim() || code || '';
}

/** It wants to see a browser. The same service also has pages on a server in trouble. */
const isChallengePage = (body: string): boolean => includesAny(body, ['just a moment', 'cf-chl']);

/** These are about what was asked: too long, or too often. */
const OF_REQUEST = [413, 429];

/** Whether what came in place of an event stream shows that none gets through; a server in trouble is another matter. */
export const blocksStreams = (body: string, status: number): boolean =>
  status === 404 ||
  (!OF_REQUEST.includes(status) && isProbablyHtml(body) && (status < 500 || isChallengePage(body)));

export function isProbablyHtml(body: string): boolean {
  const text = body.trim().toLowerCase();
  return text.startsWith('<!doctype') || text.startsWith('<html') || text.includes('<head');
}

/** One sentence on a body that cannot have come from the platform's own code. */
export function summarizeNonApiBody(body: string, status: number): string {
  if (status === 429 || includesAny(body, ['too many requests', 'rate limit'])) {
    return 'Too many requests right now. QAV will try another model.';
  }
  if (isChallengePage(body)) {
    return 'Something on the way to the service lets only web browsers through. Try again later or from another place.';
  }
  // The page with which web servers tell of their own trouble, or of their limits.
  if (status >= 500 || status === 413) return describeStatus(status);
  if (/^\s*<(!doctype|html)/i.test(body)) {
    return 'A web page came in place of an answer: a firewall may stand in the way, or your Wi-Fi asks you to sign in.';
  }
  return UNEXPECTED_RESPONSE;
}

/** What stands between gives up with these when an answer takes too long. */
const GATEWAY_TIMEOUTS = [408, 504, 524];

/** What a failure says that came without words for the person: an empty record or a mere number helps nobody. */
export function describeStatus(status: number): string {
  if (GATEWAY_TIMEOUTS.includes(status)) return DEFAULT_TIMEOUT;
  if (status === 413) return 'This is too large for the service. Send fewer or smaller images and files.';
  return status >= 500 ? DEFAULT_SERVER : `The service did not accept this request (${status}). Try again.`;
}

/** In characters: of a long text its beginning says enough. */
const MOST_SAID = 500;

/** The platform may say no with a status that says yes. */
export const isRefusal = (body: string): boolean => parseObject(body)?.success === false;

/** The failure of a request that was answered with an error: in the answer's own words, where it has any for people. */
export function refusalIn(body: string, status: number, isBlocked = false): BackendRequestError {
  const payload = parseObject(body);
  const said = firstFieldError(payload?.errors) || textOf(payload?.message) || textOf(payload?.error);
  const summary = isProbablyHtml(body) || status === 429 ? summarizeNonApiBody(body, status) : '';
  const message = said || summary || (!payload && body.slice(0, MOST_SAID)) || describeStatus(status);
  return new BackendRequestError(message, { status, payload, isBlocked });
}

/** The first complaint of an answer's `errors`, a map from a field to a text or a list of texts. */
function firstFieldError(errors: unknown): string {
  if (!isJsonObject(errors)) return '';
  const first = Object.values(errors)[0];
  return textOf(Array.isArray(first) ? first[0] : first);
}

/** How a failed AI request answers the page. */
export interface AiFailure {
  readonly ok: false;
  readonly message: string;
  readonly status: number;
  readonly requires_login: boolean;
}

/** The last event of a failed AI stream. */
export interface AiStreamError {
  readonly type: 'error';
  readonly message: string;
  readonly transient_network: boolean;
  /** At most 800 characters. */
  readonly dev_detail: string;
  readonly status: number;
  readonly requires_login: boolean;
}

export function toAiFailure(error: unknown, fallback: string): AiFailure {
  const { message, status, requires_login } = buildAiStreamErrorEvent(error, fallback);
  return { ok: false, message, status, requires_login };
}

export function buildAiStreamErrorEvent(error: unknown, fallback: string): AiStreamError {
  const details = error instanceof BackendRequestError ? error : null;
  return {
    type: 'error',
    message: sanitizeUserFacingMessage(causeText(error) || fallback, { fallback }),
    transient_network: details?.isTransientNetwork ?? false,
    dev_detail: details?.devDetail.slice(0, 800) ?? '',
    status: details?.status ?? 0,
    requires_login: Boolean(details?.payload?.requires_login),
  };
}

/** How an answer that came in order, but says that the request failed, reaches the page. */
export function packIdeAiFailureResponse(reply: JsonObject, fallback: string): Omit<AiFailure, 'status'> {
  const said = (textOf(reply.message) || textOf(reply.error)).trim();
  const text = said && said.toLowerCase() !== 'validation failed' ? said : firstListedError(reply.errors);
  return {
    ok: false,
    message: sanitizeUserFacingMessage(text || fallback, { fallback }),
    requires_login: Boolean(reply.requires_login),
  };
}

function firstListedError(errors: unknown): string {
  const lists = isJsonObject(errors) ? Object.values(errors).filter(Array.isArray) : [];
  return lists.map((list) => wordsOf(list[0])).find(Boolean) ?? '';
}
