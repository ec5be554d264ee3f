/**
 * Programs that a folder brings along start once the person has seen them named. A yes is kept outside the folder and holds for
 * good; a no is not kept, so that their next step asks again.
 */
import { existsSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { JsonFiles, UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { isWithin } from '../../workspace/paths.ts';
import { consentChannels, type Program, type Question } from '../channels.ts';

export interface Brought {
  readonly folder: string;
  /** What the person has still to allow. */
  readonly programs: readonly Program[];
  /** Keeps their yes. */
  allow(): Promise<void> | void;
}

type Look = () => Promise<Brought>;

let trustIn: UserData['trustIn'];
let everything: () => Promise<readonly Brought[]> = async () => [];
/** How to look again at what was asked about, by the questions' ids. */
const looks = new Map<string, Look>();

export function registerConsent({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  ({ trustIn } = userData);
  bridge.handle(consentChannels.allowPrograms, async ({ id }) => {
    const brought = await looks.get(id)?.();
    if (!brought || questionAbout(brought).id !== id) {
      throw new Refusal('The folder names other programs by now. Try again to see them.');
    }
    await brought.allow();
    return {};
  });
}

/** Takes what finds all that the open folder brings: whoever is asked about a part of it is asked about the rest, too, and never again. */
export const nameAlso = (look: typeof everything): void => void (everything = look);

/** Fails, with all that the person has to know for their answer, where they have not allowed what one of the looks finds. */
export async function requireYes(...ways: readonly Look[]): Promise<void> {
  const found = await Promise.all(ways.map((look) => look()));
  const look = ways[found.findIndex(({ programs }) => programs.length)];
  if (!look) return;
  // What cannot be looked at is asked about where it would start.
  const lookAtAll = async () => together([await look(), ...(await everything().catch(() => []))]);
  const asks = questionAbout(await lookAtAll());
  looks.set(asks.id, lookAtAll);
  throw new Refusal(
    'Not done: this folder brings programs or settings that you have not allowed. The next step asks again.',
    { asks },
  );
}

/** A yes counts for what has such a name, in this folder or where else it is kept. */
export interface Named extends Program {
  readonly kept?: Kept;
}

export const askedBy = (folder: string, all: readonly Named[]): Brought => ({
  folder,
  programs: all.filter(({ what, kept = keptIn(folder) }) => !kept.has(what)),
  allow() {
    for (const { what, kept = keptIn(folder) } of all) kept.add([what]);
  },
});

/** The commands among these whose file, by its path there, is in the folder. */
export function startsIn(folder: string, purpose: string, commands: Readonly<Record<string, string>>) {
  const there = Object.entries(commands).filter(([path]) => existsSync(join(folder, path)));
  return askedBy(
    folder,
    there.map(([, what]) => ({ purpose, what })),
  );
}

/** Files of the open folder that come into play. */
export function bringing(purpose: string, files: readonly string[]): Named[] {
  const folder = activeWorkspace();
  return [...new Set(files)].map((file) => {
    const path = relative(folder, file);
    const what = nameFor(path);
    return { purpose, what, kept: keptIn(folder, what === path ? dirname(file) : folder) };
  });
}

/** Of the folder that the first is about, and those in it and around it. */
function together([first, ...others]: readonly [Brought, ...Brought[]]): Brought {
  const { folder } = first;
  const near = others.filter((one) => isWithin(folder, one.folder) || isWithin(one.folder, folder));
  const all = near.flatMap(({ folder: place, programs }) => {
    const where = place === folder ? '' : `${relative(folder, place)}: `;
    return programs.map(({ purpose, what }) => ({ purpose, what: where + what }));
  });
  return {
    folder,
    programs: [...first.programs, ...all],
    async allow() {
      for (const one of [first, ...near]) await one.allow();
    },
  };
}

function questionAbout({ folder, programs: all }: Brought): Question {
  const programs = all
    // What a repository inside another one brings comes with both.
    .filter(({ what }, at) => at === all.findIndex((one) => one.what === what))
    .map(({ purpose, what }) => ({ purpose, what }));
  return { id: hashOf(JSON.stringify([folder, programs])), folder, programs };
}

/**
 * What a yes to a file counts for: that one alone, as another of its name may have come from somebody else. Projects in Rust have
 * such a file in each of their many packages.
 */
const nameFor = (path: string): string => path.replace(/^.*[\\/](?=Cargo\.toml$)/, '');

const FILE = 'allowed.json';
/** Stands for whatever git would start in a repository, or follow. */
export const GIT = 'git';

export type Kept = ReturnType<typeof keptIn>;

/**
 * What was allowed in this very folder, by name. What counts for one `inside` ends with that: the next homework that is unpacked there
 * comes from somebody else.
 */
export function keptIn(folder: string, inside?: string) {
  const files = trustIn(folder, inside);
  const all = () => files.readJson<readonly string[] | undefined>(FILE, undefined) ?? keptEarlier(files);
  return {
    has: (name: string): boolean => all().includes(name),
    add: (names: readonly string[]): void => files.writeJson(FILE, [...new Set([...all(), ...names])]),
  };
}

/** As earlier versions kept it, with a file for each kind. */
function keptEarlier(files: JsonFiles): readonly string[] {
  return [
    ...(files.readJson<{ isAllowed?: true }>('git-consent.json', {}).isAllowed ? [GIT] : []),
    ...files.readJson<readonly string[]>('run-allowed.json', []).map(nameFor),
    ...(files.readJson('demo-allowed.json', false)
      ? ['npm install', 'node database/seed.js', 'node server.js']
      : []),
    ...(files.readJson('edge-allowed.json', false)
      ? ['node server.js', 'bash scripts/package-edge.sh', 'bash scripts/deploy-edge.sh']
      : []),
  ];
}
