/** Finds whole files in a reply's Markdown: a fenced block whose name stands on its fence or right above it. */
import { detectLanguage, isCode } from '../workspace/language.ts';
import { basename } from '../workspace/paths.ts';
import type { FileActionRecord } from './actions.ts';
import { fencedBlocks, indentBefore, unindented } from './fenced.ts';

/** "### `src/app.py`", "File: src/app.py", "- path = src/app.py", "**src/app.py**:" */
const NAME =
  /^\s*(?:#{1,6}\s|(?:[-*]\s+)?(?:file|filepath|path)\s*[:=-])?\s*(?:\d+[.)]\s+)?[*`]*([^\s`*#:]+)[*`]*:?[*`]*$/i;
/** No tag either, like "</body>", and no address of a server's, like "/api/users". */
const PATH = /^(?:[^\s:<>]*[^\s:./<>]\.\w{1,8}|[^\s:<>/][^\s:<>]*\/[^/\s:<>]+)$/;
/** "macOS/Linux", "Node.js": what the commands below are for. */
const PLATFORM = /^(?:(?:[Nn]ode|Next|Nuxt|Vue|React|Express)\.js|[^/.]*\p{Lu}[^/.]*(?:\/[^/.]+)+)$/u;
/** "js:src/app.js". Lines of a file that is there already are quoted as "12:15:src/app.js". */
const LANGUAGE = /^[a-z][\w+#-]*:/i;

/** "Array.map" and "async/await" above code that uses them. An ending that nobody knows may still be one, and "b.inc" in quotes a file. */
const isTopic = (name: string, language: string, text: string): boolean =>
  isCode(`.${language}`) &&
  detectLanguage(basename(name), text) === 'plaintext' &&
  new RegExp(`\\b${/\w+$/.exec(name)?.[0]}\\b(?!["'])`).test(text);

/** One `create_file` a path: its first block with text. */
export function extractAiCreateFileActionsFromResponse(reply: string): FileActionRecord[] {
  const found = new Map<string, FileActionRecord>();
  let done = 0;
  for (const { start, from, close, end, isOpen } of fencedBlocks(reply)) {
    const above = reply.slice(done, start).trimEnd();
    done = end;
    const [said = '', ...lines] = reply.slice(from, close).split('\n');
    const info = said.trim().replace(LANGUAGE, '');
    const content = unindented(lines, indentBefore(reply, start)).join('\n');
    const title = above.slice(above.lastIndexOf('\n') + 1).slice(0, LONGEST_TITLE);
    const path = info.includes('.') ? info : (NAME.exec(title)?.[1] ?? '');
    if (isTopic(path, info, content)) continue;
    // What changes is shown there, with its signs.
    if (/^(?:diff|patch)\b/i.test(said)) continue;
    if (isOpen || !content.trim() || found.has(path) || !PATH.test(path) || PLATFORM.test(path)) continue;
    found.set(path, { type: 'create_file', path, content });
  }
  return [...found.values()];
}

const LONGEST_TITLE = 300;
