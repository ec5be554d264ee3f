/** What the agent is shown of the workspace beside a prompt. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { collectWorkspaceLintDiagnostics } from '../../problems/page/marks.ts';
import { promptWantsWebSearch } from '../../prompt/mentions.ts';
import { isLone, isPolite } from '../../prompt/wish.ts';
import { isCode } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isPersonal, latestTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';
import { noteKeptBack, sanitizeContext } from '../redact.ts';
import { KUV_PAIR_PROGRAMMER_SYSTEM_PROMPT } from '../system-prompt.ts';
import { determineAiTaskType } from '../task-type.ts';
import { type AiContextPayload, type ContextRun, type Draft, startDraft } from './draft.ts';
import { addEditor, documentsInView } from './editor.ts';
import { addMentions, searchesFor } from './mentions.ts';
import { loadProjectRules } from './rules.ts';
import { sendable } from './sendable.ts';
import { codeFromTop, codeNamedIn, filesMeantBy, likelyFiles, withSiblings } from './targets.ts';

export type { AiContextPayload, ContextRun } from './draft.ts';

const MOST_ENTRIES = 2_000;
/** So many names tell how the others are called. */
const EXAMPLES = 3;
const MOST_LIKELY_FILES = 16;
const MOST_MISSED = 12;
const MOST_SHOWN = 12;
const MOST_NAMED = 24;
const MOST_RECENT = 12;
const MOST_TABS_CHECKED = 20;

/** Ready to be sent: redacted, and within its limits. The order of the steps decides which files stay when there are too many. */
export async function buildContext(
  prompt: string,
  run: ContextRun,
  order = prompt,
): Promise<AiContextPayload> {
  const isTask = !isLone(prompt);
  const draft = startDraft(prompt, run, order, ['tools', ...searchesFor(order, isTask)]);
  const { context } = draft;
  await addEditor(draft);
  addFrame(draft);
  await draft.addFiles(withSiblings(run.wanted), { most: MOST_MISSED });

  const rules = await loadProjectRules(folder.peek(), run.audit).catch(() => '');
  if (rules) context.project_rules = rules;
  await addMentions(draft);
  await draft.ask('memories');
  await draft.ask('tools');
  if (isTask) {
    await draft.addFiles([...run.audit.shown], { most: MOST_SHOWN });
    await draft.addFiles(codeNamedIn(prompt), { most: MOST_NAMED });
    await draft.addFiles(filesMeantBy(order));
  }
  if (isTask || !isPolite(prompt)) await draft.addFiles(run.recent, { most: MOST_RECENT });
  // Whether it is searched, the person says, unless they have asked for it with "@web".
  if (promptWantsWebSearch(prompt)) context.web_search_requested = true;

  if (isTask) {
    context.task_type = determineAiTaskType(prompt, run.mode, run.images.length > 0);
    await draft.ask('serial monitor');
    await draft.ask('project index');
    if (!context.codebase_mention) await draft.ask('retrieval');
    // What the search index has found in the texts is no guess.
    if (!context.rag_hits) await addLikelyFiles(draft);
  }
  await draft.ask('debug session');
  await draft.ask('failed run');
  await draft.ask('last command');
  await addNote(draft, isTask);
  if (isTask) await addProblems(draft);
  if (isTask && !context.files.length && isPersonal) {
    noteKeptBack(run.audit, 'What lies in this folder', 'unasked');
  }

  return sanitizeContext(context, run.audit);
}

/** Else it guesses what stands in them, or writes over it. */
const NAMES_ALONE =
  'Of files that are no code you see the names alone, unless their text is here. Do not guess what they hold: answer with the path of the one that you need, and the user can send it with a click.';

/** Else it answers with the sum of the first rows. */
const sayLong = (names: readonly string[]) =>
  `Of ${names.join(', ')} only a part is here. For figures or changes of the whole file run a program over it, or say that you have seen a part.`;

const sayProposed = (names: readonly string[]) =>
  `${names.join(', ')} ${names.length > 1 ? 'read' : 'reads'} here as you have proposed, though the user has not taken that yet: go on from there.`;

/** The agent names what it would need, where not all texts go along, and knows of which it sees a part. */
async function addNote({ context, run }: Draft, isTask: boolean): Promise<void> {
  const proposed = [...run.audit.proposed.keys()]
    .filter((path) => run.audit.sent.has(path))
    .map((path) => relativePath(folder.peek(), path));
  if (proposed.length) {
    context.files_note = sayProposed(proposed);
    // The index knows these as they are on the disk.
    const isOther = (chunk: { path?: string }) => !proposed.includes(chunk.path ?? '');
    if (context.rag_chunks) context.rag_chunks = context.rag_chunks.filter(isOther);
  }
  if (!isTask) return;
  const long = [...run.audit.keptBack].flatMap(([name, why]) => (why === 'long' ? name : []));
  const hasOthers = workspaceFiles.peek().some(({ name }) => !isCode(name));
  const isNamesAlone = hasOthers && !(await desktopIDE.sendAllTexts({})).isOn;
  const notes = [context.files_note, isNamesAlone && NAMES_ALONE, long.length > 0 && sayLong(long)];
  if (notes.some(Boolean)) context.files_note = notes.filter(Boolean).join('\n');
}

function addFrame({ context, run }: Draft): void {
  const names = latestTree.peek().map(({ fullPath }) => relativePath(folder.peek(), fullPath));
  // Letters are called after people.
  const most = isPersonal ? EXAMPLES : MOST_ENTRIES;
  context.workspace_tree = names.slice(0, most);
  if (isPersonal && names.length > most) context.workspace_tree.push(`… (${names.length - most} more)`);
  context.system_prompt = KUV_PAIR_PROGRAMMER_SYSTEM_PROMPT;
  context.response_persona = 'collaborative_pair_programmer';
  if (run.images.length) context.attached_images = [...run.images];
}

async function addLikelyFiles({ prompt, context, run, addFiles }: Draft): Promise<void> {
  const { targets, paths } = likelyFiles(prompt, run.audit);
  if (targets && !isPersonal) context.inferred_targets = targets;
  await addFiles(paths, { most: MOST_LIKELY_FILES });
  if (!context.files.length) await addFiles(codeFromTop(), { most: MOST_LIKELY_FILES });
}

/** What a turn is sent to repair comes first; else the agent sees what the editor complains about. */
async function addProblems(draft: Draft): Promise<void> {
  const { context, run } = draft;
  await draft.ask('lint fixes');
  if (context.lint_diagnostics || (run.mode !== 'agent' && run.mode !== 'debug')) return;
  const seen = await sendable(documentsInView().slice(0, MOST_TABS_CHECKED), run.audit);
  const problems = collectWorkspaceLintDiagnostics(seen);
  if (problems.length) context.lint_diagnostics = problems;
}
