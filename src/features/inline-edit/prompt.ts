/** What the AI is told of an inline edit: the instruction, the selected text and a little of what is around it. */
import { scrubPieces } from '../secrets/texts.ts';

const INLINE_CONTEXT_LINES = 24;
const MOST_CONTEXT = 2500;
/** A longer selection would come back in part. */
export const MOST_SELECTED = 12_000;

export interface Surroundings {
  readonly before: string;
  /** Empty at a cursor. */
  readonly selected: string;
  readonly after: string;
}

/** The text from `start` to `end` with the lines around it, as it may leave the machine. Undefined when one of them lies in a secret. */
export function surroundingsOf(text: string, start: number, end: number): Surroundings | undefined {
  const [before, selected = '', after = ''] = scrubPieces(text, start, end) ?? [];
  if (before === undefined) return undefined;
  return {
    before: before
      .split('\n')
      .slice(-1 - INLINE_CONTEXT_LINES)
      .join('\n'),
    selected,
    after: after.split('\n', 1 + INLINE_CONTEXT_LINES).join('\n'),
  };
}

interface Wish extends Surroundings {
  readonly fileName: string;
  readonly language: string;
  readonly instruction: string;
}

export function buildInlinePrompt({
  fileName,
  language,
  instruction,
  before,
  selected,
  after,
}: Wish): string {
  const about = [`File: ${fileName}`, `Language: ${language}`, `User instruction: ${instruction.trim()}`, ''];
  const lines = selected
    ? [
        'QAV INLINE EDIT of a selected region in an existing file.',
        ...about,
        'Task: return ONLY the replacement text for SELECTED CODE TO REPLACE.',
        'Keep the selection otherwise unchanged except for the instruction.',
        'Do NOT create a project, other files, tests, servers, or a directory tree.',
        'Do NOT use markdown fences.',
        'Do NOT explain.',
        '',
        'Context before selection:',
        before.slice(-MOST_CONTEXT),
        '',
        'SELECTED CODE TO REPLACE:',
        selected,
        '',
        'Context after selection:',
      ]
    : [
        'QAV INLINE EDIT — insert at cursor in an existing file.',
        ...about,
        'Return ONLY the code to insert.',
        'Do NOT create a project, other files, tests, or a directory tree.',
        'Do NOT use markdown fences.',
        'Do NOT explain.',
        '',
        'Context before cursor:',
        before.slice(-MOST_CONTEXT),
        '',
        'Context after cursor:',
      ];
  return [...lines, after.slice(0, MOST_CONTEXT)].join('\n');
}
