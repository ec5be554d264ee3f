/**
 * What the person has said to the programs that a folder would like to start. It is kept outside the folder, by
 * the whole command: a changed one is asked for again, and so is one whose files the agent, one of its
 * commands or another branch has changed since. Who takes a change in a review looks at code, not at what starts.
 */
import { join, relative } from 'node:path';
import { foldersAbove, liesIn, readText, targetAt } from '../../../real-path.ts';
import { counted } from '../../../text.ts';
import { beforeAgentChange } from '../../changes/host/register.ts';
import { hashThere } from '../../changes/host/take-back.ts';
import { filesBetween } from '../../git/host/branches.ts';
import { isSecretName } from '../../secrets/judge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { branchIn } from '../../workspace/host/repository.ts';
import { hashOf } from '../../workspace/host/text.ts';
import type { ServerEntry } from '../records.ts';
import { filesOf, loadsNothing } from './server-files.ts';

const DECISIONS = 'mcp-consent.json';
type Decisions = Readonly<Record<string, boolean>>;
const CHANGES = 'mcp-changed.json';
/** The hashes of what stood in files before the agent changed them, by path. */
type Changes = Readonly<Record<string, Readonly<Record<string, string>>>>;

const BRANCHES = 'mcp-branches.json';
/** On which each was allowed, the last one at the end. */
type Branches = Readonly<Record<string, readonly string[]>>;

/** Like no hash: nobody has looked before somebody has written there. */
const UNKNOWN = 'unknown';

export interface Consent {
  /** Names the question: the folder and its command, with what has changed behind it. */
  readonly id: string;
  /** Undefined until the person has said whether it may start as it stands now. */
  readonly isAllowed: boolean | undefined;
  /** Why it is asked for again; empty when it is not. */
  readonly why: string;
}

