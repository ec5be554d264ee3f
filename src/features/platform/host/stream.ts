/**
 * One event stream from the platform: one request, never repeated.
 *
 * It speaks HTTP by hand because `fetch` ends an answer that stays silent for five minutes, and an agent may
 * well wait longer for its tools.
 */
import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { isJsonObject, type JsonObject, parseJson, textOf } from '../../../json.ts';
import { DEFAULT_TIMEOUT, sanitizeUserFacingMessage, UNEXPECTED_RESPONSE } from '../../messages/messages.ts';
import { createEventReader } from '../event-stream.ts';
import {
  BackendRequestError,
  blocksStreams,
  causeText,
  describeNetworkError,
  describeStatus,
  firstFieldError,
  isProbablyHtml,
  summarizeNonApiBody,
} from '../failures.ts';

/** After any number of events comes exactly one of the two ends, and nothing after it. */
export interface EventStreamListener {
  onEvent(event: unknown): void;
  onDone(): void;
  onFailure(error: BackendRequestError): void;
}

export interface EventStream {
  /** Ends the request; the listener hears nothing more, not even an end. */
  destroy(): void;
}

interface StreamRequest {
  readonly endpoint: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
  /** How long the answer may take to begin, in ms. Once begun, it may stay silent as long as it likes. */
  readonly firstResponseMs: number;
  readonly listener: EventStreamListener;
}

export function requestEventStream(stream: StreamRequest): EventStream {
  const { endpoint, headers, body, firstResponseMs, listener } = stream;
  let isOver = false;
  const end = (tell?: () => void) => {
    if (isOver) return;
    isOver = true;
    clearTimeout(firstResponse);
    request.destroy();
    tell?.();
  };
  const fail = (error: BackendRequestError) => end(() => listener.onFailure(error));

  const open = endpoint.toLowerCase().startsWith('https:') ? requestHttps : requestHttp;
  const length = String(Buffer.byteLength(body));
  // A connection of its own: one kept from an earlier request may be dead by now.
  const request = open(endpoint, {
    method: 'POST',
    headers: { ...headers, 'Content-Length': length },
    agent: false,
  });
  const firstResponse = setTimeout(() => fail(new BackendRequestError(DEFAULT_TIMEOUT)), firstResponseMs);
  request.setSocketKeepAlive(true, 30_000);
  request.on('error', (error) => fail(describeNetworkError(error, endpoint)));
  request.on('response', (response) => {
    clearTimeout(firstResponse);
    response.on('error', (error) => fail(describeBreak(error, endpoint)));

    const refuse = reasonToRefuse(response);
    const decoder = new TextDecoder();
    if (refuse) {
      let text = '';
      response.on('data', (bytes) => (text += decoder.decode(bytes, { stream: true })));
      response.on('end', () => fail(refuse(text)));
      return;
    }
    const read = createEventReader((event) => isOver || listener.onEvent(event));
    response.on('data', (bytes) => read(decoder.decode(bytes, { stream: true })));
    response.on('end', () => end(() => listener.onDone()));
  });
  request.end(body);

  return { destroy: () => end() };
}

/** Gives what turns the body into a failure, or nothing when the answer is a stream of events. */
function reasonToRefuse(response: IncomingMessage): ((body: string) => BackendRequestError) | undefined {
  const { statusCode: status = 500 } = response;
  const type = response.headers['content-type']?.toLowerCase() ?? '';
  if (status >= 400) return (body) => describeErrorAnswer(body, status);
  if (!type || type.includes('text/event-stream') || type.includes('application/json')) return undefined;
  return (body) =>
    new BackendRequestError(
      type.includes('text/html') || isProbablyHtml(body)
        ? summarizeNonApiBody(body, status)
        : UNEXPECTED_RESPONSE,
      { isBlocked: blocksStreams(body, status) },
    );
}

function describeErrorAnswer(body: string, status: number): BackendRequestError {
  const isBlocked = blocksStreams(body, status);
  if (isProbablyHtml(body) || status === 429) {
    return new BackendRequestError(sanitizeUserFacingMessage(summarizeNonApiBody(body, status)), {
      status,
      isBlocked,
    });
  }
  const payload = parseObject(body);
  const said = isJsonObject(payload?.errors) ? firstFieldError(payload.errors) : textOf(payload?.message);
  const text = said || textOf(payload?.error) || (!payload && body.slice(0, 800)) || describeStatus(status);
  return new BackendRequestError(sanitizeUserFacingMessage(text), { status, payload, isBlocked });
}

/** An answer that had begun is lost; the cause is a word like "aborted", which tells the user nothing. */
const describeBreak = (error: Error, endpoint: string): BackendRequestError =>
  new BackendRequestError('The answer broke off before it was complete. Try again.', {
    isTransientNetwork: true,
    devDetail: `${endpoint} · ${causeText(error) || 'SSE read error'}`,
  });

function parseObject(text: string): JsonObject | null {
  const value = parseJson(text);
  return isJsonObject(value) ? value : null;
}
