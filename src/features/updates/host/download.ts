/** Downloads of releases: each address on the way must be one that nobody can have tampered with. */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { causeText } from '../../platform/failures.ts';
import { fetchOut } from '../../platform/host/outgoing.ts';
import type { DownloadProgress } from '../channels.ts';

const MOST_REDIRECTS = 5;

export type MayFetch = (url: URL) => boolean;

const isSecure: MayFetch = ({ protocol }) => protocol === 'https:';

/** Plain HTTP is as good while it does not leave this machine. */
export const isSecureOrLocal: MayFetch = (url) =>
  isSecure(url) || (url.protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname));

/** Follows redirects; fails for any answer but a good one. */
export async function fetchTrusted(
  address: string,
  mayFetch: MayFetch,
  signal?: AbortSignal,
): Promise<Response> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (!mayFetch(url)) throw new Error('Update URL must use HTTPS');
    // A server that takes an archive for a packed page would have it unpacked on the way.
    const headers = { 'accept-encoding': 'identity' };
    const response = await fetchOut(url, { headers, ...(signal && { signal }) }).catch(tellCause);
    const next = response.headers.get('location');
    if (response.status === 200) return response;
    await response.body?.cancel();
    if (!next || ![301, 302, 307, 308].includes(response.status)) {
      throw new Error(`Download failed: HTTP ${response.status}`);
    }
    url = new URL(next, url);
  }
  throw new Error('Download failed: too many redirects');
}

/** Between two words on how far a download is, in ms. */
const PROGRESS_MS = 100;

export async function downloadToFile(
  url: string,
  target: string,
  onProgress: (progress: DownloadProgress) => void,
  mayFetch = isSecure,
): Promise<DownloadProgress> {
  const { headers, body } = await fetchTrusted(url, mayFetch);
  const total = Number.parseInt(headers.get('content-length') ?? '', 10) || 0;
  let received = 0;
  let last = 0;
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length;
      if (Date.now() - last >= PROGRESS_MS) {
        last = Date.now();
        onProgress({ received, total });
      }
      yield chunk;
    }
  }
  await pipeline(counted(body!), createWriteStream(target)).catch(tellCause);
  // What follows, like unpacking, takes its time too.
  onProgress({ received, total });
  return { received, total };
}

function tellCause(error: unknown): never {
  throw new Error(causeText(error), { cause: error });
}

/** In lower case. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
