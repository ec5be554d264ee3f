/** Reads a prompt that is nothing but an exact replacement as an edit of the file that it is about. */
import { textOf } from '../../editor/page/documents.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { FileActionRecord } from '../actions.ts';
import { replacementIn } from '../infer-replace.ts';

/** Null when the prompt is something else, or is about no file: then `target` is empty. */
export async function replacementOnDisk(prompt: string, target: string): Promise<FileActionRecord | null> {
  const path = resolveActionFilePath(target, folder.peek()) || target;
  const text = path ? await textOf(path).catch(() => undefined) : undefined;
  return replacementIn(prompt, text ?? '', path);
}
