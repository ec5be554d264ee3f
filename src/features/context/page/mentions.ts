/** Adds to the context what the prompt points at with "@". */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { declaredNames, getFolderCandidates } from '../../composer/mention-menu.ts';
import { mentionsOf, workspaceFolders } from '../../composer/page/mentions.ts';
import { wantedIn, withoutPasted } from '../../composer/page/pasted.ts';
import { documents, unsavedUnder } from '../../editor/page/documents.ts';
import type { LintDiagnostic } from '../../problems/diagnostic.ts';
import { collectWorkspaceLintDiagnostics } from '../../problems/page/marks.ts';
import { type Diagnostic, diagnostics } from '../../status/page/status.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import { alsoShown } from './asked.ts';
import type { Draft } from './draft.ts';
import { addMentionedSelection } from './editor.ts';
import { sendable } from './sendable.ts';
import { addContextSource, type ContextPlace, type ContextQuestion } from './sources.ts';
import { docsHere, filesIn, MOST_FROM_FOLDER, wantsDocs } from './targets.ts';

const MOST_LABELS = 24;
const MOST_LISTED = 36;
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
  const mentions = mentionsOf(wantedIn(order));
  const { reserved, files, folders, symbols } = mentions;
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
  has('docs');
  if (wantsDocs(mentions)) await addDocs(draft);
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
    if (!isThere) continue;
    draft.run.audit.shown.add(exact);
    await draft.addFiles([exact]);
  }
  if (has('symbol')) await addSymbols(draft, symbols);
  if (has('memories')) {
    context.memories_mention = true;
    await draft.ask('@memories');
  }
  if (labels.length) context.composer_mentions = [...new Set(labels)].slice(0, MOST_LABELS);
}

/** Those of the project in which somebody works. */
async function addDocs(draft: Draft): Promise<void> {
  const { known, others } = docsHere();
  await draft.addFiles(known, { limit: 30_000 });
  await draft.addFiles(others, { limit: 20_000 });
}

async function addProblems({ context, run }: Draft): Promise<void> {
  const open = documents.peek().slice(0, MOST_TABS_CHECKED);
  const asked = alsoShown(
    run.audit,
    open.map(({ path }) => path),
  );
  const checked = await sendable(open, asked);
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

async function addFolder({ context, addFiles }: Draft, path: string): Promise<void> {
  const files = filesIn(path);
  const listed = (context.mentioned_folders as object[] | undefined) ?? [];
  context.mentioned_folders = [...listed, { path, listing: files.slice(0, MOST_LISTED).map(nameOf) }];
  await addFiles(files.slice(0, MOST_FROM_FOLDER), { limit: 25_000 });
}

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
