/** Repositories inside this one come along to what its commits say of them, except where somebody has moved them. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { begin, gitOnline, read } from './git.ts';
import { repository } from './repository.ts';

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
  const paths = [...(await states(root))]
    .filter(([path, state]) =>
      state === '+' ? before.get(path) === ' ' : state === '-' && !before.has(path),
    )
    .map(([path]) => path);
  const bring = ['submodule', 'update', '--init', '--recursive', '--', ...paths];
  if (paths.length) await gitOnline(bring, { folder: root }).catch(explain);
  return result;
}

/** In a clone that has just been made. */
export async function bringAllSubmodules(root: string): Promise<void> {
  if (!existsSync(join(root, '.gitmodules'))) return;
  await begin(['submodule', 'update', '--init', '--recursive'], { folder: root }).catch(explain);
}

function explain(error: unknown): never {
  if (!(error instanceof Refusal)) throw error;
  throw new Refusal(`The commits are here, but not all submodules:\n${error.message}`);
}

/** By path: "-" is not there yet, "+" stands at another commit than the one that belongs here, " " at that one. */
async function states(folder: string): Promise<Map<string, string>> {
  if (!existsSync(join(folder, '.gitmodules'))) return new Map();
  const lines = (await read(['submodule', 'status'], { folder }).catch(() => '')).split('\n');
  const found = lines.map((line) => /^([-+U]?) ?[0-9a-f]{40,} (.+?)(?: \([^()]*\))?$/.exec(line));
  return new Map(found.flatMap((match) => (match ? [[match[2]!, match[1] || ' '] as const] : [])));
}
