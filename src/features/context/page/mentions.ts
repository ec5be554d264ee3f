/** Adds to the context what the prompt points at with "@". */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { declaredNames, getFolderCandidates } from '../../composer/mention-menu.ts';
import { findWorkspaceDirectory } from '../../composer/mentions.ts';
import { mentionsOf, workspaceFolders } from '../../composer/page/mentions.ts';
import { wantedIn, withoutPasted } from '../../composer/page/pasted.ts';
import { currentDocument, documents, unsavedUnder } from '../../editor/page/documents.ts';
import type { LintDiagnostic } from '../../problems/diagnostic.ts';
import { collectWorkspaceLintDiagnostics } from '../../problems/page/marks.ts';
import { type Diagnostic, diagnostics } from '../../status/page/status.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { nearest } from '../../workspace/named.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';
import { flattenFileTree } from '../../workspace/tree.ts';
import { AI_MAX_CONTEXT_FILES } from '../redact.ts';
import type { Draft } from './draft.ts';
import { addMentionedSelection } from './editor.ts';
import { sendable } from './sendable.ts';
import { addContextSource, type ContextPlace, type ContextQuestion } from './sources.ts';
import { placeOf } from './targets.ts';

const MOST_LABELS = 24;
const MOST_LISTED = 36;
const MOST_FROM_FOLDER = 8;
const MOST_SYMBOLS = 4;
const MOST_TABS_CHECKED = 24;
const MOST_REPORTS = 40;

const nameOf = (path: string): string => relativePath(folder.peek(), path);

/** Where the host is asked about the whole project: as the mentions say, else for whatever is no small talk. */
export function searchesFor(order: string, isTask: boolean): ContextPlace[] {
  const { reserved, symbols } = mentionsOf(wantedIn(order));
  return [
    ...(symbols.length ? ['@symbol' as const] : []),
    ...(reserved.has('codebase') ? ['@codebase' as const] : isTask ? ['retrieval' as const] : []),
    ...(isTask ? ['project index' as const] : []),
  ];
}

/** What a prompt asks for with "@" in words that are not the person's own, and so is not followed. */
export function mentionsLeft(order: string): string[] {
  const own = mentionsOf(withoutPasted(order)).reserved;
  return [...mentionsOf(order).reserved].filter((word) => !own.has(word)).map((word) => `@${word}`);
}

export async function addMentions(draft: Draft): Promise<void> {
  const { context, order } = draft;
  const { reserved, files, folders, symbols } = mentionsOf(wantedIn(order));
  const labels: string[] = [];
  /** Whether the prompt has this mention; it then counts among those that were used. */
  const has = (word: string) => reserved.has(word) && labels.push(`@${word}`) > 0;

  // The agent need not ask for it again.
  if (has('web')) context.web_search_requested = context.web_search_autoconfirm = true;
  if (has('codebase')) {
    context.codebase_mention = true;
    await draft.ask('@codebase');
  }
  if (has('selection')) await addMentionedSelection(draft);
  if (has('git')) await draft.ask('@git');
  if (has('docs') || folders.some((path) => path.toLowerCase() === 'docs')) await addDocs(draft);
  if (has('problems')) await addProblems(draft);
  if (has('folder') && !folders.length) {
    const listing = getFolderCandidates(workspaceFolders.peek(), folder.peek());
    context.mentioned_folders = [
      { path: '.', listing: listing.map((entry) => `${nameOf(entry.fullPath)}/`) },
    ];
  }
  for (const path of folders) {
    labels.push(`@${path}/`);
    await addFolder(draft, path);
  }
  for (const path of files) {
    labels.push(`@${path}`);
    // The menu writes whole paths; a sentence may go on right behind one.
    const whole = path.replace(/[.,;:!?]+$/, '');
    const exact = joinWorkspacePath(folder.peek(), whole);
    // Not every file is in the list of names; what is named without its folder comes with all else that the prompt names.
    const { mtimeMs: isThere } = await desktopIDE.getFileTime(exact);
    if (isThere) await draft.addFiles([exact], { isAskedFor: true });
  }
  if (has('symbol')) await addSymbols(draft, symbols);
  if (has('memories')) {
    context.memories_mention = true;
    await draft.ask('@memories');
  }
  if (labels.length) context.composer_mentions = [...new Set(labels)].slice(0, MOST_LABELS);
}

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

