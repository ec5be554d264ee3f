/** The platform as a page of its own web server reaches it: over HTTP, with the browser's cookies. */
import { parseJson } from '../../../json.ts';
import type { RelayRequest } from '../../agent/streams.ts';
import { DEFAULT_NETWORK } from '../../messages/messages.ts';
import { createEventReader } from '../../platform/event-stream.ts';
import { BackendRequestError, isRefusal, refusalIn } from '../../platform/failures.ts';

declare global {
  interface Window {
    /** Set by the server's page, like the next one. */
    readonly __KUV_WEB_IDE__?: { readonly appUrl?: string; readonly client?: string };
    readonly __KUV_WEB_USER__?: { readonly authenticated?: boolean; readonly auth?: object };
  }
}

/**
 * Without the server's object on the window, `appUrl` is empty and the root falls back to the
 * origin of this page.
 */
const { appUrl = '', client = 'web/0.1' } = window.__KUV_WEB_IDE__ ?? {};
/**
 * One slash at the end goes here, and `joinUrl` takes one off the front of the path, so 'base/'
 * and '/docs' meet as 'base/docs'.
 */
const root = appUrl.replace(/\/$/, '') || location.origin;

export const joinUrl = (path: string): string => `${root}/${path.replace(/^\//, '')}`;

function headers(accept = 'application/json'): Record<string, string> {
  // Looked up for each request, so a token changed in the page counts from the next one on.
  // Without the tag, or with an empty one, the header is left out.
  const token = document.querySelector<HTMLMetaElement>('meta[name="csrf-token"]')?.content;
  return {
    Accept: accept,
    'Content-Type': 'application/json; charset=utf-8',
    'X-Requested-With': 'XMLHttpRequest',
    'X-KUV-IDE-Client': client,
    ...(token && { 'X-CSRF-TOKEN': token }),
  };
}

const post = (url: string, body: object, signal?: AbortSignal, accept?: string): Promise<Response> =>
  fetch(url, {
    method: 'POST',
    headers: headers(accept),
    credentials: 'same-origin',
    body: JSON.stringify(body),
    signal: signal ?? null,
  });

/** A browser says of a request only that it failed, never why. */
const shaped = (url: string, error: unknown): BackendRequestError =>
  error instanceof BackendRequestError
    ? error
    : new BackendRequestError(DEFAULT_NETWORK, {
        isTransientNetwork: true,
        devDetail: `${url} · ${(error as Error).message}`,
      });

export async function postJson(url: string, body: object, signal?: AbortSignal): Promise<unknown> {
  try {
    const response = await post(url, body, signal);
    // The body is read before the status is judged, since a refusal carries its words there and a
    // body can be read only once.
    const text = await response.text();
    if (!response.ok) throw refusalIn(text, response.status);
    return parseJson(text || '{}') ?? {};
  } catch (error) {
    // A refusal thrown above passes through unchanged; a failed `fetch` becomes a transient
    // network error that names the URL.
    throw shaped(url, error);
  }
}

export async function getJson(path: string): Promise<unknown> {
  return (await fetch(joinUrl(path), { credentials: 'same-origin' })).json();
}

interface StreamListener {
  onEvent(event: unknown): void;
  onDone(): void;
  onFailure(error: BackendRequestError): void;
}

/** Hands on the events of the answer, and then exactly one end; nothing more once `signal` has fired. */
export async function readStream(
  { url, body }: Pick<RelayRequest, 'url' | 'body'>,
  signal: AbortSignal,
  { onEvent, onDone, onFailure }: StreamListener,
): Promise<void> {
  try {
    const response = await post(url, body, signal, 'text/event-stream');
    if (!response.ok) throw refusalIn(await response.text(), response.status);
    // Asked anew for each event: one piece can hold several, and hearing the first may stop the
    // stream.
    const read = createEventReader((event) => signal.aborted || onEvent(event));
    const decoder = new TextDecoder();
    const reader = response.body!.getReader();
    let other = '';
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      // A character can be split between two pieces: with `stream` the decoder holds back the
      // first byte of 'ü' until the second arrives.
      other = read(decoder.decode(piece.value, { stream: true }));
    }
    // A refusal can also come with a good status, as plain text instead of events, so what the
    // reader gave back last is judged before `onDone`.
    if (isRefusal(other)) throw refusalIn(other, response.status);
    if (!signal.aborted) onDone();
  } catch (error) {
    // Stopping the stream makes the pending `fetch` or `read` reject and ends up here, where it
    // must stay silent.
    if (!signal.aborted) onFailure(shaped(url, error));
  }
}
