/**
 * The names of all that is in a folder, kept true: each folder below it is read once, and again when something came
 * or went there.
 */
import { readdir, realpath, stat, statfs } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { eachOf } from '../../../in-turn.ts';
import type { FilesChange, FileTree, FolderEntry, WorkspaceTreeNode } from '../channels.ts';
import { BUILT } from '../tree.ts';
import { type Burst, openHearing } from './hearing.ts';

type FolderChange = Pick<FilesChange, 'folders' | 'listings'>;

export interface FolderFiles {
  /** What is in one folder, at any depth; from now on its changes are told. */
  list(folder: string): Promise<FolderEntry[]>;
  /** All that the list holds below a folder. Who lets something start because of it waits longer, `patience` in ms. */
  tree(folder: string, patience?: number): Promise<Omit<FileTree, 'isPersonal'>>;
  /** The ordinary files below a folder, in the list's order, without what `isWanted` leaves out with all below it. */
  files(folder: string, isWanted: IsWanted): Promise<FilePaths>;
  /** False where a folder surely holds no data of a repository: to look into thousands takes its time, on a network drive above all. */
  mayBeRepository(folder: string): boolean;
  /** Something has changed, at this path if one is given: told with whatever else happens now. */
  touch(path?: string): void;
  /** Reads everything again. */
  readAgain(): void;
  /** Reads again what the system may not have told; tells whether there is such a thing. */
  readUnheard(): boolean;
  close(): void;
}

type IsWanted = (name: string, isDirectory: boolean, path: string) => boolean;

export interface FilePaths {
  readonly paths: readonly string[];
  /** There are more names than the list takes. */
  readonly isCut: boolean;
}

/** Folders read at the same time: more would keep other requests from the disk. */
const AT_ONCE = 4;
const MOST_NAMES = 100_000;
/** A folder with more files than that, pictures or measurements mostly, gives way where there are too many names. */
const MANY = 10_000;
/** How long, in ms, whoever asks for all names waits for folders that are still being read. */
const PATIENCE = 1000;
/** The same for whoever looks through the files themselves, which takes its time anyway. */
const LONG_PATIENCE = 10_000;
/** How often, in ms, a folder that has gone is looked for. */
const LOOK_FOR_ROOT = 1000;

/** In a project: what was packaged of it. */
export const PACKAGES_FOLDER = 'qav-package';
/** Folders that programs fill by the thousand, and copies: they can be opened, but what is in them is in no list. */
export const UNLISTED: ReadonlySet<string> = new Set([
  PACKAGES_FOLDER,
  'node_modules',
  'bower_components',
  '__pycache__',
  '.pytest_cache',
  '.mypy_cache',
  '.ipynb_checkpoints',
  '.svn',
  '.cache',
  '.next',
]);

/** There one watch hears everything below a folder; elsewhere each folder needs its own. */
const HEARS_BELOW = process.platform === 'darwin' || process.platform === 'win32';

/**
 * Where older versions kept unsaved texts and plans: never shown, never searched. Nothing is taken from there: whoever made the
 * folder may have written it.
 */
const isIdeInternalWorkspaceEntry = (name: string): boolean => name === '.kuv_ide';

interface Entry {
  readonly name: string;
  readonly isDirectory: boolean;
  /** Opened by hand it shows where it leads; a list that followed it might never end. */
  readonly isLink: boolean;
  /** No folder, link, pipe or device. */
  readonly isFile: boolean;
}

interface Listing {
  readonly entries: readonly Entry[];
  /** False for a folder that was only opened by hand: the list holds nothing of it. */
  readonly isListed: boolean;
}

