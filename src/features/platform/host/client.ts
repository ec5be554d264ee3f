/** Every request of the host to the platform: JSON in both directions, and event streams. */
import { validateHeaderName, validateHeaderValue } from 'node:http';
import { isJsonObject, type JsonObject, parseJson, textOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import {
  DEFAULT_CONFIG,
  DEFAULT_SERVER,
  DEFAULT_TIMEOUT,
  UNEXPECTED_RESPONSE,
  USER_AGENT_PREFIX,
} from '../../messages/messages.ts';
import {
  BackendRequestError,
  causeText,
  describeMove,
  describeNetworkError,
  describeStatus,
  isProbablyHtml,
  MOST_MOVES,
  moveIn,
  refusalIn,
  summarizeNonApiBody,
  validateAiEndpointUrl,
} from '../failures.ts';
import { fetchOut } from './outgoing.ts';
import { type EventStream, type EventStreamListener, requestEventStream } from './stream.ts';

/** Whom the requests speak for; empty texts when nobody is signed in. */
export interface Identity {
  readonly userUuid: string;
  readonly userEmail: string;
}

export interface StreamOptions {
  /** The agent may think longer before its answer begins. */
  readonly agentStream?: boolean;
}

type Headers = Readonly<Record<string, string>>;

export type PlatformClient = ReturnType<typeof createPlatformClient>;

export function createPlatformClient({ config, account }: { config: Config; account: () => Identity }) {
  function clientHeaders(extra: Headers = {}): Headers {
    const { userUuid, userEmail } = account();
    return sendable({
      'User-Agent': config.httpUserAgent || `${USER_AGENT_PREFIX}/${config.version} (${process.platform})`,
      Accept: '*/*',
      'Accept-Language': 'en-US,en;q=0.9',
      'X-Requested-With': 'XMLHttpRequest',
      'X-KUV-IDE-Client': `desktop/${config.version}`,
      ...(userUuid.trim() && { 'X-KUV-IDE-USER-UUID': userUuid.trim() }),
      ...(userEmail.trim() && { 'X-KUV-IDE-USER-EMAIL': userEmail.trim() }),
      ...extra,
    });
  }
  const jsonHeaders = () => clientHeaders({ Accept: 'application/json, text/plain, */*' });

  return {
    clientHeaders,

    /** Reads a published document, like the release manifest. */
    async getJson(url: string, timeoutMs = 30_000): Promise<unknown> {
      const describeTimeout = () => `Manifest request timed out after ${timeoutMs}ms`;
      const init = { headers: jsonHeaders() };
      const { status, body } = await exchange(url, init, timeoutMs, describeTimeout, { isPublic: true });
      const refuse = (reason: string) =>
        new BackendRequestError(isProbablyHtml(body) ? summarizeNonApiBody(body, status) : reason);
      if (status !== 200) throw refuse(`Manifest request failed: HTTP ${status}`);
      try {
        return JSON.parse(body);
      } catch (error) {
        throw refuse(`Invalid manifest JSON: ${(error as Error).message}`);
      }
    },

    /** Reads a JSON object with exactly these headers; for the account's own calls, which a person waits for. */
    async getJsonWithHeaders(url: string, headers: Headers): Promise<JsonObject> {
      const init = { headers: sendable(headers) };
      const answer = await exchange(url, init, 30_000, () => DEFAULT_TIMEOUT).catch(
        shapeNetworkError(url, DEFAULT_CONFIG),
      );
      const { status, body, json } = answer;
      const object = isJsonObject(json) ? json : undefined;
      // A page comes from what stands between, like a proxy or the sign-in of a wireless network.
      if (!object && isProbablyHtml(body)) throw new BackendRequestError(DEFAULT_SERVER, { status });
      if (status >= 400) {
        const said = textOf(object?.message) || textOf(object?.error) || (!object && body.slice(0, 500));
        throw new BackendRequestError(said || describeStatus(status), { status });
      }
      if (!object) throw new BackendRequestError(UNEXPECTED_RESPONSE);
      return object;
    },

    async getDiagnostics(): Promise<unknown> {
      const url = config.endpoints.diagnostics;
      const { status, json } = await exchange(url, { headers: jsonHeaders() }, DIAGNOSTICS_MS, () => {
        return `Diagnostics request timed out after ${DIAGNOSTICS_MS}ms (${url}). Same host as APP_URL — if manifest checks also time out, the server is slow or unreachable from this network.`;
      }).catch(shapeNetworkError(url));
      if (status >= 400) throw new BackendRequestError(describeStatus(status), { status });
      if (json === undefined) throw new BackendRequestError(UNEXPECTED_RESPONSE);
      return json;
    },

    async postJson(url: string, payload?: unknown, signal?: AbortSignal): Promise<unknown> {
      const { status, body, json } = await exchange(url, {
        method: 'POST',
        headers: clientHeaders({ 'Content-Type': 'application/json; charset=utf-8' }),
        body: JSON.stringify(payload ?? {}),
        ...(signal && { signal }),
      }).catch(shapeNetworkError(url));
      if (status < 400 && json !== undefined) return json;

      if (status >= 400) throw refusalIn(body, status);
      throw new BackendRequestError(
        isProbablyHtml(body) ? summarizeNonApiBody(body, status) : UNEXPECTED_RESPONSE,
      );
    },

    /**
     * Posts the payload and hands on the events of the answer. Throws at once when the address is unusable;
     * everything later reaches the listener, which hears of exactly one end.
     */
    openEventStream(
      url: string,
      payload: unknown,
      listener: EventStreamListener,
      { agentStream = false }: StreamOptions = {},
    ): EventStream {
      return requestEventStream({
        endpoint: validateAiEndpointUrl(url),
        headers: clientHeaders({
          'Content-Type': 'application/json; charset=utf-8',
          Accept: 'text/event-stream',
        }),
        body: JSON.stringify(payload ?? {}),
        firstResponseMs: agentStream ? config.agentStreamFirstResponseMs : config.streamFirstResponseMs,
        listener,
      });
    },
  };
}

/** The platform asks its own services first. */
const DIAGNOSTICS_MS = 35_000;

interface JsonAnswer {
  readonly status: number;
  readonly body: string;
  /** An empty object for an empty body; undefined when the body is no JSON. */
  readonly json: unknown;
}

/** Without a time limit of its own, that of the HTTP client holds. */
async function exchange(
  url: string,
  init: RequestInit,
  timeoutMs?: number,
  describeTimeout = () => '',
  { isPublic = false } = {},
): Promise<JsonAnswer> {
  const endpoint = new URL(validateAiEndpointUrl(url));
  const limited = { ...init, ...(timeoutMs && { signal: AbortSignal.timeout(timeoutMs) }) };
  try {
    const response = await fetchFollowing(endpoint, limited, isPublic);
    const body = await response.text();
    return { status: response.status, body, json: parseJson(body || '{}') };
  } catch (error) {
    if (error instanceof BackendRequestError) throw error;
    const { signal } = limited;
    const why = signal?.aborted ? signal.reason : error;
    if (why instanceof Error && why.name === 'TimeoutError') throw new BackendRequestError(describeTimeout());
    throw new Error(causeText(why), { cause: why });
  }
}

/** What is public may lie anywhere, but nobody else hears who asks for it. */
export async function fetchFollowing(from: URL, asked: RequestInit, isPublic = false): Promise<Response> {
  let [url, init] = [from, asked];
  for (let moves = 0; moves <= MOST_MOVES; moves++) {
    const response = await fetchOut(url, init);
    if (response.status < 300 || response.status >= 400) return response;
    await response.body?.cancel();
    const move = moveIn(url, response.status, response.headers.get('location'));
    if (!move) break;
    if (move.isElsewhere && !isPublic) throw new BackendRequestError(describeMove(move));
    url = move.url;
    if (move.isElsewhere) init = { ...init, headers: { Accept: 'application/json' } };
    if (!move.isSameRequest) init = { ...init, method: 'GET', body: null };
  }
  throw new BackendRequestError(UNEXPECTED_RESPONSE);
}

const shapeNetworkError = (endpoint: string, remote?: string) => (error: unknown) => {
  throw error instanceof BackendRequestError ? error : describeNetworkError(error, endpoint, remote);
};

/** Leaves out what HTTP cannot carry, like a name in letters of another script: the request matters more. */
function sendable(headers: Headers): Headers {
  return Object.fromEntries(
    Object.entries(headers).filter(([name, value]) => {
      try {
        validateHeaderName(name);
        validateHeaderValue(name, value);
        return true;
      } catch {
        return false;
      }
    }),
  );
}
