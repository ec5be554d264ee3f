/**
 * Reads a plain request ("change Welcome to Hello") as an edit of the file that the prompt is about. `target`
 * is that file's path, empty when the prompt is about none.
 */
import { documentAt, documents, type OpenDocument, textOf } from '../../editor/page/documents.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import type { FileActionRecord } from '../actions.ts';
import { buildPlainEnglishReplaceActionFromSource } from '../infer-replace.ts';

/** Over the text of an open tab; null when the file is not open or the prompt asks for no such edit. */
export function inferSimpleReplaceEditFromPrompt(
  prompt: string,
  target: string,
  selection = '',
): FileActionRecord | null {
  const open = openDocumentOf(target);
  return open ? buildPlainEnglishReplaceActionFromSource(prompt, open.read(), open.path, selection) : null;
}

/** Also over a file that is not open, as it is on disk. */
export async function inferSimpleReplaceEditFromPromptWithDisk(
  prompt: string,
  target: string,
  selection = '',
): Promise<FileActionRecord | null> {
  if (!target) return null;
  const path = openDocumentOf(target)?.path ?? (resolveActionFilePath(target, folder.peek()) || target);
  const text = await textOf(path).catch(() => undefined);
  return buildPlainEnglishReplaceActionFromSource(prompt, text ?? '', path, selection);
}

/** The tab of the target, else the first one with its name. */
function openDocumentOf(target: string): OpenDocument | undefined {
  if (!target) return undefined;
  const path = resolveActionFilePath(target, folder.peek()) || target;
  const name = basename(path).toLowerCase();
  return (
    documentAt(target) ??
    documentAt(path) ??
    documents.peek().find((document) => !document.isUntitled && document.name.toLowerCase() === name)
  );
}
