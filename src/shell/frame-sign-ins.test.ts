import type { Protocol } from 'devtools-protocol';
import { expect, test } from 'vitest';
import { keepSignIns } from './frame-sign-ins.ts';
import type { Pipe } from './pipe.ts';

test('a page that comes late does not take the place of the one that was asked for after it', async () => {
  const shown: string[] = [];
  const send = async (method: string, { url = '' } = {}) => {
    if (method === 'Page.navigate') shown.push(url);
    return { cookies: [] };
  };
  const signIns = keepSignIns({ send, on() {} } as unknown as Pipe, () => true);
  const url = 'http://127.0.0.1:3000/';
  const asked = { frameId: 'frame', networkId: 'second', request: { url, method: 'GET' } };
  const page = (loaderId: string) =>
    ({ id: 'frame', loaderId, domainAndRegistry: '' }) as Protocol.Page.Frame;

  expect(await signIns.begin(asked as Protocol.Fetch.RequestPausedEvent, 'session', true)).toBe(true);
  signIns.arrive(page('first'), 'about:blank', 'session');
  signIns.arrive(page('second'), url, 'session');
  await expect.poll(() => shown).toEqual([url]);
});
