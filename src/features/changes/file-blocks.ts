/** Finds whole files in a reply's Markdown: a fenced block whose name stands on its fence or right above it. */
import type { FileActionRecord } from './actions.ts';

/** "### `src/app.py`", "File: src/app.py", "- path = src/app.py", "**src/app.py**:" */
const NAME =
  /^\s*(?:#{1,6}\s|(?:[-*]\s+)?(?:file|filepath|path)\s*[:=-])?\s*(?:\d+[.)]\s+)?[*`]*([^\s`*#:]+)[*`]*:?[*`]*$/i;
const PATH = /^\S*[^\s./]\.\w{1,8}$|\/[^/\s]+$/;

/** One `create_file` a path: its first block with text. */
export function extractAiCreateFileActionsFromResponse(reply: string): FileActionRecord[] {
  const found = new Map<string, FileActionRecord>();
  // Every second part is a block; the last one only when its end is there.
  const parts = reply.split('```');
  for (let at = 1; at < parts.length - 1; at += 2) {
    const end = parts[at]!.indexOf('\n');
    const info = parts[at]!.slice(0, Math.max(end, 0)).trim();
    const content = parts[at]!.slice(end + 1);
    const above = parts[at - 1]!.trimEnd();
    const title = above.slice(above.lastIndexOf('\n') + 1).slice(0, LONGEST_TITLE);
    const path = info.includes('.') ? info : (NAME.exec(title)?.[1] ?? '');
    if (end < 0 || !content.trim() || found.has(path) || !PATH.test(path)) continue;
    found.set(path, { type: 'create_file', path, content });
  }
  return [...found.values()];
}

const LONGEST_TITLE = 300;
