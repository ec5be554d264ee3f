/** Which files of the open folder a prompt is likely to be about. */
import { workspaceFiles } from '../../composer/page/mentions.ts';
import { activeDocument, documents } from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import { resolvePromptTargetFilePath } from '../target.ts';

/** The file that the prompt is about: absolute path, which need not exist; empty when nothing tells. */
export const targetOf = (prompt: string): string =>
  resolvePromptTargetFilePath(prompt, {
    folder: folder.peek(),
    files: workspaceFiles.peek().map((file) => file.fullPath),
    open: documents.peek().map((document) => document.path),
    current: activeDocument.peek()?.path ?? '',
  });

const ABOUT_SIGN_IN = /login|password|forgot|auth/i;
const SIGN_IN_FILE = /(?:login|signin|sign-in|auth|password|register)[^/]*$|\/(?:auth|login)\//i;
const PAGE_FILES = ['index.html', 'style.css', 'script.js'];

/** Absolute paths, the likeliest first. */
export function likelyFiles(prompt: string): string[] {
  const files = workspaceFiles.peek();
  const signIn = ABOUT_SIGN_IN.test(prompt)
    ? files.filter(({ fullPath }) => SIGN_IN_FILE.test(`/${relativePath(folder.peek(), fullPath)}`))
    : [];
  const page = PAGE_FILES.flatMap(
    (name) => files.find(({ fullPath }) => basename(fullPath).toLowerCase() === name) ?? [],
  );
  const target = targetOf(prompt);
  return [...(target ? [target] : []), ...[...signIn, ...page].map((file) => file.fullPath)];
}
