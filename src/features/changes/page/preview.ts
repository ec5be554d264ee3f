/** What the user is shown of proposed changes: each against the text that the changes before it would leave. */
import { documentAt } from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';
import { actionTarget, type FileActionRecord } from '../actions.ts';
import { alignedDiff, type DiffLine } from '../aligned-diff.ts';
import { changedTextOf, formatAiApplyError } from '../new-text.ts';
import { resolveActionFilePath } from '../paths.ts';
import { type AiActionPreviewSection, previewOf } from '../preview.ts';
import { notDeleted } from './apply.ts';
import { type Content, NotText, readNow } from './safe-change.ts';

export interface PreviewedChange extends AiActionPreviewSection {
  /** The file's text just before this change. */
  readonly before: string;
  /** What the change does to it, line by line; empty when it is blocked. */
  readonly diff: readonly DiffLine[];
  /** Why the change cannot be done; empty when it can. */
  readonly problem: string;
}

/** One section for each action that changes a file, in their order. */
export async function buildAiActionsPreview(
  actions: readonly FileActionRecord[],
): Promise<PreviewedChange[]> {
  const files = await readFiles(actions);
  return actions.flatMap((action, index) => {
    const path = resolveActionFilePath(actionTarget(action), folder.peek());
    const file = files.get(path) ?? { content: undefined, failure: undefined, message: '' };
    const before = file.content ?? '';
    const { content = '', problem } = attempt(action, path, file);
    const section = previewOf(action, index, path, before, problem);
    if (!section) return [];
    if (!problem) file.content = action.type === 'delete_file' ? undefined : content;
    const diff = problem ? [] : alignedDiff(before, content);
    const count = (kind: DiffLine['kind']) => diff.filter((line) => line.kind === kind).length;
    return { ...section, plus: count('added'), minus: count('removed'), before, diff, problem };
  });
}

interface File {
  content: Content;
  /** What the host says when there is no file. */
  readonly message: string;
  /** Why it cannot be read although it is there. */
  readonly failure: unknown;
}

/** The texts as the user sees them: those of open tabs, saved or not, else what is on disk. */
async function readFiles(actions: readonly FileActionRecord[]): Promise<Map<string, File>> {
  const paths = new Set(actions.map((action) => resolveActionFilePath(actionTarget(action), folder.peek())));
  const read = async (path: string): Promise<File> => {
    try {
      const { path: place, content, message } = await readNow(path);
      const document = documentAt(place);
      return { content: document?.isDirty ? document.read() : content, message, failure: undefined };
    } catch (failure) {
      return { content: undefined, message: '', failure };
    }
  };
  const files = [...paths].filter(Boolean).map(async (path) => [path, await read(path)] as const);
  return new Map(await Promise.all(files));
}

function attempt(
  action: FileActionRecord,
  path: string,
  { content, message, failure }: File,
): { content?: string; problem: string } {
  const isDeletion = action.type === 'delete_file';
  try {
    if (failure) throw isDeletion && failure instanceof NotText ? notDeleted(path) : failure;
    if (content === undefined && (isDeletion || action.type === 'apply_edit')) throw new Error(message);
    return { content: isDeletion ? '' : changedTextOf(content ?? '', action), problem: '' };
  } catch (reason) {
    return { problem: formatAiApplyError(reason) };
  }
}