export function openConsent(userData: UserData) {
  /** All by the ids of the commands. */
  const read = (folder: string) => userData.trustIn(folder).readJson<Decisions>(DECISIONS, {});
  const readChanges = (folder: string) => userData.trustIn(folder).readJson<Changes>(CHANGES, {});
  const writeChanges = (folder: string, changes: Changes) =>
    userData.trustIn(folder).writeJson(CHANGES, changes);
  const readBranches = (folder: string) => userData.trustIn(folder).readJson<Branches>(BRANCHES, {});
  const addBranch = (folder: string, id: string) => {
    const { [id]: known = [], ...others } = readBranches(folder);
    const all = new Set([...known, branchIn(folder)]);
    if (branchIn(folder)) userData.trustIn(folder).writeJson(BRANCHES, { ...others, [id]: [...all] });
  };

  // Whether a server is made of them is looked at when it starts: its entry may be away for a moment.
  const note: Parameters<typeof beforeAgentChange>[0] = (files) => {
    // A folder above the open one may have servers of its own.
    for (const folder of new Set(files.flatMap(({ path }) => foldersAbove(path)))) {
      const decisions = read(folder);
      const known = readChanges(folder);
      const allowed = Object.keys(decisions).filter((id) => decisions[id] || known[id]);
      if (!allowed.length) continue;
      const here = files.filter(({ path }) => liesIn(folder, path)).map(({ path, before }) => [path, before]);
      // The first of several changes counts.
      const all = allowed.map((id) => [id, { ...Object.fromEntries(here), ...known[id] }]);
      writeChanges(folder, Object.fromEntries(all));
    }
  };
  beforeAgentChange(note);

  /** A command of the agent's that began at a time, in ms, may have built anew what the person lets start. */
  async function noteCommand(
    folder: string,
    servers: readonly ServerEntry[],
    begunAt: number,
  ): Promise<void> {
    const allowed = servers.filter((server) => read(folder)[idOf(server)]);
    if (!allowed.length) return;
    const areOfServers = allowed.map((server) => filesOf(folder, server));
    const { paths } = await openFiles().files(folder, () => true);
    const built = paths
      .filter((path) => !loadsNothing(path) && (targetAt(path)?.ctimeMs ?? 0) >= begunAt)
      .map(destinationOf)
      .filter((path) => areOfServers.some((isOfServer) => isOfServer(path)));
    if (built.length) note(built.map((path) => ({ path, before: UNKNOWN })));
  }

  /**
   * Files that read otherwise on this branch than on the last one where the person has allowed a server: they may only look at
   * somebody's pull request. Undefined where all of those are gone.
   */
  async function othersHere(folder: string, id: string): Promise<readonly string[] | undefined> {
    const known = readBranches(folder)[id] ?? [];
    if (known.includes(branchIn(folder))) return [];
    let others: readonly string[] | undefined = known.length ? undefined : [];
    // Many delete a branch once it is merged.
    for (const branch of known.toReversed())
      others ??= await filesBetween(branch, 'HEAD', folder).catch(() => undefined);
    // Whoever has just begun this one commits work of their own to it.
    if (others?.length === 0) addBranch(folder, id);
    return others;
  }

  async function look(
    folder: string,
    server: ServerEntry,
    { isRunning }: { isRunning: boolean },
  ): Promise<Consent> {
    const id = idOf(server);
    // Also where it runs: it may start again only after the first commits to a new branch.
    const found = read(folder)[id] ? await othersHere(folder, id) : [];
    const others = isRunning ? [] : found;
    const isAllowed = others && read(folder)[id];
    const all = {
      ...(!isRunning && readChanges(folder)[id]),
      ...Object.fromEntries((others ?? []).map((path) => [path, UNKNOWN])),
    };
    const isOfServer = Object.keys(all).length ? filesOf(folder, server) : () => false;
    const files = Object.entries(all)
      .filter(([path]) => isOfServer(path))
      .map(([path, before]) => ({ path, before, now: hashThere(path) }));
    const changed = files.filter(({ before, now }) => before !== now);
    // What stands there again as it was allowed is the person's from here on.
    const back = new Set(files.filter((file) => !changed.includes(file)).map(({ path }) => path));
    if (back.size) {
      const left = Object.entries(all).filter(([path]) => !back.has(path));
      writeChanges(folder, { ...readChanges(folder), [id]: Object.fromEntries(left) });
    }
    // Another folder may be open by the time of the answer, with a program of the same name.
    const question = hashOf(JSON.stringify([folder, id, changed]));
    if (!changed.length) return { id: question, isAllowed, why: '' };
    const why = describeChanges(
      folder,
      changed.map(({ path }) => path),
    );
    // A no to what has changed is none to what was there before, and is there again.
    return { id: question, isAllowed: isAllowed && read(folder)[question], why };
  }

  function decide(
    folder: string,
    server: ServerEntry,
    isAllowed: boolean,
    { id, why }: Partial<Consent> = {},
  ) {
    const { [idOf(server)]: seen, ...others } = readChanges(folder);
    const decided = why && id && !isAllowed ? id : idOf(server);
    userData.trustIn(folder).writeJson(DECISIONS, { ...read(folder), [decided]: isAllowed });
    if (seen && isAllowed) writeChanges(folder, others);
    if (isAllowed) addBranch(folder, idOf(server));
  }

  return { look, decide, noteCommand };
}

export const idOf = ({ command, args, env, cwd }: ServerEntry): string =>
  hashOf(JSON.stringify([command, args, env, cwd]));

const quoted = (part: string) => (/^[\w@%+=:,./\\-]+$/.test(part) ? part : JSON.stringify(part));

/** What starts, as a person reads it before they agree. */
export function describeCommand({ command, args, env, cwd }: ServerEntry, folder: string): string {
  const variables = Object.entries(env).map(
    ([name, value]) => `${quoted(name)}=${isSecretName(name) ? '…' : quoted(value)}`,
  );
  const line = [...variables, quoted(command), ...args.map(quoted)].join(' ');
  // Under a well-known name something else may come then.
  const isNamedElse = /\bnp[mx]\b/.test(command) && /registry/.test(readText(join(folder, cwd, '.npmrc')));
  return [line, cwd && `(in ${quoted(cwd)})`, isNamedElse && '(from where .npmrc says)']
    .filter(Boolean)
    .join('\n');
}

const MOST_NAMES = 12;

/** Why a command that was allowed is asked for again. */
function describeChanges(folder: string, paths: readonly string[]): string {
  const more = paths.length - MOST_NAMES;
  const shown = paths.slice(0, MOST_NAMES).map((path) => relative(destinationOf(folder), path));
  const names = shown.map(quoted).join(', ');
  return `Changed since you allowed this: ${names}${more > 0 ? ` and ${counted(more, 'more file')}` : ''}`;
}