/** Those of the project in which somebody works. */
async function addDocs(draft: Draft): Promise<void> {
  const at = currentDocument.peek()?.path ?? '';
  const files = workspaceFiles.peek().map(({ fullPath }) => fullPath);
  const known = DOCS.flatMap((name) => {
    const end = `/${name.toLowerCase()}`;
    const found = files.filter((path) => placeOf(path).toLowerCase().endsWith(end));
    const first = found.find((path) => placeOf(path).toLowerCase() === end);
    return first ?? nearest(found, at, (path) => path) ?? [];
  });
  const docs = findWorkspaceDirectory(workspaceFolders.peek(), folder.peek(), 'docs', at);
  const texts = flattenFileTree(docs?.children).flatMap(({ fullPath }) =>
    /\.(?:md|txt|rst)$/i.test(fullPath) ? fullPath : [],
  );
  await draft.addFiles(known, { limit: 30_000, isAskedFor: true });
  await draft.addFiles(texts, { most: AI_MAX_CONTEXT_FILES, limit: 20_000, isAskedFor: true });
}

async function addProblems({ context }: Draft): Promise<void> {
  const checked = await sendable(documents.peek().slice(0, MOST_TABS_CHECKED));
  const marked = collectWorkspaceLintDiagnostics(checked);
  const problems = marked.length ? marked : diagnostics.peek().slice(0, MOST_REPORTS).map(asProblem);
  context.problems_mention = true;
  context.lint_diagnostics = problems;
  if (!problems.length) context.problems_mention_note = 'No problems/diagnostics found.';
}

/** What the workbench itself has reported, in the form of a problem in a file. */
const asProblem = ({ message }: Diagnostic): LintDiagnostic => ({
  path: '(ide)',
  line: 1,
  column: 1,
  severity: 'warning',
  message: message.slice(0, 400),
  source: 'ide',
});

const filesIn = (path: string): string[] =>
  flattenFileTree(
    findWorkspaceDirectory(workspaceFolders.peek(), folder.peek(), path, currentDocument.peek()?.path)
      ?.children,
  ).map(({ fullPath }) => fullPath);

/** As the menu writes it; "@Data" and "@Test" are words of code. */
const isMeant = (path: string, order: string): boolean => order.includes(`@${path}/`);

async function addFolder(draft: Draft, path: string): Promise<void> {
  const files = filesIn(path);
  const listed = (draft.context.mentioned_folders as object[] | undefined) ?? [];
  draft.context.mentioned_folders = [...listed, { path, listing: files.slice(0, MOST_LISTED).map(nameOf) }];
  const isAskedFor = isMeant(path, draft.order);
  await draft.addFiles(files.slice(0, MOST_FROM_FOLDER), { limit: 25_000, isAskedFor });
}

/** What goes along for the name of its folder. */
export const filesOfFolders = (order: string): string[] =>
  mentionsOf(wantedIn(order))
    .folders.filter((path) => isMeant(path, order))
    .flatMap((path) => filesIn(path).slice(0, MOST_FROM_FOLDER));

/** The menu offers what the open tabs declare; the search index, where there is one, knows more. */
async function addSymbols(draft: Draft, names: readonly string[]): Promise<void> {
  if (!names.length) {
    const note = 'Use @symbol:Name (pick from the @ menu) to attach a symbol.';
    draft.context.symbol_mention_note = note;
    return;
  }
  await draft.ask('@symbol');
  const wanted = names.slice(0, MOST_SYMBOLS).map((name) => name.toLowerCase());
  const declaring = documents
    .peek()
    .filter((document) => declaredNames(document.read()).some((name) => wanted.includes(name.toLowerCase())));
  await draft.addFiles(
    declaring.map((document) => document.path),
    { limit: 40_000 },
  );
}

const MOST_STATUS = 4_000;
const MOST_STAT = 3_000;

/** What the agent is told of the work at hand. */
addContextSource('@git', async (question) => ({ fields: { git_context: await gitContext(question) } }));

async function gitContext({ signal, run }: ContextQuestion): Promise<object> {
  const left = { unsaved: await unsavedUnder(folder.peek()), ruledOut: [...run.audit.ruledOut] };
  const answer = await desktopIDE.gitCommitContext({ inFolder: true, ...left }, signal);
  if (!answer.ok) return { note: answer.message || 'Git context unavailable' };
  const { branch, status, diffStat, diff, usedUnstaged, recentMessages } = answer;
  return {
    branch,
    status: status.slice(0, MOST_STATUS),
    diff_stat: diffStat.slice(0, MOST_STAT),
    diff,
    used_unstaged: usedUnstaged,
    recent_messages: recentMessages,
  };
}