export function followFolder(
  root: string,
  tell: (change: FolderChange) => void,
  hearsBelow = HEARS_BELOW,
): FolderFiles {
  const known = new Map<string, Listing>();
  /** Trees as they were asked for, until something comes or goes. */
  const drawn = new Map<string, readonly WorkspaceTreeNode[]>();
  const opened = new Set<string>();
  const reading = new Map<string, Promise<readonly Entry[] | undefined>>();
  const repositories = new Map<string, boolean>();
  /** Of these only the folders are listed. */
  const thinned = new Set<string>();
  const jobs = new Set<Promise<void>>();
  const hearing = openHearing((burst) => work(take(burst)), isIdeInternalWorkspaceEntry);
  let isRemote = false;
  let names = 0;
  let isCut = false;
  let isClosed = false;

  const listen = (folder: string) => hearing.listen(folder, hearsBelow && folder === root);

  function work(job: Promise<void>): void {
    jobs.add(job);
    void job.finally(() => jobs.delete(job));
  }

  /** Undefined when the folder cannot be read. */
  function read(folder: string): Promise<readonly Entry[] | undefined> {
    const entries = readEntries(folder, (isOne) => repositories.set(folder, isOne))
      .catch(() => undefined)
      .finally(() => reading.get(folder) === entries && reading.delete(folder));
    reading.set(folder, entries);
    return entries;
  }

  const withoutMany = (folder: string, entries: readonly Entry[]) =>
    thinned.has(folder) ? entries.filter(({ isDirectory }) => isDirectory) : entries;

  /**
   * Else what lies further down, programs for example, would be in no list because of the largest folder. False where none is that
   * large.
   */
  function makeRoom(): boolean {
    const [largest] = [...known]
      .filter(([folder, { entries }]) => entries.length >= MANY && !thinned.has(folder))
      .sort(([, one], [, other]) => other.entries.length - one.entries.length);
    if (!largest) return false;
    const [folder, { entries, isListed }] = largest;
    thinned.add(folder);
    keep(folder, withoutMany(folder, entries), isListed);
    return true;
  }

  function keep(folder: string, entries: readonly Entry[], isListed: boolean): void {
    names += entries.length - (known.get(folder)?.entries.length ?? 0);
    known.set(folder, { entries: isListed ? inOrder(entries) : entries, isListed });
    drawn.clear();
  }

  async function begin(): Promise<void> {
    isCut = thinned.size > 0;
    await readBelow([root]);
    if (!known.has(root)) void awaitRoot();
  }

  /** Reads folders and what the list takes of all below them, level by level; tells which. */
  async function readBelow(folders: readonly string[]): Promise<readonly string[]> {
    const kept: string[] = [];
    const built: string[] = [];
    let isFull = false;
    for (let level = folders; level.length || built.length; ) {
      const next: string[] = [];
      await eachOf(level.length ? level : built.splice(0), AT_ONCE, async (folder) => {
        isCut ||= names >= MOST_NAMES;
        while (names >= MOST_NAMES && !isFull) isFull = !makeRoom();
        if (names >= MOST_NAMES || isClosed) return;
        if (!hearsBelow || folder === root) listen(folder);
        const found = known.has(folder) ? undefined : await read(folder);
        // Who has opened it meanwhile may have read it later.
        const entries = known.get(folder)?.entries ?? found;
        if (!entries || isClosed) return;
        keep(folder, withoutMany(folder, entries), true);
        kept.push(folder);
        for (const path of listedFolders(folder, entries)) {
          (BUILT.has(basename(path)) ? built : next).push(path);
        }
      });
      level = next;
    }
    return kept;
  }

  /** Nothing tells of a folder that has gone when it comes back. */
  async function awaitRoot(): Promise<void> {
    do await sleep(LOOK_FOR_ROOT, undefined, { ref: false });
    while (!isClosed && !known.has(root) && !(await read(root)));
    if (isClosed) return;
    tell({ folders: [root], listings: [root] });
    work(begin());
  }

  const take = ({ folders, listings, replaced, isFlood }: Burst): Promise<void> =>
    isFlood ? look([...known.keys()], replaced) : look([...listings], replaced, [...folders]);

  /** Reads folders again and tells what became of them, and that something was written in `others`. */
  async function look(
    folders: readonly string[],
    replaced: ReadonlySet<string> = new Set(),
    others: readonly string[] = [],
  ): Promise<void> {
    const changed = new Set(others.filter((folder) => known.has(folder)));
    const relisted = new Set<string>();
    const come: string[] = [];

    function forget(folder: string): void {
      const listing = known.get(folder);
      if (!listing) return;
      names -= listing.entries.length;
      known.delete(folder);
      drawn.clear();
      repositories.delete(folder);
      thinned.delete(folder);
      hearing.leave(folder);
      changed.add(folder);
      relisted.add(folder);
      for (const { name, isDirectory } of listing.entries) if (isDirectory) forget(join(folder, name));
    }

    await eachOf(folders, AT_ONCE, async (folder) => {
      while (reading.has(folder)) await reading.get(folder);
      if (!known.has(folder)) return;
      if (replaced.has(folder)) hearing.listenAnew(folder, hearsBelow && folder === root);
      const found = await read(folder);
      const before = known.get(folder);
      if (!before || isClosed) return;
      changed.add(folder);
      if (!found) return forget(folder);
      const now = withoutMany(folder, found);
      const gone = without(before.entries, now);
      const fresh = without(now, before.entries);
      if (replaced.has(folder) || gone.length || fresh.length) relisted.add(folder);
      if (gone.length || fresh.length) keep(folder, now, before.isListed);
      for (const { name } of gone) forget(join(folder, name));
      // Also those that had gone for the moment in which they were read.
      if (before.isListed)
        come.push(...listedFolders(folder, now).filter((path) => !known.get(path)?.isListed));
    });
    if (isClosed) return;
    tell({ folders: [...changed], listings: [...relisted] });
    if (relisted.has(root) && !known.has(root)) void awaitRoot();
    const fresh = await readBelow(come);
    // A branch that has a folder again has its files, too.
    if (fresh.length) tell({ folders: fresh, listings: fresh });
  }

  const nodesIn = (folder: string): WorkspaceTreeNode[] => {
    const start = folder.endsWith(sep) ? folder : folder + sep;
    const { entries = [], isListed } = known.get(folder) ?? {};
    if (!isListed) return [];
    return entries.map(({ name, isDirectory, isLink }) => {
      const node = { name, isDirectory, fullPath: start + name, ...(isLink && { isLink }) };
      return isDirectory ? { ...node, children: nodesIn(node.fullPath) } : node;
    });
  };

  /** Waits until all folders are read; false when that takes too long. */
  async function settle(patience: number): Promise<boolean> {
    // What the system has told until now waits behind whoever asks, and is heard with the next turn but one.
    await nextTurn();
    await nextTurn();
    hearing.flush();
    const settled = async () => {
      while (jobs.size) await Promise.all(jobs);
      return true;
    };
    return Promise.race([settled(), sleep(patience, false, { ref: false })]);
  }

  work(begin());
  void isOnNetwork(root).then((answer) => {
    isRemote = answer;
  });

  return {
    async list(folder) {
      opened.add(folder);
      if (!hearsBelow || (await isBehindLink(root, folder))) listen(folder);
      // Read once more, one that cannot be read says why.
      const entries = (await read(folder)) ?? (await readEntries(folder));
      if (!known.has(folder)) keep(folder, entries, false);
      return entries.map(({ name, isDirectory }) => ({ name, isDirectory, fullPath: join(folder, name) }));
    },
    async tree(folder, patience = PATIENCE) {
      const isComplete = await settle(patience);
      const tree = drawn.get(folder) ?? nodesIn(folder);
      drawn.set(folder, tree);
      return { tree, isCut, isComplete };
    },
    async files(folder, isWanted) {
      const isComplete = await settle(LONG_PATIENCE);
      const paths: string[] = [];
      const addFrom = (from: string) => {
        const start = from.endsWith(sep) ? from : from + sep;
        const { entries = [], isListed } = known.get(from) ?? {};
        for (const { name, isDirectory, isFile, isLink } of isListed ? entries : []) {
          const path = start + name;
          if (isLink || !isWanted(name, isDirectory, path)) continue;
          if (isDirectory) addFrom(path);
          else if (isFile) paths.push(path);
        }
      };
      addFrom(folder);
      return { paths, isCut: isCut || !isComplete };
    },
    mayBeRepository: (folder) => hearing.isDeaf || (repositories.get(folder) ?? true),
    touch(path) {
      let folder = path;
      while (folder && !known.has(folder)) folder = dirname(folder) === folder ? undefined : dirname(folder);
      hearing.touch(folder);
    },
    // Another folder may stand at its path by now.
    readAgain: () => work(look([...known.keys()], new Set([root])).then(begin)),
    readUnheard() {
      if (!hearing.isDeaf && !isRemote) return false;
      // What was opened by hand may be on screen.
      if (!jobs.size) work(look([...opened]).then(() => look([...known.keys()])));
      return true;
    },
    close() {
      isClosed = true;
      hearing.close();
    },
  };
}

