/** The menu that opens behind an "@" in the prompt, and what the prompt's mentions point at. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { createList } from '../../../ui/list.ts';
import { currentDocument, documents, type OpenDocument } from '../../editor/page/documents.ts';
import { isOddPath, mentionsIn } from '../../prompt/mentions.ts';
import type { WorkspaceTreeNode } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import { latestTree, refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';
import { flattenDirTree, getQuickOpenCandidates } from '../../workspace/tree.ts';
import {
  declaredNames,
  getFolderCandidates,
  getMentionCandidates,
  getSymbolCandidates,
  type MentionCandidate,
  mentionBefore,
} from '../mention-menu.ts';
import { findWorkspaceDirectory, type PromptMentions, parseComposerAtMentions } from '../mentions.ts';
import { promptText } from './composer.ts';

/** All folders in the open one. */
export const workspaceFolders = computed(() => flattenDirTree(latestTree.value));

const oddPaths = computed(() => {
  const pathOf = ({ fullPath }: WorkspaceTreeNode) => relativePath(folder.value, fullPath);
  const paths = [
    ...workspaceFiles.value.map(pathOf),
    ...workspaceFolders.value.map((node) => `${pathOf(node)}/`),
  ];
  return paths.filter(isOddPath).sort((a, b) => b.length - a.length);
});

/** What a prompt points at with "@" in the open folder. */
export const mentionsOf = (prompt: string): PromptMentions =>
  parseComposerAtMentions(
    prompt,
    (word) => {
      const at = currentDocument.peek()?.path;
      const found = findWorkspaceDirectory(workspaceFolders.value, folder.value, word, at);
      return found && relativePath(folder.value, found.fullPath);
    },
    oddPaths.value,
  );

/** The prompt in pieces: every second one is a mention, without the full stop or comma behind it. */
export function splitAtMentions(prompt: string): string[] {
  if (!prompt.includes('@')) return [prompt];
  let end = 0;
  // An earlier prompt may show before the names of the files are known.
  const pieces = mentionsIn(prompt, oddPaths.value).flatMap(({ start, token }) => {
    const before = prompt.slice(end, start);
    const mention = `@${token.replace(/[.,;:!?]+$/, '')}`;
    end = start + mention.length;
    return [before, mention];
  });
  return [...pieces, prompt.slice(end)];
}

interface MentionMenu {
  /** The whole prompt that the menu was opened in. */
  readonly prompt: string;
  /** Where the "@" stands in the prompt. */
  readonly start: number;
  readonly query: string;
  readonly items: readonly MentionCandidate[];
}

const menu = signal<MentionMenu | undefined>(undefined);
/** Undefined while the menu is closed; it closes when somebody else changes the prompt. */
export const mentionMenu: ReadonlySignal<MentionMenu | undefined> = computed(() =>
  menu.value?.prompt === promptText.value ? menu.value : undefined,
);

export const mentionList = createList({
  rows: () => mentionMenu.value?.items ?? [],
  keyOf: ({ insert }) => insert,
  rowHeight: 28,
  wraps: true,
});

export const hideMentionMenu = (): void => void (menu.value = undefined);

/** Opens, fills or closes the menu for what stands before the caret; files that are new come in a moment later. */
export function updateMentionMenu(box: HTMLTextAreaElement): void {
  const mention = mentionBefore(box.value.slice(0, box.selectionStart));
  const open = mentionMenu.peek();
  // Letting go of a key changes nothing.
  if (open && open.start === mention?.start && open.query === mention.query) return;
  fillMentionMenu(box);
  const known = latestTree.peek();
  if (!mention) return;
  void refreshTree().then(() => latestTree.peek() !== known && fillMentionMenu(box));
}

function fillMentionMenu({ value: prompt, selectionStart }: HTMLTextAreaElement): void {
  const mention = mentionBefore(prompt.slice(0, selectionStart));
  const items = mention ? candidates(mention.query) : [];
  if (!mention || items.length === 0) return hideMentionMenu();
  const before = menu.peek();
  const isSame = before?.start === mention.start && before.query === mention.query;
  menu.value = { prompt, ...mention, items };
  if (!isSame) mentionList.goFirst();
}

const answered = new Set<string>();
/** Lets the menu offer a kind of context that a feature now adds to prompts. */
export const offerMention = (kind: string): void => void answered.add(kind);

/** Kinds of context that only a folder has. */
const OF_FOLDERS: ReadonlySet<string> = new Set(['docs', 'problems', 'folder']);

function candidates(query: string): MentionCandidate[] {
  const root = folder.peek();
  const open = documents.peek();
  const recent = open.map(({ path }) => path);
  const at = currentDocument.peek()?.path;
  const all = getMentionCandidates(query, {
    root,
    answered,
    openFiles: query ? [] : open,
    folders: getFolderCandidates(workspaceFolders.peek(), root, query),
    files: [
      ...getQuickOpenCandidates(workspaceFiles.peek(), { root, query, recent, at }),
      ...open.map(({ name, path: fullPath }) => ({ name, fullPath, isDirectory: false })),
    ],
    symbols: getSymbolCandidates(
      open.map((document) => ({ path: relativePath(root, document.path), names: namesIn(document) })),
      query,
    ),
  });
  return all.filter(({ kind }) => hasDesktop || !OF_FOLDERS.has(kind));
}

const known = new WeakMap<OpenDocument, { edits: number; names: string[] }>();

/** The names that a document declares, looked for again only after an edit. */
function namesIn(document: OpenDocument): string[] {
  const edits = document.edits.peek();
  const before = known.get(document);
  if (before?.edits === edits) return before.names;
  const names = declaredNames(document.read());
  known.set(document, { edits, names });
  return names;
}

/** Writes the mention in place of what was typed of it. */
export function applyMention(box: HTMLTextAreaElement, item: MentionCandidate): void {
  const open = mentionMenu.peek();
  if (!open) return;
  hideMentionMenu();
  box.focus();
  box.setSelectionRange(open.start, box.selectionStart);
  // The one way to write into a field that its undo knows of.
  document.execCommand('insertText', false, `@${item.insert} `);
}

/** While the menu is open its keys are its own; tells whether it took this one. */
export function takeMentionKey(event: KeyboardEvent, box: HTMLTextAreaElement): boolean {
  if (!mentionMenu.peek()) return false;
  const { key } = event;
  if (key === 'Escape') hideMentionMenu();
  else if (key === 'Enter' || key === 'Tab') applyMention(box, mentionList.current.peek()!);
  else if (!/^Arrow(Up|Down)$/.test(key) || !mentionList.press(event)) return false;
  event.preventDefault();
  event.stopPropagation();
  return true;
}
