/** What the menu behind an "@" offers while a prompt is written. */
import { plainLetters, UNPARTED } from '../../text.ts';
import type { WorkspaceTreeNode } from '../workspace/channels.ts';
import { basename, relativePath } from '../workspace/paths.ts';

export type MentionKind =
  'web' | 'codebase' | 'selection' | 'git' | 'docs' | 'problems' | 'memories' | 'folder' | 'symbol' | 'file';

export interface MentionCandidate {
  readonly kind: MentionKind;
  /** What is written behind the "@". */
  readonly insert: string;
  readonly primary: string;
  /** The second line; may be empty. */
  readonly secondary: string;
  readonly title: string;
}

export interface MentionSources {
  /** Absolute path of the open folder; empty without one. */
  readonly root: string;
  readonly openFiles: readonly { readonly name: string; readonly path: string }[];
  readonly folders: readonly WorkspaceTreeNode[];
  readonly files: readonly WorkspaceTreeNode[];
  readonly symbols: readonly SymbolCandidate[];
  /** Kinds of context that some feature has something to say to. */
  readonly answered: ReadonlySet<string>;
}

export interface SymbolCandidate {
  readonly name: string;
  /** Where it is declared, as seen from the open folder. */
  readonly path: string;
}

const RESERVED: readonly MentionCandidate[] = (
  [
    ['web', 'Web', 'Search the web', 'Live multi-source web search on send'],
    ['codebase', 'Codebase', 'Semantic search', 'Stronger codebase / RAG context on send'],
    ['selection', 'Selection', 'Current editor selection', 'Attach current editor selection'],
    ['git', 'Git', 'Status and diff', 'Attach git status + diff'],
    ['docs', 'Docs', 'README and project docs', 'Attach README / docs / project rules'],
    ['problems', 'Problems', 'Linter diagnostics', 'Attach linter / Problems panel diagnostics'],
    ['memories', 'Memories', 'Saved project preferences', 'Attach QAV memories for this workspace'],
    ['folder', 'Files & Folders', 'Workspace folders', 'Attach workspace folder overview'],
  ] as const
).map(([kind, primary, secondary, title]) => ({ kind, insert: kind, primary, secondary, title }));

/** Nothing in the composer or the editors answers these. */
const OF_OTHER_FEATURES: ReadonlySet<MentionKind> = new Set(['codebase', 'git', 'memories']);

const MAX_ENTRIES = 40;

/** Input methods write a wide "＠". */
const MENTION = new RegExp(`(?<![^\\s([{'"${UNPARTED}])[@＠]([^\\s@＠]*)$`, 'u');

/** The "@" before the caret that asks for the menu, with what was typed behind it. */
export function mentionBefore(text: string): { start: number; query: string } | undefined {
  const found = MENTION.exec(text);
  return found ? { start: found.index, query: found[1]! } : undefined;
}

/**
 * Kinds of context first, then the best of files, folders and symbols, then the rest of them. Who types "@pr" means
 * prices.ts rather than the docs of the "project": what only speaks of a query stands behind what has its name.
 */
