/** Which files of the open folder a prompt is likely to be about. */

import { activeDocument, documents } from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { resolvePromptTargetFilePath } from '../target.ts';

/** The file that the prompt is about: absolute path, which need not exist; empty when nothing tells. */
export const targetOf = (prompt: string): string =>
  resolvePromptTargetFilePath(prompt, {
    folder: folder.peek(),
    files: workspaceFiles.peek().map((file) => file.fullPath),
    open: documents.peek().map((document) => document.path),
    current: activeDocument.peek()?.path ?? '',
  });

/** A file of the tree as seen from the open folder: "/src/app.js". Quick enough for every file there is. */
export const placeOf = (path: string): string =>
  `/${path.slice(folder.peek().length).replaceAll('\\', '/').replace(/^\/+/, '')}`;

const ABOUT_SIGN_IN = /login|password|forgot|auth/i;
const SIGN_IN_FILE = /(?:login|signin|sign-in|auth|password|register)[^/]*$|\/(?:auth|login)\//i;
const PAGE_FILES = [/\/index\.html$/i, /\/style\.css$/i, /\/script\.js$/i];

/** Absolute paths, the likeliest first. */
export function likelyFiles(prompt: string): string[] {
  const files = workspaceFiles.peek().map(({ fullPath }) => ({ path: fullPath, place: placeOf(fullPath) }));
  const signIn = ABOUT_SIGN_IN.test(prompt) ? files.filter(({ place }) => SIGN_IN_FILE.test(place)) : [];
  const page = PAGE_FILES.flatMap((name) => files.find(({ place }) => name.test(place)) ?? []);
  const target = targetOf(prompt);
  return [...(target ? [target] : []), ...[...signIn, ...page].map(({ path }) => path)];
}
