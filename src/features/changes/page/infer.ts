/** Reads a plain request ("change Welcome to Hello") as an edit of the file that the prompt is about. */
import { textOf } from '../../editor/page/documents.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { FileActionRecord } from '../actions.ts';
import { buildPlainEnglishReplaceActionFromSource } from '../infer-replace.ts';

/**
 * Null when the prompt asks for no such edit, or is about no file: then `target` is empty. `selection` is what was
 * selected in the editor.
 */
export async function inferSimpleReplaceEditFromPromptWithDisk(
  prompt: string,
  target: string,
  selection: string,
): Promise<FileActionRecord | null> {
  const path = resolveActionFilePath(target, folder.peek()) || target;
  const text = path ? await textOf(path).catch(() => undefined) : undefined;
  return buildPlainEnglishReplaceActionFromSource(prompt, text ?? '', path, selection);
}
