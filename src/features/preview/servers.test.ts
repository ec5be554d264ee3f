/*
 * Gives serversIn single lines of output and compares the addresses it returns, then the stretch
 * of the line that each one covers.
 */
import { expect, it } from 'vitest';
import { serversIn } from './servers.ts';

it.each([
  ['listening on http://localhost:3456', ['http://localhost:3456']],
  ['  ➜  Local:   http://localhost:5173/app/?x=1#top  (ready)', ['http://localhost:5173/app/?x=1#top']],
  ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...', ['http://localhost:8000/']],
  ['Running on http://127.0.0.1:5000.', ['http://127.0.0.1:5000']],
  ['open http://[::1]:8080, https://localhost', ['http://[::1]:8080', 'https://localhost']],
  ['see https://example.org and http://localhost.example.org:80', []],
])('%s', (line, urls) => {
  const found = serversIn(line);
  expect(found.map(({ url }) => url)).toEqual(urls);
  for (const { index, length } of found) expect(line.slice(index, index + length)).toMatch(/^http.*[^.,)]$/);
});