async function readEntries(
  folder: string,
  tell: (isRepository: boolean) => unknown = () => {},
): Promise<readonly Entry[]> {
  const found = await readdir(folder, { withFileTypes: true });
  tell(found.some(({ name }) => /^(?:\.git|head)$/i.test(name)));
  const leadsToFolder = (name: string) =>
    stat(join(folder, name)).then(
      (target) => target.isDirectory(),
      () => false,
    );
  return Promise.all(
    found
      // Who looks for the history looks in Git; a key in the tree could only harm it.
      .filter(({ name }) => name !== '.git' && !isIdeInternalWorkspaceEntry(name))
      .map(async (entry) => {
        const { name } = entry;
        const isLink = entry.isSymbolicLink();
        const isDirectory = isLink ? await leadsToFolder(name) : entry.isDirectory();
        return { name, isDirectory, isLink, isFile: entry.isFile() };
      }),
  );
}

/** Python's own in an environment, which are full of packages. What else lies there is as anywhere: others may have named it so. */
const OF_ENVIRONMENT = /^(?:bin|etc|include|lib(?:64)?|scripts|share)$/i;

function listedFolders(folder: string, entries: readonly Entry[]): string[] {
  const isEnvironment = entries.some(({ name }) => name === 'pyvenv.cfg');
  return entries
    .filter(({ name, isDirectory, isLink }) => isDirectory && !isLink && !UNLISTED.has(name))
    .filter(({ name }) => !(isEnvironment && OF_ENVIRONMENT.test(name)))
    .map(({ name }) => join(folder, name));
}

