/** Which files of the open folder a prompt is likely to be about. */
import { findWorkspaceDirectory, type PromptMentions } from '../../composer/mentions.ts';
import { mentionsOf, workspaceFolders } from '../../composer/page/mentions.ts';
import { wantedIn } from '../../composer/page/pasted.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { filesNamedIn as namesIn } from '../../prompt/wish.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { type Asked, asFolder, isInFolderOf, isRuledOut } from '../../workspace/asked.ts';
import { isCode } from '../../workspace/language.ts';
import { filesNamedIn, nearest } from '../../workspace/named.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';
import { flattenFileTree } from '../../workspace/tree.ts';
import {
  gatherPageSiblingBundle,
  gatherProactiveContextFilePaths,
  inferPromptWorkspaceIntent,
  type ProjectFile,
} from '../intent.ts';
import { AI_MAX_CONTEXT_FILES } from '../redact.ts';

/** Those of the open folder's files that a text names, by absolute path. */
export const namedIn = (
  said: string,
  paths = workspaceFiles.peek().map(({ fullPath }) => fullPath),
): ReadonlySet<string> => filesNamedIn(said, folder.peek(), paths, currentDocument.peek()?.path);

/** A file of the tree as seen from the open folder: "/src/app.js". Quick enough for every file there is. */
const placeOf = (path: string): string =>
  `/${path.slice(folder.peek().length).replaceAll('\\', '/').replace(/^\/+/, '')}`;

export const MOST_FROM_FOLDER = 8;

export const filesIn = (place: string): string[] =>
  flattenFileTree(
    findWorkspaceDirectory(workspaceFolders.peek(), folder.peek(), place, currentDocument.peek()?.path)
      ?.children,
  ).map(({ fullPath }) => fullPath);

const DOCS = [
  'README.md',
  'README',
  'AGENTS.md',
  '.cursorrules',
  '.qav/rules.md',
  '.qav/rules',
  'docs/README.md',
  'CHANGELOG.md',
  'CONTRIBUTING.md',
];

/** What the project in which somebody works tells of itself: what is `known` by its name comes first. */
export function docsHere(): { readonly known: readonly string[]; readonly others: readonly string[] } {
  const at = currentDocument.peek()?.path ?? '';
  const files = workspaceFiles.peek().map(({ fullPath }) => fullPath);
  const known = DOCS.flatMap((name) => {
    const end = `/${name.toLowerCase()}`;
    const found = files.filter((path) => placeOf(path).toLowerCase().endsWith(end));
    const first = found.find((path) => placeOf(path).toLowerCase() === end);
    return first ?? nearest(found, at, (path) => path) ?? [];
  });
  const others = filesIn('docs').filter((path) => /\.(?:md|txt|rst)$/i.test(path));
  return { known, others: others.slice(0, AI_MAX_CONTEXT_FILES) };
}

/** Whether the prompt asks for them: as the menu writes it, or for a folder of that name. */
export const wantsDocs = ({ reserved, folders }: PromptMentions): boolean =>
  reserved.has('docs') || folders.some((path) => path.toLowerCase() === 'docs');

/** The folders that a text names, by absolute path with a "/" at the end, or what the system has for it. */
export function foldersNamed(said: string): string[] {
  const [text, root] = [said, folder.peek()].map((path) => path.replaceAll('\\', '/')) as [string, string];
  const at = currentDocument.peek()?.path;
  return namesIn(text.replaceAll(`${root}/`, '')).flatMap((name) => {
    const word = name.replace(/\.$/, '');
    const found = findWorkspaceDirectory(workspaceFolders.peek(), folder.peek(), word, at);
    return found ? asFolder(found.fullPath) : [];
  });
}

/** What goes along for the name of its folder, or as "@docs". */
export function filesMentioned(prompt: string): string[] {
  const mentions = mentionsOf(wantedIn(prompt));
  const { known, others } = wantsDocs(mentions) ? docsHere() : { known: [], others: [] };
  // As the menu writes them; "@Data" and "@Test" are words of code.
  const folders = mentions.folders.filter((path) => prompt.includes(`@${path}/`));
  return [...known, ...others, ...folders.flatMap((path) => filesIn(path).slice(0, MOST_FROM_FOLDER))];
}

