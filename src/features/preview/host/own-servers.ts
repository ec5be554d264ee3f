/** The servers of this machine that the person's programs in the open folder have named in their output. */
import { openNews } from '../../../news.ts';
import { stripAnsiSequences } from '../../processes/output.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { serversIn } from '../servers.ts';

/** Characters of a line that is not complete yet. */
const LONGEST_LINE = 2_000;
const MOST = 12;

/** This machine has one name in two forms. */
export const originOf = (url: string): string =>
  new URL(url).origin.toLowerCase().replace('//localhost', '//127.0.0.1');

/** By folder, then by origin; the newest last. */
const printed = new Map<string, Map<string, string>>();
const serverNamed = openNews();
/** Runs when a program names a server for the first time. */
export const onServerNamed = serverNamed.on;

/** For the output of a program that the person has started in the open folder: hears it, and passes it on to `take`. */
export function hearServers<More extends unknown[], Taken>(
  take: (output: string, ...more: More) => Taken,
): (output: string, ...more: More) => Taken {
  const folder = activeWorkspace();
  const heard = new Set<string>();
  let line = '';
  return (output, ...more) => {
    const lines = (line + output).split('\n');
    line = lines.pop()!.slice(-LONGEST_LINE);
    const named = lines
      .filter((one) => one.includes('http'))
      .flatMap((one) => serversIn(stripAnsiSequences(one)))
      .filter(({ url }) => URL.canParse(url) && (!heard.has(originOf(url)) || isPlainer(url, folder)));
    for (const { url } of named) note(folder, url);
    for (const { url } of named) heard.add(originOf(url));
    if (named.length) serverNamed.tell();
    return take(output, ...more);
  };
}

/**
 * A server names its first page. What a text names there later, or has named before, may do something when it is asked
 * for, and is longer.
 */
const isPlainer = (url: string, folder: string): boolean =>
  url.length < (printed.get(folder)?.get(originOf(url))?.length ?? Number.POSITIVE_INFINITY);

function note(folder: string, url: string): void {
  const origin = originOf(url);
  const known = printed.get(folder)?.get(origin) ?? url;
  const before = [...(printed.get(folder) ?? [])].filter(([other]) => other !== origin);
  printed.set(
    folder,
    new Map([...before.slice(1 - MOST), [origin, known.length < url.length ? known : url]]),
  );
}

/** The newest first. */
export const namedServers = (folder: string): string[] =>
  [...(printed.get(folder)?.values() ?? [])].reverse();
