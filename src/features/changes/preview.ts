/** What the user is shown of a change before it is applied. */
import { actionTarget, type FileActionRecord } from './actions.ts';
import { newTextOf } from './new-text.ts';

const MAX_DIFF_LINES = 80;
const MAX_BODY_LINES = 24;

/** One change as the review shows it. */
export interface AiActionPreviewSection {
  /** The action's place in the list that was previewed. */
  actionIndex: number;
  title: string;
  summary: string;
  basename: string;
  filePath: string;
  fileKind: 'create' | 'edit' | 'delete';
  /** Of a new file. */
  lineCount?: number;
  plus: number;
  minus: number;
  body: string;
}

const linesOf = (text: string): string[] => text.replaceAll('\r\n', '\n').split('\n');

/**
 * The lines that differ, place by place: "- " before an old one, "+ " before a new one. Lines are not
 * aligned, so one that is inserted makes all after it differ.
 */
export function lineDiff(before: string, after: string, limit = MAX_DIFF_LINES): string {
  const old = linesOf(before);
  const now = linesOf(after);
  const diff: string[] = [];
  for (let at = 0; at < Math.max(old.length, now.length) && diff.length < limit; at += 1) {
    if (old[at] === now[at]) continue;
    if (at < old.length) diff.push(`- ${old[at]}`);
    if (at < now.length) diff.push(`+ ${now[at]}`);
  }
  if (diff.length >= limit) diff.push('... (diff truncated)');
  return diff.join('\n');
}

/**
 * The section of one action, null for one that changes no file. `filePath` is the resolved target, `current`
 * the file's text as it is now, empty when there is none. `problem` says why the action cannot be done at all.
 */
export function previewOf(
  action: FileActionRecord,
  actionIndex: number,
  filePath: string,
  current: string,
  problem = '',
): AiActionPreviewSection | null {
  const path = filePath || actionTarget(action);
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const change = changeOf(action, name, current, problem);
  if (!change) return null;
  const inferred = action.meta?.inferred ? ' [inferred from prompt]' : '';
  const { hunkTag = '', ...shown } = change;
  return {
    actionIndex,
    title: `${action.type}: ${path}${inferred}${hunkTag}`,
    basename: name,
    filePath: path,
    ...shown,
  };
}

type Change = Pick<
  AiActionPreviewSection,
  'summary' | 'fileKind' | 'lineCount' | 'plus' | 'minus' | 'body'
> & {
  hunkTag?: string;
};

function changeOf(action: FileActionRecord, name: string, current: string, problem: string): Change | null {
  const whenItFits = (label: string, fileKind: Change['fileKind'], change: () => Change) =>
    changeOrBlocked(`${label} → ${name}`, fileKind, problem, change);
  switch (action.type) {
    case 'create_file':
      return whenItFits('New file', 'create', () => newFile(name, newTextOf(current, action)));
    case 'write_full_file':
      return whenItFits('Full rewrite', 'edit', () => fullRewrite(name, current, newTextOf(current, action)));
    case 'apply_edit':
      return whenItFits('Edit', 'edit', () => edit(action, name, current));
    case 'delete_file':
      return whenItFits('Delete', 'delete', () => ({
        summary: `Delete → ${name}`,
        fileKind: 'delete',
        plus: 0,
        minus: 1,
        body: '- (file will be removed from disk)',
      }));
    default:
      return null;
  }
}

function changeOrBlocked(
  label: string,
  fileKind: Change['fileKind'],
  problem: string,
  change: () => Change,
): Change {
  try {
    if (problem) throw new Error(problem);
    return change();
  } catch (failure) {
    const body = (failure as Error).message || 'Replace failed';
    return { summary: `${label} (blocked)`, fileKind, plus: 0, minus: 0, body };
  }
}

const countLines = (count: number): string => `${count} ${count === 1 ? 'line' : 'lines'}`;

function newFile(name: string, text: string): Change {
  const lines = linesOf(text);
  const body = lines.slice(0, MAX_BODY_LINES).map((line) => `+ ${line}`);
  if (lines.length > MAX_BODY_LINES) body.push('... (content truncated for preview)');
  return {
    summary: `New file → ${name} · ${countLines(lines.length)}`,
    fileKind: 'create',
    lineCount: lines.length,
    plus: lines.length,
    minus: 0,
    body: body.join('\n'),
  };
}

function fullRewrite(name: string, current: string, text: string): Change {
  const old = linesOf(current);
  const lines = linesOf(text);
  const body = lines
    .slice(0, MAX_BODY_LINES)
    .map((line, index) => (old[index] === line ? `  ${line}` : `+ ${line}`));
  if (lines.length > MAX_BODY_LINES) body.push('... (truncated)');
  return {
    summary: `Full rewrite → ${name} · ${countLines(lines.length)}`,
    fileKind: 'edit',
    plus: lines.length,
    minus: old.length,
    body: body.join('\n'),
  };
}

function edit(action: FileActionRecord, name: string, current: string): Change {
  const diff = lineDiff(current, newTextOf(current, action));
  const lines = diff.split('\n');
  const plus = lines.filter((line) => line.startsWith('+ ')).length;
  const minus = lines.filter((line) => line.startsWith('- ')).length;
  const { hunk_index: index, hunk_total: total } = action.meta ?? {};
  const hunkTag = index && total ? ` [hunk ${index}/${total}]` : '';
  const counts = plus || minus ? ` · +${plus} −${minus}` : ' (no line changes in preview)';
  return {
    summary: `Edit → ${name}${counts}${hunkTag}`,
    fileKind: 'edit',
    plus,
    minus,
    body: diff || '(no textual diff)',
    hunkTag,
  };
}
