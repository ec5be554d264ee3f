/** Pages whose server forbids that others show them in a frame: that is meant for strangers. */
import type { Protocol } from 'devtools-protocol';
import type { Pipe } from './pipe.ts';

type Header = Protocol.Fetch.HeaderEntry;

export const forbidsFraming = ({ responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean =>
  responseHeaders.some((header) => withoutFraming(header)[0] !== header);

/** Answers with the same page, without that word. */
export async function letIn(
  pipe: Pipe,
  { requestId, responseStatusCode = 200, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent,
  session: string,
): Promise<void> {
  const { body, base64Encoded } = await pipe.send('Fetch.getResponseBody', { requestId }, session);
  const page = {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: responseHeaders.filter(isOfContent).flatMap(withoutFraming),
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  };
  await pipe.send('Fetch.fulfillRequest', page, session);
}

/** The body is passed on unpacked. */
const isOfContent = ({ name }: Header) =>
  !/^(content-encoding|content-length|transfer-encoding)$/i.test(name);

/** The header as it may stay. */
function withoutFraming(header: Header): Header[] {
  const name = header.name.toLowerCase();
  if (name === 'x-frame-options') return [];
  if (name !== 'content-security-policy' || !/frame-ancestors/i.test(header.value)) return [header];
  const value = header.value
    .split(';')
    .filter((rule) => !/^\s*frame-ancestors\b/i.test(rule))
    .join(';');
  return value.trim() ? [{ name: header.name, value }] : [];
}
