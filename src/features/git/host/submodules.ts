/** Repositories inside this one come along to what its commits say of them, except where somebody has moved them. */
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isFile, liesIn, realPath } from '../../../real-path.ts';
import { begin, gitOnline, read } from './git.ts';
import { repository } from './working-tree.ts';

/** A step that may bring other commits. */
export async function withSubmodules<T>(step: () => Promise<T>): Promise<T> {
  const { root } = await repository();
  const before = await states(root);
  const result = await step();
  const after = await states(root);
  await takeAway(
    root,
    [...before.keys()].filter((path) => !after.has(path)),
  );
  const paths = [...after]
    .filter(([path, state]) =>
      state === '+' ? before.get(path) === ' ' : state === '-' && !before.has(path),
    )
    .map(([path]) => path);
  if (paths.length) await bringSubmodules(root, paths).catch(explain);
  return result;
}

/**
 * What another branch has brought goes with it: git leaves it, where it may pass for an installed package. Its data stay with
 * the repository's own, commits included.
 */
async function takeAway(root: string, paths: readonly string[]): Promise<void> {
  const changed: string[] = [];
  for (const path of paths) {
    const folder = join(root, path);
    if (!isFile(join(folder, '.git')) || !liesIn(realPath(root), realPath(folder))) continue;
    const work = await read(['status', '--porcelain', '--ignored'], { folder }).catch(() => '?');
    if (!work) {
      await rm(folder, { recursive: true });
      // Git reads its data only where there is a place for its files.
      await mkdir(folder);
    }
    // What programs have put there, git leaves out.
    else if (/^(?!!!)./m.test(work)) changed.push(path);
  }
  if (!changed.length) return;
  throw new Refusal(
    `Done, but ${changed.join(', ')} has changes, and so it still lies here. It does not belong to this branch.`,
  );
}

/** In a clone that has just been made. */
export async function bringAllSubmodules(root: string): Promise<void> {
  if (!existsSync(join(root, '.gitmodules'))) return;
  await begin(['submodule', 'update', '--init', '--recursive'], { folder: root }).catch(explain);
}

/** One level after the other, as each may show programs that the person has to allow. */
async function bringSubmodules(root: string, paths: readonly string[], folder = root) {
  const args = ['-C', folder, 'submodule', 'update', '--init', '--', ...paths];
  await gitOnline(args, { folder: root });
  for (const path of paths) {
    const within = join(folder, path);
    const inside = [...(await states(within)).keys()];
    if (inside.length) await bringSubmodules(root, inside, within);
  }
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
