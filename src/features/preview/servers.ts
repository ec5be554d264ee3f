/** Finds in a line of output the servers of this machine that it names. */

export interface NamedServer {
  /** Where its address stands in the line. */
  readonly index: number;
  readonly length: number;
  readonly url: string;
}

const ADDRESS =
  /\bhttps?:\/\/(localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?!\.?[\w-])(?::\d+)?(?:[/?#][^\s"'`<>]*)?/gi;

export const serversIn = (line: string): NamedServer[] =>
  [...line.matchAll(ADDRESS)].map(({ index, 0: found, 1: host = '' }) => {
    const address = found.replace(/[.,;:!?)\]}]+$/, '');
    // A server that listens everywhere is reached by the machine's own name.
    const url = /^(?:0\.0\.0\.0|\[::\])$/.test(host) ? address.replace(host, 'localhost') : address;
    return { index, length: address.length, url };
  });
