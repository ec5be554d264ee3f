/**
 * Finds what a turn is to change. Often its last event brings just that; else the model has sent words alone, empty
 * files, or edits that do not fit. Then one way after another is tried, until nothing lacks or nobody wants more.
 */
import { actionTarget, type FileActionRecord } from '../../changes/actions.ts';
import { filesInReply, isAmong, isBegun } from '../../changes/decide.ts';
import { inferSimpleReplaceEditFromPromptWithDisk } from '../../changes/page/infer.ts';
import { buildAiActionsPreview } from '../../changes/page/preview.ts';
import { getRepairedFileMutationActions } from '../../changes/repair.ts';
import { extractJsonPlan, humanizeProtocolChatText } from '../../changes/reply-markup.ts';
import { targetOf } from '../../context/page/targets.ts';
import { documentAt } from '../../editor/page/documents.ts';
import { isVagueBuild, promptNeedsAgentBuildWebResearch } from '../../prompt/needs.ts';
import { isAboutOutput } from '../../prompt/subject.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import { type Asking, askForActions, listed } from './ask-again.ts';
import { startStream } from './attempts.ts';
import { askedOf } from './changes.ts';
import { contextFor } from './request.ts';
import type { Run } from './run.ts';

interface Search {
  readonly run: Run;
  /** The words that came with the changes. */
  readonly reply: string;
  /** What was found so far, also what cannot be done. */
  readonly found: readonly FileActionRecord[];
  readonly lack: Lack;
}

interface Lack {
  /** Nothing that was found can be done. */
  readonly isAll: boolean;
  /** What can. */
  readonly done: readonly FileActionRecord[];
  /** New files that the prompt, a plan or an empty action has promised. */
  readonly files: readonly string[];
}

interface Way {
  /** It asks the platform, which takes its time: only where work is certainly wanted. */
  readonly asks?: true;
  readonly find: (search: Search) => Promise<readonly FileActionRecord[]> | undefined;
}

const WAYS: readonly Way[] = [
  { find: sentByAgent },
  { find: ({ run, reply }) => (isSilent(run) ? inReply(run, reply) : undefined) },
  {
    find: ({ run, found }) =>
      isSilent(run) && !found.length ? spelledOut(run).then((edit) => (edit ? [edit] : [])) : undefined,
  },
  {
    asks: true,
    find: ({ run, reply, lack }) =>
      lack.isAll && !isLimitedTo(run, lack.files)
        ? ask(run, reply, 'No file edits in the agent reply — requesting structured changes from the server…')
        : undefined,
  },
  {
    asks: true,
    find: ({ run, reply, lack }) =>
      lack.isAll && promptNeedsAgentBuildWebResearch(run.prompt)
        ? ask(run, reply, 'Retrying structured file generation from AI…', { isAgain: true })
        : undefined,
  },
  {
    asks: true,
    find: ({ run, reply, lack: { files } }) =>
      files.length
        ? ask(run, reply, `Requesting structured create_file for: ${listed(files)}…`, { files })
        : undefined,
  },
];

export interface Finding {
  readonly changes: readonly FileActionRecord[];
  /**
   * All is `there`; or the platform had no more and it was `in vain`; or it was `not asked`, because the prompt may be
   * no order and the reply all that was wanted.
   */
  readonly end: 'there' | 'in vain' | 'not asked';
}

/** Ends early when the run does. */
export async function findChanges(run: Run, reply: string): Promise<Finding> {
  let found: readonly FileActionRecord[] = [];
  let lack: Lack = { isAll: true, done: [], files: [] };
  for (const { asks, find } of WAYS) {
    const search: Search = { run, reply, found, lack };
    if (asks && !expectsChanges(run)) return { changes: found, end: 'there' };
    if (asks && !isSureOfMore(search)) return { changes: found, end: 'not asked' };
    const more = await find(search)?.catch((failure: Error) => {
      if (run.isActive)
        run.note(`Structured edit request failed: ${failure.message}`, 'error', { kind: 'narrate' });
      return null;
    });
    if (more === undefined) continue;
    if (more === null || !run.isActive) break;
    found = joined(search, more);
    lack = await lackOf(run, reply, found);
    if (!lack.isAll && !lack.files.length) break;
  }
  return { changes: found, end: lack.isAll ? 'in vain' : 'there' };
}

