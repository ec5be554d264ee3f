/**
 * Finds what a turn is to change. Often its last event brings just that; else the model has sent words alone, empty
 * files, or edits that do not fit. Then one way after another is tried, until nothing lacks or nobody wants more.
 */
import { type FileActionRecord, isBegun } from '../../changes/actions.ts';
import { filesInReply, onlySaid } from '../../changes/decide.ts';
import { replacementOnDisk } from '../../changes/page/infer.ts';
import { extractJsonPlan, humanizeProtocolChatText } from '../../changes/reply-markup.ts';
import { namedIn } from '../../context/page/targets.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { isAboutOutput } from '../../prompt/subject.ts';
import { basename } from '../../workspace/paths.ts';
import { type Asking, askForActions, listed } from './ask-again.ts';
import { askAnew, hasNotesSince } from './attempts.ts';
import { askedOf } from './changes.ts';
import type { Run } from './run.ts';
import { previewOf } from './waiting.ts';

export type Finding = Awaited<ReturnType<typeof findChanges>>;

/** Ends early when the run does. */
export async function findChanges(run: Run, reply: string) {
  let found: readonly FileActionRecord[] = run.openChanges;
  let lack = await lackOf(run, reply, found);
  /** All is `there`; or the platform had no more and it was `in vain`; or it was `not asked`, since words may be enough. */
  let end: 'there' | 'in vain' | 'not asked' = 'not asked';
  const take = async (more: readonly FileActionRecord[]) => {
    found = joined(run, found, lack, more);
    lack = await lackOf(run, reply, found);
  };
  /** The reply shows meanwhile. */
  const ask = async (note: string, asking?: Asking) => {
    if (!run.isActive || !isSureOfMore(run, reply, found, lack) || (await hasNotesSince(run))) return;
    end = 'in vain';
    run.say(reply);
    run.note(note, 'loading', { kind: 'narrate' });
    await take(await askForActions(run, asking));
  };
  try {
    const isSilent = !run.changes.length && !run.changedPaths.length;
    if ((isSilent && lack.isAll) || lack.files.length)
      await take(filesInReply(reply, await askedOf(run, [])));
    if (lack.isAll && !run.followUp) await take(await inPrompt(run));
    if (lack.isAll) await ask('The reply changes no files yet: asking the agent for the changes…');
    const { files } = lack;
    if (files.length) await ask(`Asking the agent for what is still missing: ${listed(files)}…`, { files });
  } catch (failure) {
    const { message } = failure as Error;
    if (run.isActive)
      run.note(`The agent could not be asked for the changes: ${message}`, 'error', { kind: 'narrate' });
  }
  return { changes: found, isUnfit: lack.isUnfit, end: lack.isAll ? end : 'there' };
}

// ---- whether to go on

/** Words alone are enough for a doubt, and where no file was named; a reply that ends with a question waits for the person. */
function isSureOfMore(run: Run, reply: string, found: readonly FileActionRecord[], lack: Lack): boolean {
  const { followUp, canChangeFiles, errand, subject } = run;
  const { wish } = errand;
  if (followUp || !canChangeFiles || wish.isInDoubt || isAboutOutput(subject)) return false;
  const isNamed = wish.parts.some(({ files }) => files.length > 0);
  const isSilent = !humanizeProtocolChatText(reply);
  return found.length > 0 || lack.files.length > 0 || isSilent || (isNamed && !/\?\W*$/.test(reply));
}

type Lack = Awaited<ReturnType<typeof lackOf>>;

async function lackOf(run: Run, reply: string, found: readonly FileActionRecord[]) {
  const { project } = await askedOf(run, found);
  const problems = new Set(
    (run.folder ? await previewOf(run.turn, found) : []).flatMap((change) =>
      change.problem ? change.actionIndex : [],
    ),
  );
  const done = found.filter(
    (action, at) => !problems.has(at) && !isBegun(action) && project.placeOf(action.path) !== null,
  );
  const plan = extractJsonPlan(reply)?.files_to_create ?? [];
  const promised = [...plan.map(String), ...found.filter(isBegun).map(({ path }) => path)];
  const places = new Set(done.map((action) => project.placeOf(action.path)));
  const files = promised.filter(
    (path) => !project.exists(path) && !project.hasFile(path) && !places.has(project.placeOf(path)),
  );
  const hasWorked = run.changedPaths.length > 0 || (!found.length && isDoneByTool(run));
  return {
    /** Nothing that was found can be done. */
    isAll: !done.length && !hasWorked,
    /** Something was found that does not fit its file. */
    isUnfit: problems.size > 0,
    /** What can. */
    done,
    /** New files that a plan or an empty action has promised. */
    files: [...new Set(files)],
  };
}

/** Once in a run: the agent gets the files that it has missed, and begins anew. */
export async function askWithMissingFiles(run: Run): Promise<boolean> {
  if (!run.request || !run.missingFiles.size || run.retries.files) return false;
  if ((await hasNotesSince(run)) || !run.isActive) return false;
  run.retries.files += 1;
  run.note('Loading missing workspace files and retrying Agent…');
  void askAnew(run);
  return true;
}

/** A command or a device may be all that was wanted; what the web says never is. */
const isDoneByTool = ({ toolsAsked }: Run): boolean => [...toolsAsked].some((tool) => tool !== 'web');

// ---- what is known already

/** In the file that it names, else in the one that shows. */
async function inPrompt({ prompt, errand: { wish } }: Run): Promise<FileActionRecord[]> {
  const isNamed = wish.parts.some(({ files }) => files.length > 0);
  const [target = isNamed ? '' : currentDocument.peek()?.path] = namedIn(prompt);
  const edit = await replacementOnDisk(prompt, target ?? '');
  return edit ? [edit] : [];
}

/** What can be done already stays; what cannot gives way to what came for a file of that name. */
function joined(
  run: Run,
  found: readonly FileActionRecord[],
  { done, files }: Lack,
  more: readonly FileActionRecord[],
): FileActionRecord[] {
  const paths = new Set(done.map(({ path }) => path));
  const nameOf = ({ path }: FileActionRecord) => basename(path);
  const proposed = [...files.map((path) => basename(path)), ...run.openChanges.map(nameOf)];
  const news = more
    .filter((action) => !paths.has(action.path))
    .map((action) => (proposed.includes(nameOf(action)) ? action : onlySaid(action)));
  const names = new Set(news.map(nameOf));
  const left = found.filter((action) => done.includes(action) || !names.has(nameOf(action)));
  return [...left, ...news];
}
