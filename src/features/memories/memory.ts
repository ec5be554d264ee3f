/** Short facts about a project that the agent keeps across chats, and how a prompt asks for one to be kept. */

export interface Memory {
  readonly id: string;
  readonly text: string;
  /** In ms since the epoch. */
  readonly created_at: number;
  /** Who has saved it: "prompt", "settings", "command", or "user" when nobody said. */
  readonly source: string;
}

export const QAV_MEMORY_TEXT_MAX = 500;
const SHORTEST = 3;

const REMEMBER = '(?:please\\s+)?remember(?:\\s*:\\s*|\\s+)(?:(?:that|to)\\s+)?';

/** Each at the beginning of a line; the fact goes on to the very end of the prompt. */
const PATTERNS = [REMEMBER, 'always\\s+', 'from now on,?\\s+', 'note to (?:self|qav|agent):\\s*'].map(
  (opening) => new RegExp(`^[^\\S\\n]*${opening}([^]{${SHORTEST},400})(?![^])`, 'im'),
);

/** As a whole; a quoted word in a fact keeps its quotes. */
const QUOTED = /^(["'`]+)((?:(?!\1)[\s\S])*)\1$/;

/** The fact that the prompt asks to remember; empty for none. */
export function extractRememberFactFromPrompt(prompt: string): string {
  for (const pattern of PATTERNS) {
    const [, told = ''] = pattern.exec(prompt.trim()) ?? [];
    const fact = withoutRemember(told.trim().replace(QUOTED, '$2'))
      .replace(/\s+/g, ' ')
      .slice(0, QAV_MEMORY_TEXT_MAX);
    if (fact.length >= SHORTEST) return fact;
  }
  return '';
}

const LEADING = new RegExp(`^${REMEMBER}`, 'i');

/** "remember that we use yarn" says no more than "we use yarn". */
export const withoutRemember = (text: string): string => text.trim().replace(LEADING, '').trim();
