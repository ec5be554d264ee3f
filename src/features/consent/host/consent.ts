/**
 * Programs that a folder brings along start once the person has seen them named. A yes is kept outside the folder and holds for
 * good; a no is not kept, so that their next step asks again.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { JsonFiles, UserData } from '../../userdata/host/userdata.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { consentChannels, type Program, type Question } from '../channels.ts';

export interface Brought {
  readonly folder: string;
  readonly why?: string;
  /**
   * `as`: what a yes counts for, where that is more than this one alone. It ends with the folder `inside`, if one is given: the next
   * homework that is unpacked there comes from somebody else.
   */
  readonly programs: readonly (Program & { readonly as?: string; readonly inside?: string })[];
  /** Where that yes is kept; by default for the folder. */
  readonly kept?: ReturnType<typeof keptIn>;
}

type Look = () => Promise<Brought>;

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
    for (const { what, as = what, inside } of brought.programs) keptFor(brought, inside).add([as]);
    return {};
  });
}

/** Fails, with all that the person has to know for their answer, where they have not allowed what a look finds. */
export async function requireYes(look: Look): Promise<void> {
  const asks = questionAbout(await look());
  if (!asks.programs.length) return;
  looks.set(asks.id, look);
  throw new Refusal(
    'Not done: this folder brings programs or settings that you have not allowed. The next step asks again.',
    { asks },
  );
}

/** The commands among these whose file, by its path there, is in the folder. */
export const startsIn = (
  folder: string,
  purpose: string,
  commands: Readonly<Record<string, string>>,
): Program[] =>
  Object.entries(commands).flatMap(([path, what]) =>
    existsSync(join(folder, path)) ? { purpose, what } : [],
  );

export const isAllowed = (brought: Brought): boolean => !questionAbout(brought).programs.length;

const keptFor = ({ folder, kept }: Brought, inside?: string) => kept ?? keptIn(folder, inside);

function questionAbout(brought: Brought): Question {
  const { folder, why = '' } = brought;
  const programs = brought.programs
    .filter(({ what, as = what, inside }) => !keptFor(brought, inside).has(as))
    .map(({ purpose, what }) => ({ purpose, what }));
  return { id: hashOf(JSON.stringify([folder, programs])), folder, why, programs };
}

/**
 * What a yes to a file counts for: that one alone, as another of its name may have come from somebody else. Projects in Rust have
 * such a file in each of their many packages.
 */
export const nameFor = (path: string): string => path.replace(/^.*[\\/](?=Cargo\.toml$)/, '');

const FILE = 'allowed.json';
/** Stands for whatever git would start in a repository, or follow. */
export const GIT = 'git';

/** What was allowed in this very folder, by name; what counts for one `inside` ends with that. */
export function keptIn(folder: string, inside?: string) {
  const files = trustIn(folder, inside);
  const all = () => files.readJson<readonly string[] | undefined>(FILE, undefined) ?? keptEarlier(files);
  const replace = (names: readonly string[]) => files.writeJson(FILE, [...new Set(names)]);
  return {
    has: (name: string): boolean => all().includes(name),
    add: (names: readonly string[]): void => replace([...all(), ...names]),
    replace,
  };
}

/** As earlier versions kept it, with a file for each kind. */
function keptEarlier(files: JsonFiles): readonly string[] {
  const { isAllowed, own } = files.readJson<{ isAllowed?: true; own?: string }>('git-consent.json', {});
  return [
    ...(isAllowed ? [GIT] : own ? [own] : []),
    ...files.readJson<readonly string[]>('run-allowed.json', []).map(nameFor),
    ...(files.readJson('demo-allowed.json', false)
      ? ['npm install', 'node database/seed.js', 'node server.js']
      : []),
    ...(files.readJson('edge-allowed.json', false)
      ? ['node server.js', 'bash scripts/package-edge.sh', 'bash scripts/deploy-edge.sh']
      : []),
  ];
}
