/** What the user is shown of proposed changes: each against the text that the changes before it would leave. */
import { basename } from '../../workspace/paths.ts';
import type { FileActionRecord } from '../actions.ts';
import { alignedDiff, countChangedLines, type DiffLine } from '../aligned-diff.ts';
import { formatAiApplyError, mergedTextOf } from '../new-text.ts';
import { fullPathOf } from './given.ts';
import { type Content, filesAt, NotText, readNow, unsavedTextAt } from './safe-change.ts';

export interface PreviewedChange {
  /** The action's place in the list that was previewed. */
  readonly actionIndex: number;
  /** With the text that it was made from, so that it finds its place also without those before it. */
  readonly action: FileActionRecord;
  /** What the change does, in a word or two, and what else there is to say of it. */
  readonly kind: string;
  readonly tags: readonly string[];
  readonly basename: string;
  readonly filePath: string;
  readonly plus: number;
  readonly minus: number;
  /** The file's text just before this change; for what has no lines and is deleted, the names of all that goes. */
  readonly before: string;
  /** And just after it: the same while the change is blocked, empty where the file is deleted. */
  readonly after: string;
  /** What the change does to it, line by line; empty when it is blocked. Of what has no lines it names the files. */
  readonly diff: readonly DiffLine[];
  /** Why the change cannot be done; empty when it can. */
  readonly problem: string;
  /** Why it is taken only when the person ticks it; empty for all others. */
  readonly doubt: string;
  /** That is because somebody has written there since. */
  readonly isOfSince: boolean;
}

/** Its file reads so already. */
export const changesNothing = ({ problem, before, plus, minus }: PreviewedChange): boolean =>
  !problem && before !== '' && plus + minus === 0;

const KINDS: Partial<Record<string, string>> = {
  create_file: 'New file',
  write_full_file: 'Full rewrite',
  apply_edit: 'Edit',
  delete_file: 'Delete',
  rename_file: 'Rename',
};

/** One entry for each action that changes a file, in their order. */
export async function buildAiActionsPreview(
  actions: readonly FileActionRecord[],
): Promise<PreviewedChange[]> {
  const files = await readFiles(actions);
  return actions.flatMap((action, actionIndex) => {
    const kind = KINDS[action.type];
    if (!kind) return [];
    const path = fullPathOf(action);
    const file: File = files.get(path) ?? { content: undefined, failure: undefined };
    const isThere = file.content !== undefined;
    const { content = '', problem, doubt } = attempt(action, file);
    const before = file.content ?? ((!problem && file.files) || []).join('\n');
    if (!problem) file.content = action.type === 'delete_file' ? undefined : content;
    const diff = problem ? [] : alignedDiff(before, content);
    const filePath = path || action.path;
    const { base = before } = action.meta ?? {};
    return {
      actionIndex,
      action: action.edits ? { ...action, meta: { ...action.meta, base } } : action,
      kind: isThere && action.type === 'create_file' ? KINDS.write_full_file! : kind,
      tags: tagsOf(action),
      basename: basename(filePath),
      filePath,
      ...countChangedLines(diff),
      before,
      after: problem ? before : content,
      diff,
      problem,
      doubt: doubt || (action.meta?.doubt ?? ''),
      isOfSince: !!doubt,
    };
  });
}

function tagsOf({ meta }: FileActionRecord): string[] {
  const tags = meta?.inferred ? ['[inferred from prompt]'] : [];
  if (meta?.renaming) tags.push(`${meta.renaming.from} → ${meta.renaming.to}`);
  if (meta?.hunk_total) tags.push(`[hunk ${meta.hunk_index}/${meta.hunk_total}]`);
  return tags;
}

interface File {
  content: Content;
  /** Why it cannot be read although it is there. */
  readonly failure: unknown;
  /** What stands there in place of a text, by name: a picture itself, or all that a folder holds. */
  readonly files?: readonly string[];
}

/** The texts as the user sees them: those of open tabs, saved or not, else what is on disk. */
async function readFiles(actions: readonly FileActionRecord[]): Promise<Map<string, File>> {
  const paths = new Set(actions.map(fullPathOf));
  const read = async (path: string): Promise<File> => {
    try {
      const { path: place, content } = await readNow(path);
      return { content: (await unsavedTextAt(place)) ?? content, failure: undefined };
    } catch (failure) {
      return {
        content: undefined,
        failure,
        ...(failure instanceof NotText && { files: await filesAt(path) }),
      };
    }
  };
  const files = [...paths].filter(Boolean).map(async (path) => [path, await read(path)] as const);
  return new Map(await Promise.all(files));
}

function attempt(
  action: FileActionRecord,
  { content, failure }: File,
): { content?: string; problem: string; doubt?: string } {
  try {
    // a picture or a folder has no lines to show, and comes back with Undo all the same
    if (action.type === 'delete_file' && failure instanceof NotText) return { problem: '' };
    if (failure) throw failure;
    const { text, doubt } = mergedTextOf(content, action);
    return { content: text, problem: '', doubt };
  } catch (reason) {
    return { problem: formatAiApplyError(reason) };
  }
}
