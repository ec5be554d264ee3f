/** Mail addresses and phone numbers in the pages of a window: a press of the person's opens their program, a page alone never. */
import type { PageServer } from '../bridge/host/server.ts';
import { openWithSystem } from './system.ts';

/** Gives where the engine is to ask for them. */
export const openMailSite = (server: PageServer): string =>
  server.openSite(({ headers, url = '' }, response) => {
    const given = new URLSearchParams(url.slice(url.indexOf('?'))).get('to') ?? '';
    // Some mail programs attach whatever file of the person's an address names.
    const address = given.replace(/(?<=[?&,])attach\w*=[^&,]*&?/gi, '');
    const isPressed = headers['sec-fetch-user'] === '?1';
    if (isPressed && /^(?:mailto|tel):/i.test(address)) openWithSystem(address).catch(() => {});
    // The page stays, and a window that the link has opened goes.
    if (headers['sec-fetch-dest'] !== 'document') response.writeHead(204).end();
    else response.setHeader('content-type', 'text/html').end('<script>close()</script>');
  }).origin;
