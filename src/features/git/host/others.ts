/**
 * What others have changed in a branch: neither has the main branch on its server these texts, nor has anybody committed them here.
 * Who goes to a pull request to look at it has not agreed to what it changes. A pull of the main branch brings none of it.
 */
import type { Refusal } from '../../../bridge/host/bridge.ts';
import { look } from './looking.ts';

const MAIN = /^(\S+) refs\/remotes\/(?:origin|upstream)\/(?:HEAD|main|master|develop)$/gm;

/** The ids of such texts, by path from the top of the repository; `places` are paths from there as well. */
export async function changedByOthers(
  top: string,
  { commit = 'HEAD', places = ['.'] }: { readonly commit?: string; readonly places?: readonly string[] } = {},
): Promise<ReadonlyMap<string, string>> {
  const options = { folder: top, env: { GIT_LITERAL_PATHSPECS: '1' } };
  const ask = (...args: string[]) => look(args, options);
  const refs = await ask('for-each-ref', '--format=%(objectname) %(refname)', 'refs/remotes');
  const mains = new Set([...refs.matchAll(MAIN)].map(([, id]) => id!));
  let found: Map<string, string> | undefined;
  for (const main of mains) {
    // Without a commit in common all that differs counts.
    const base = await ask('merge-base', main, commit).catch((error: Refusal) => {
      if (/^fatal: Not a valid object name/.test(error.message)) return undefined;
      return main;
    });
    // Before the first commit there is none.
    if (base === undefined) return new Map();
    const list = await ask('diff', ...RAW, '-z', '--diff-filter=d', base.trim(), commit, '--', ...places);
    const changed = [...list.matchAll(/:\d+ \d+ \w+ (\w+) \w\0([^\0]+)\0/g)].map(
      ([, id, path]) => [path!, id!] as const,
    );
    found = new Map(changed.filter(([path, id]) => !found || found.get(path) === id));
  }
  if (!found?.size) return new Map();
  const steps = await look(['log', '-g', ...RAW, '--format=>%gs', 'HEAD', '--branches', '--stdin'], {
    ...options,
    input: ['--', ...found.keys()].join('\n'),
  });
  const own = steps.split(/^>/m).filter((step) => step.startsWith('commit'));
  const texts = new Set(
    own.flatMap((step) => [...step.matchAll(/^:\d+ \d+ \w+ (\w+)/gm)].map(([, id]) => id)),
  );
  return new Map([...found].filter(([, id]) => !texts.has(id)));
}

const RAW = ['--raw', '--no-abbrev', '--no-renames'];