export function getMentionCandidates(query: string, sources: MentionSources): MentionCandidate[] {
  const { root, answered } = sources;
  const wanted = query.trim().toLowerCase();
  const isNamed = ({ insert, primary }: MentionCandidate) =>
    insert.startsWith(wanted) || holds(primary, wanted);
  const meant = RESERVED.filter((one) => isNamed(one) || holds(one.secondary, wanted));
  const reserved = meant.filter(({ kind }) => answered.has(kind) || !OF_OTHER_FEATURES.has(kind));
  const used = new Set(meant.map(({ insert }) => insert));
  const offered = (entries: MentionCandidate[]) =>
    entries.filter(({ insert, primary, secondary }) => {
      const key = insert.toLowerCase();
      if (!key || used.has(key)) return false;
      if (!key.includes(wanted) && !holds(primary, wanted) && !holds(secondary, wanted)) return false;
      used.add(key);
      return true;
    });

  const file = ({ name, path }: { name: string; path: string }): MentionCandidate[] => {
    const insert = relativePath(root, path);
    if (isNoise(insert)) return [];
    return [{ kind: 'file', insert, primary: name, secondary: parentOf(insert, root), title: insert }];
  };
  const files = offered([
    ...sources.openFiles.flatMap(file),
    ...sources.files.flatMap(({ name, fullPath }) => file({ name, path: fullPath })),
  ]);
  const folders = offered(
    sources.folders.flatMap(({ fullPath }): MentionCandidate[] => {
      const path = relativePath(root, fullPath);
      const insert = `${path}/`;
      if (isNoise(insert)) return [];
      const secondary = parentOf(path, root) || 'folder';
      return [{ kind: 'folder', insert, primary: `${basename(path)}/`, secondary, title: insert }];
    }),
  );
  const symbols = offered(
    sources.symbols.flatMap(({ name, path }): MentionCandidate[] => {
      if (isNoise(path)) return [];
      const title = path ? `${name} — ${path}` : name;
      return [
        { kind: 'symbol', insert: `symbol:${name}`, primary: name, secondary: path || 'symbol', title },
      ];
    }),
  );

  const [most, some, few] = wanted ? [14, 6, 6] : [12, 4, 3];
  const best = [files.slice(0, most), folders.slice(0, some), symbols.slice(0, few)].flat();
  // "@src" means that folder rather than each file in it
  const isSo = ({ primary }: MentionCandidate) => holds(primary, wanted);
  return [
    ...reserved.filter(isNamed),
    ...best.filter(isSo),
    ...best.filter((one) => !isSo(one)),
    ...reserved.filter((one) => !isNamed(one)),
    ...[files.slice(most), folders.slice(some), symbols.slice(few)].flat(),
  ].slice(0, MAX_ENTRIES);
}

const holds = (text: string, wanted: string) => plainLetters(text).includes(plainLetters(wanted));

/** Folders that programs fill. */
const isNoise = (path: string) =>
  /^(?:\.git|node_modules)\/|\/(?:\.git|node_modules|\.qav\/cache)\//i.test(path);

/** The folder that holds a path; for one in the open folder itself, that folder's name. */
function parentOf(path: string, root: string): string {
  const end = path.lastIndexOf('/');
  return end < 0 ? basename(root) : path.slice(0, end);
}

const MAX_FOUND = 24;

/** A filter typed as `folder:src` or `symbol:load` means the part behind the kind. */
const filterOf = (query: string, kind: string) =>
  query
    .trim()
    .toLowerCase()
    .replace(new RegExp(`^${kind}:?`), '');

/** Folders whose name or path holds the query; without one, those of the first two levels. */
export function getFolderCandidates(
  folders: readonly WorkspaceTreeNode[],
  root: string,
  query = '',
): WorkspaceTreeNode[] {
  const wanted = filterOf(query, 'folder');
  const fits = ({ fullPath }: WorkspaceTreeNode) => {
    const path = relativePath(root, fullPath);
    return wanted ? holds(path, wanted) : path.split('/').length <= 2;
  };
  return folders.filter(fits).slice(0, MAX_FOUND);
}

/** Of a long text, only this many characters are looked through for declarations. */
const MAX_SCANNED = 80_000;
const DECLARATIONS = [
  /\b(?:function|class|interface|type|enum|def)\s+([A-Za-z_]\w*)/g,
  /\bexport\s+(?:default\s+)?(?:async\s+)?(?:function|class|const|let|var)\s+([A-Za-z_]\w*)/g,
];

/** The names that a text declares. */
export function declaredNames(text: string): string[] {
  const scanned = text.slice(0, MAX_SCANNED);
  const names = DECLARATIONS.flatMap((pattern) => Array.from(scanned.matchAll(pattern), ([, name]) => name!));
  return [...new Set(names)].filter((name) => name.length > 1);
}

/** Symbols whose name holds the query, each name once. */
export function getSymbolCandidates(
  files: Iterable<{ readonly path: string; readonly names: readonly string[] }>,
  query: string,
): SymbolCandidate[] {
  const wanted = filterOf(query, 'symbol');
  const found = new Map<string, SymbolCandidate>();
  for (const { path, names } of files) {
    for (const name of names) {
      const key = name.toLowerCase();
      if (!found.has(key) && key.includes(wanted)) found.set(key, { name, path });
    }
    if (found.size >= MAX_FOUND) break;
  }
  return [...found.values()].slice(0, MAX_FOUND);
}
