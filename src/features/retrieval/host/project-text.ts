/** The open folder as one text for the agent: the names of its files, or all that stands in them. */
import { DISPLAY_NAME } from '../../messages/messages.ts';
import type { CodebaseBundle } from '../channels.ts';

export const PROJECT_INDEX_MAX_FILES = 10_000;
const PROJECT_INDEX_MAX_CHARS = 140_000;

const inOrder = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });
const sorted = (paths: readonly string[]): string[] => [...paths].sort(inOrder.compare);

/** `omitted` are the names of folders that are left out of every project. */
export function buildProjectIndexMapText(
  name: string,
  paths: readonly string[],
  omitted: Iterable<string>,
): string {
  const listed = sorted(paths).slice(0, PROJECT_INDEX_MAX_FILES);
  const text = [
    `# ${DISPLAY_NAME} — project file index (paths only)`,
    `# Workspace: ${name}`,
    `# Listed files: ${listed.length}`,
    `# Omitted: hidden names (leading .), non-text extensions, and dirs: ${[...omitted].sort().join(', ')}`,
    '#',
    ...(listed.length ? listed : ['']),
  ].join('\n');
  if (text.length <= PROJECT_INDEX_MAX_CHARS) return text;
  return `${text.slice(0, PROJECT_INDEX_MAX_CHARS)}\n# … (truncated)\n`;
}

/** What the lines around a file add to it. */
const AROUND_FILE = 40;

/** Whole files up to `most` characters; `read` gives undefined for one that is to be passed over. */
export function buildComposerCodebaseBundleString(
  paths: readonly string[],
  most: number,
  read: (path: string) => string | undefined,
): CodebaseBundle {
  const files: string[] = [];
  const texts: string[] = [];
  let length = 0;
  let truncated = false;
  for (const path of sorted(paths)) {
    const text = read(path);
    if (text === undefined) continue;
    const file = `--- FILE: ${path} ---\n${text}\n`;
    truncated = length + file.length + AROUND_FILE > most;
    if (truncated) break;
    length += file.length;
    files.push(path);
    texts.push(file);
  }
  const head = `# KUV Composer codebase bundle\n# Files: ${files.length}\n# Max chars: ${most}\n#\n`;
  const end = '\n# … (truncated: increase KUV_IDE_COMPOSER_BUNDLE_MAX_CHARS or narrow project)\n';
  return {
    text: `${head}${texts.join('\n')}${truncated ? end : ''}`,
    files,
    truncated,
  };
}