function without(entries: readonly Entry[], others: readonly Entry[]): readonly Entry[] {
  const known = new Map(others.map((entry) => [entry.name, entry]));
  return entries.filter(({ name, isDirectory, isFile, isLink }) => {
    const other = known.get(name);
    return other?.isDirectory !== isDirectory || other.isFile !== isFile || other.isLink !== isLink;
  });
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Folders first, then by name as people count: file2 before file10. */
const inOrder = (entries: readonly Entry[]): readonly Entry[] =>
  entries.toSorted(
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || collator.compare(a.name, b.name),
  );

/** What happens there is told under the path that the link leads to. */
async function isBehindLink(root: string, folder: string): Promise<boolean> {
  const [top, place] = await Promise.all([realpath(root), realpath(folder)]).catch(() => ['', '']);
  return join(top, relative(root, folder)) !== place;
}

/** Linux's numbers for file systems that tell nothing of what other machines change. */
const REMOTE = new Set([
  0x6969, // NFS
  0x517b, // SMB
  0xfe534d42, // SMB 2
  0xff534d42, // CIFS
  0x01021997, // 9P, the drives of Windows in its Linux
  0x65735546, // FUSE, as sshfs uses it
  0x5346414f, // AFS
  0x00c36400, // Ceph
  0x786f4256, // VirtualBox
]);

async function isOnNetwork(folder: string): Promise<boolean> {
  if (process.platform === 'darwin') return folder.startsWith('/Volumes/');
  return statfs(folder).then(
    ({ type }) => REMOTE.has(type >>> 0),
    () => false,
  );
}
