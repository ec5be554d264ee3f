/**
 * One event stream from the platform: one request, never repeated.
 *
 * It speaks HTTP by hand because `fetch` ends an answer that stays silent for five minutes, and an agent may
 * well wait longer for its tools.
 */
import type { ClientRequest, IncomingMessage } from 'node:http';
import { DEFAULT_TIMEOUT, UNEXPECTED_RESPONSE } from '../../messages/messages.ts';
import { createEventReader } from '../event-stream.ts';
import {
  BackendRequestError,
  blocksStreams,
  causeText,
  describeMove,
  describeNetworkError,
  isProbablyHtml,
  isRefusal,
  MOST_MOVES,
  moveIn,
  refusalIn,
  summarizeNonApiBody,
} from '../failures.ts';
import { requestOut } from './outgoing.ts';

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
    request?.destroy();
    tell?.();
  };
  const fail = (error: BackendRequestError) => end(() => listener.onFailure(error));

  let request: ClientRequest | undefined;
  const firstResponse = setTimeout(() => fail(new BackendRequestError(DEFAULT_TIMEOUT)), firstResponseMs);
  ask(new URL(endpoint), true, 0);

  function ask(url: URL, isPost: boolean, moves: number): void {
    const length = String(Buffer.byteLength(body));
    // A connection of its own: one kept from an earlier request may be dead by now.
    const asked = requestOut(url, {
      method: isPost ? 'POST' : 'GET',
      headers: { ...headers, ...(isPost && { 'Content-Length': length }) },
      agent: false,
    });
    request = asked;
    asked.setSocketKeepAlive(true, 30_000);
    asked.on('error', (error) => asked === request && fail(describeNetworkError(error, endpoint)));
    asked.on('response', (response) => {
      const move = moveIn(url, response.statusCode ?? 0, response.headers.location);
      if (!move || moves === MOST_MOVES) return hear(response);
      if (move.isElsewhere) return fail(new BackendRequestError(describeMove(move)));
      ask(move.url, isPost && move.isSameRequest, moves + 1);
      asked.destroy();
    });
    asked.end(isPost ? body : undefined);
  }

  function hear(response: IncomingMessage): void {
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
    let other = '';
    response.on('data', (bytes) => (other = read(decoder.decode(bytes, { stream: true }))));
    response.on('end', () => {
      if (isRefusal(other)) fail(refusalIn(other, response.statusCode!));
      else end(() => listener.onDone());
    });
  }

  return { destroy: () => end() };
}

/** Gives what turns the body into a failure, or nothing when the answer is a stream of events. */
function reasonToRefuse(response: IncomingMessage): ((body: string) => BackendRequestError) | undefined {
  const { statusCode: status = 500 } = response;
  const type = response.headers['content-type']?.toLowerCase() ?? '';
  if (status >= 400) return (body) => refusalIn(body, status, blocksStreams(body, status));
  if (status >= 300) return () => new BackendRequestError(UNEXPECTED_RESPONSE);
  if (!type || type.includes('text/event-stream') || type.includes('application/json')) return undefined;
  return (body) =>
    new BackendRequestError(
      type.includes('text/html') || isProbablyHtml(body)
        ? summarizeNonApiBody(body, status)
        : UNEXPECTED_RESPONSE,
      { isBlocked: blocksStreams(body, status) },
    );
}

/** An answer that had begun is lost; the cause is a word like "aborted", which tells the user nothing. */
const describeBreak = (error: Error, endpoint: string): BackendRequestError =>
  new BackendRequestError('The answer broke off before it was complete. Try again.', {
    isTransientNetwork: true,
    devDetail: `${endpoint} · ${causeText(error) || 'SSE read error'}`,
  });
