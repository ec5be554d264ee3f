/** Mail addresses and phone numbers in the pages of a window: a press of the person's opens their program, a page alone never. */
import type { PageServer } from '../bridge/host/server.ts';
import { openWithSystem } from './system.ts';

/** Gives where the engine is to ask for them. */
export const openMailSite = (server: PageServer): string =>
  server.openSite(({ headers, url = '' }, response) => {
    const given = new URLSearchParams(url.slice(url.indexOf('?'))).get('to') ?? '';
    // What begins mail programs reads signs by their numbers, also where a backslash stands before these, and takes "* " for the
    // names of the person's files.
    const address = given.replaceAll('\\', '%5C').replaceAll(' ', '%20');
    const read = address.replace(/%([\da-f]{2})/gi, (_, code) =>
      String.fromCharCode(Number.parseInt(code, 16)),
    );
    // Some attach whatever file of the person's an address names: nobody means such a one.
    const isMeant = /^(?:mailto|tel):/i.test(address) && !/attach\w*\s*=/i.test(read);
    const isPressed = headers['sec-fetch-user'] === '?1';
    if (isPressed && isMeant) openWithSystem(address).catch(() => {});
    // The page stays, and a window that the link has opened goes.
    if (headers['sec-fetch-dest'] !== 'document') response.writeHead(204).end();
    else response.setHeader('content-type', 'text/html').end('<script>close()</script>');
  }).origin;
