/**
 * Programs that a folder brings along start once the person has seen them named. A yes is kept outside the folder and holds for
 * good; a no is not kept, so that their next step asks again.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { consentChannels, type Program, type Question } from '../channels.ts';

export interface Brought {
  readonly folder: string;
  /** What the person has still to allow. */
  readonly programs: readonly Program[];
  /** Keeps their yes. */
  allow(): Promise<void> | void;
}

/** Finds nothing where there is nothing to ask. */
type Look = () => Promise<Brought | undefined>;

let trustIn: UserData['trustIn'];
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

/** Fails, with all that the person has to know for their answer, where they have not allowed what a look finds. */
export async function requireYes(look: Look): Promise<void> {
  const brought = await look();
  if (!brought?.programs.length) return;
  const asks = questionAbout(brought);
  looks.set(asks.id, look);
  throw new Refusal(
    'Not done: this folder brings programs or settings that you have not allowed. The next step asks again.',
    { asks },
  );
}

/** A yes counts for what has such a name, in this folder or where else it is `kept`. */
export const askedBy = (folder: string, all: readonly Program[], kept = keptIn(folder)): Brought => ({
  folder,
  programs: all.filter(({ what }) => !kept.has(what)),
  allow: () => kept.add(all.map(({ what }) => what)),
});

/** The commands among these whose file, by its path there, is in the folder. */
export function startsIn(folder: string, purpose: string, commands: Readonly<Record<string, string>>) {
  const there = Object.entries(commands).filter(([path]) => existsSync(join(folder, path)));
  return askedBy(
    folder,
    there.map(([, what]) => ({ purpose, what })),
  );
}

function questionAbout({ folder, programs: all }: Brought): Question {
  const programs = all
    // What a repository inside another one brings comes with both.
    .filter(({ what }, at) => at === all.findIndex((one) => one.what === what))
    .map(({ purpose, what }) => ({ purpose, what }));
  return { id: hashOf(JSON.stringify([folder, programs])), folder, programs };
}

const FILE = 'allowed.json';
/** Stands for whatever git would start in a repository, or follow. */
export const GIT = 'git';

/** What was allowed in this very folder, by name: the next homework that is unpacked at its place comes from somebody else. */
export function keptIn(folder: string) {
  const files = trustIn(folder);
  const all = () => files.readJson<readonly string[]>(FILE, []);
  return {
    has: (name: string): boolean => all().includes(name),
    add: (names: readonly string[]): void => files.writeJson(FILE, [...new Set([...all(), ...names])]),
  };
}