const PAGE_FILES = ['index.html', 'style.css', 'script.js'];

/** A guess from their paths alone, for as long as no search index knows the texts. */
export function likelyFiles(prompt: string, { ruledOut }: Pick<Asked, 'ruledOut'>) {
  const fileOf = (path = '') => (path && !isRuledOut(path, ruledOut) ? fileAt(path) : undefined);
  const files = workspaceFiles.peek().flatMap(({ fullPath }) => fileOf(fullPath) ?? []);
  const intent = inferPromptWorkspaceIntent(prompt, files, fileOf(currentDocument.peek()?.path));
  const { primary, related, summary } = intent;
  // Deeper ones may be what a program has written.
  const page = PAGE_FILES.flatMap((name) => files.find(({ lower }) => lower === name) ?? []);
  return {
    /** What the prompt seems to be about; undefined when nothing tells. */
    targets: summary
      ? {
          primary: primary ? fileAt(primary).place : null,
          related: related.map((path) => fileAt(path).place),
          summary,
        }
      : undefined,
    /** Absolute ones, the likeliest first. */
    paths: [...gatherProactiveContextFilePaths(intent, files), ...page.map(({ path }) => path)],
  };
}

/** "Why does it not start?" speaks of none: a project begins at its top. */
export function codeFromTop(): string[] {
  const depthOf = (path: string) => placeOf(path).split('/').length;
  return workspaceFiles
    .peek()
    .filter(({ name, fullPath }) => isCode(name) && !placeOf(fullPath).includes('/.'))
    .map(({ fullPath }) => fullPath)
    .sort((a, b) => depthOf(a) - depthOf(b));
}

const MOST_MEANT = 3;

/**
 * Files that are called like a word of the prompt: "the cart" may mean `cart.js`, "the welcome mail" `welcome.txt`, "level 3"
 * `level_3.json`. What of texts and data stays here until it is named, the run tells.
 */
export function filesMeantBy(prompt: string): string[] {
  const inOne = (said: string) => said.toLowerCase().replace(/(?<=\p{L})[ _-](?=\d)/gu, '');
  const words = new Set(inOne(prompt).match(/[\p{L}\d_-]{4,}/gu));
  const isMeant = ({ name }: { name: string }) => words.has(inOne(name.split('.', 1)[0]!));
  const paths = workspaceFiles
    .peek()
    .filter(isMeant)
    .map(({ fullPath }) => fullPath);
  const others = paths.filter((path) => !isCode(path));
  return [...paths.filter(isCode).slice(0, MOST_MEANT), ...others.slice(0, MOST_MEANT)];
}

const NAME = /(?<![\p{L}\d_$.-])[\p{L}\d_$.-]+\.\w+/gu;
const MOST_FOLDERS = 8;

/**
 * The code that any part of the prompt names, by file or by folder: what a program has said of errors is often pasted into it, and "all
 * in src/data" means each of them.
 */
export function codeNamedIn(prompt: string): string[] {
  const names = new Set(prompt.toLowerCase().match(NAME));
  const code = workspaceFiles.peek().filter(({ name }) => isCode(name));
  const named = code.filter(({ name }) => names.has(name.toLowerCase())).map(({ fullPath }) => fullPath);
  const folders = new Set(foldersNamed(prompt).slice(0, MOST_FOLDERS));
  const inFolders = code.flatMap(({ fullPath }) => (isInFolderOf(folders, fullPath) ? fullPath : []));
  return [...namedIn(prompt, named), ...inFolders];
}

/** Files by their places in the folder, each with what belongs to it, by absolute path. */
export function withSiblings(places: readonly string[]): string[] {
  if (!places.length) return [];
  const files = workspaceFiles.peek().map(({ fullPath }) => fileAt(fullPath));
  return places.flatMap((place) => {
    const path = joinWorkspacePath(folder.peek(), relativePath(folder.peek(), place));
    return [path, ...gatherPageSiblingBundle(fileAt(path), files).map((file) => file.path)];
  });
}

function fileAt(path: string): ProjectFile {
  const place = placeOf(path).slice(1);
  return { path, place, lower: place.toLowerCase() };
}
