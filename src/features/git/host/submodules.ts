/** Repositories inside this one come along to what its commits say of them, except where somebody has moved them. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { serverOf } from '../remote-url.ts';
import { begin, gitOnline, read } from './git.ts';
import { waysIn } from './looking.ts';
import { signedInAt } from './tokens.ts';
import { repository } from './working-tree.ts';

/** Files that git leaves out here are the person's own: another branch that has some of their names would replace them unseen. */
export const KEEPING = '--no-overwrite-ignore';
/** The same for a command as the agent writes it. */
export const keepingOwn = (command: string): string =>
  command.replace(
    /^git(?:\s+-[Cc]\s+(?:"[^"]*"|'[^']*'|\S+))*\s+(?:checkout|switch|merge)(?=\s)(?!\s+--(?:abort|continue|quit))/,
    `$& ${KEEPING}`,
  );

/** A step that may bring other commits. */
export async function withSubmodules<T>(step: () => Promise<T>): Promise<T> {
  const { root } = await repository();
  const before = await states(root);
  const result = await step();
  const moved = [...(await states(root))].filter(([path, state]) =>
    state === '+' ? before.get(path) === ' ' : state === '-' && !before.has(path),
  );
  const { settings } = await waysIn(root);
  const used = settings.flatMap(({ key, value }) =>
    /^(?:remote|submodule)\..*\.url$/s.test(key) ? value : [],
  );
  const known = new Set([...used, ...(await signedInAt())].map(serverOf));
  await bring(root, new Map(moved), known).catch(explain);
  return result;
}

/** Who goes to a branch to look at it asks no server that this branch alone names. */
async function bring(folder: string, parts: States, known: ReadonlySet<string>): Promise<void> {
  if (!parts.size) return;
  const named = await read(['config', '--file', '.gitmodules', '--list', '-z'], { folder });
  const servers = [...named.matchAll(/\.url\n([^\0]*)/g)].map(([, address]) => serverOf(address!));
  const strange = servers.find((server) => server && !known.has(server));
  if (strange && [...parts.values()].includes('-')) throw new Refusal(`Some are on ${strange}. ${OTHERWISE}`);
  await gitOnline(['submodule', 'update', '--init', '--', ...parts.keys()], { folder });
  for (const path of parts.keys()) {
    const inside = [...(await states(join(folder, path)))].filter(([, state]) => state !== ' ');
    await bring(join(folder, path), new Map(inside), known);
  }
}
const OTHERWISE = '"git submodule update --init --recursive" in a terminal brings them.';

/** In a clone that has just been made. */
export async function bringAllSubmodules(root: string): Promise<void> {
  if (!existsSync(join(root, '.gitmodules'))) return;
  await begin(['submodule', 'update', '--init', '--recursive'], { folder: root }).catch(explain);
}

function explain(error: unknown): never {
  if (!(error instanceof Refusal)) throw error;
  throw new Refusal(`The commits are here, but not all submodules:\n${error.message}`);
}

type States = ReadonlyMap<string, string>;
/** By path: "-" is not there yet, "+" stands at another commit than the one that belongs here, " " at that one. */
async function states(folder: string): Promise<States> {
  if (!existsSync(join(folder, '.gitmodules'))) return new Map();
  const lines = (await read(['submodule', 'status'], { folder }).catch(() => '')).split('\n');
  const found = lines.map((line) => /^([-+U]?) ?[0-9a-f]{40,} (.+?)(?: \([^()]*\))?$/.exec(line));
  return new Map(found.flatMap((match) => (match ? [[match[2]!, match[1] || ' '] as const] : [])));
}
