/** Repositories inside this one come along to what its commits say of them, except where somebody has moved them. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { git } from './git.ts';
import { repository } from './working-tree.ts';

type Environment = Readonly<Record<string, string>>;

/** A step that may bring other commits; `env` is what git needs to sign in. */
export async function withSubmodules<T>(step: () => Promise<T>, env: Environment = {}): Promise<T> {
  const { root } = await repository();
  const before = await states(root);
  const result = await step();
  const paths = [...(await states(root))]
    .filter(([path, state]) =>
      state === '+' ? before.get(path) === ' ' : state === '-' && !before.has(path),
    )
    .map(([path]) => path);
  if (paths.length) await bringSubmodules(root, env, paths);
  return result;
}

/** All of them, unless `paths` names some. */
export async function bringSubmodules(
  root: string,
  env: Environment,
  paths: readonly string[] = [],
): Promise<void> {
  if (!existsSync(join(root, '.gitmodules'))) return;
  const args = ['submodule', 'update', '--init', '--recursive', '--', ...paths];
  await git(args, { folder: root, env: { GIT_ASKPASS: '', ...env } }).catch((error) => {
    if (!(error instanceof Refusal)) throw error;
    throw new Refusal(`The commits are here, but not all submodules:\n${error.message}`);
  });
}

/** By path: "-" is not there yet, "+" stands at another commit than the one that belongs here, " " at that one. */
async function states(root: string): Promise<Map<string, string>> {
  if (!existsSync(join(root, '.gitmodules'))) return new Map();
  const lines = (await git(['submodule', 'status'], { folder: root }).catch(() => '')).split('\n');
  const found = lines.map((line) => /^([-+U]?) ?[0-9a-f]{40,} (.+?)(?: \([^()]*\))?$/.exec(line));
  return new Map(found.flatMap((match) => (match ? [[match[2]!, match[1] || ' '] as const] : [])));
}