// ---- whether to go on

const expectsChanges = ({ canChangeFiles, wish, order, followUp, subject }: Run): boolean =>
  !followUp && canChangeFiles && wish.isWork && !isAboutOutput(subject) && !isVagueBuild(order);

/** A reply that ends with a question waits for the person. */
const isSureOfMore = ({ run, reply, found, lack }: Search): boolean =>
  found.length > 0 ||
  lack.files.length > 0 ||
  !humanizeProtocolChatText(reply) ||
  (run.wish.isCertain && !/\?\W*$/.test(reply));

async function lackOf(run: Run, reply: string, found: readonly FileActionRecord[]): Promise<Lack> {
  const { project, wish } = await askedOf(run, found);
  const problems = new Set(
    (run.folder ? await buildAiActionsPreview(found) : []).flatMap((change) =>
      change.problem ? change.actionIndex : [],
    ),
  );
  const done = found.filter(
    (action, at) => !problems.has(at) && !isBegun(action) && project.placeOf(actionTarget(action)) !== null,
  );
  const plan = extractJsonPlan(reply)?.files_to_create ?? [];
  const promised = [...wish.created, ...plan.map(String), ...found.filter(isBegun).map(actionTarget)];
  const files = promised.filter(
    (path) => !project.exists(path) && !project.hasFile(path) && !isAmong(path, done, project),
  );
  const hasWorked = run.changedPaths.length > 0 || (!found.length && isDoneByTool(run));
  return { isAll: !done.length && !hasWorked, done, files: [...new Set(files)] };
}

/** Once in a run: the agent gets the files that it has missed, and begins anew. */
export function askWithMissingFiles(run: Run): boolean {
  if (!run.request || !run.missingFiles.size || run.retries.files) return false;
  run.retries.files += 1;
  run.note('Loading missing workspace files and retrying Agent…');
  const { request } = run;
  void contextFor(run)
    .catch(() => request.context)
    .then((context) => {
      run.missingFiles.clear();
      run.request = { ...request, context };
      if (run.isActive) startStream(run);
    });
  return true;
}

/** A command or a device may be all that was wanted; what the web says never is. */
const isDoneByTool = ({ toolsAsked }: Run): boolean => [...toolsAsked].some((tool) => tool !== 'web');

// ---- what is known already

/** Edits that do not fit give way to the one that the prompt spells out. */
async function sentByAgent({ run }: Search): Promise<FileActionRecord[]> {
  return getRepairedFileMutationActions(run.openActions, await spelledOut(run), {
    workspace: folder.peek(),
    textOf: (path) => documentAt(path)?.read(),
  });
}

const isSilent = (run: Run): boolean =>
  !run.actions.length && !run.pending.length && !run.changedPaths.length;

const inReply = async (run: Run, reply: string): Promise<FileActionRecord[]> =>
  filesInReply(reply, await askedOf(run, []));

async function spelledOut({ wish, prompt, selection, followUp }: Run): Promise<FileActionRecord | null> {
  return wish.isWork && !followUp
    ? inferSimpleReplaceEditFromPromptWithDisk(prompt, targetOf(prompt), selection)
    : null;
}

// ---- what the platform still has

/** The person has limited the changes to files that are yet to be made. */
const isLimitedTo = ({ wish }: Run, files: readonly string[]): boolean =>
  files.length > 0 && wish.limits.some(({ kind }) => kind === 'only');

/** The reply shows meanwhile. */
function ask(run: Run, reply: string, note: string, asking?: Asking): Promise<FileActionRecord[]> {
  run.say(reply);
  run.note(note, 'loading', { kind: 'narrate' });
  return askForActions(run, asking);
}

/** What can be done already stays; what cannot gives way to what came for a file of that name. */
function joined({ found, lack: { done } }: Search, more: readonly FileActionRecord[]): FileActionRecord[] {
  const paths = new Set(done.map(actionTarget));
  const news = more.filter((action) => !paths.has(actionTarget(action)));
  const names = new Set(news.map((action) => basename(actionTarget(action))));
  const left = found.filter((action) => done.includes(action) || !names.has(basename(actionTarget(action))));
  return [...left, ...news];
}
