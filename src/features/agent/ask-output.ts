/** Prompts that another part of the workbench writes to ask about the output of a run or a debug session. */

/** Marks at the head of such a prompt; a reply may echo them. */
const SUCCESS = '[qav_ask_run_success]';
const FAILURE = '[qav_ask_run_failure]';
const DEBUG = '[qav_debug_mode]';

export function isAskQavRunPrompt(prompt: string): boolean {
  const text = prompt.toLowerCase();
  const has = (...parts: string[]) => parts.every((part) => text.includes(part));
  if (has(SUCCESS) || has(FAILURE)) return true;
  if (has(DEBUG, 'paused a debug session') || has(DEBUG, 'debug/run failure')) return true;
  return (
    has('qav ide', '[ask mode — read only]') ||
    has('qav ide', 'summarize this successful') ||
    has('qav ide', 'it failed', 'help me fix')
  );
}

/** Whether it is a failure that the prompt asks about. What was printed may speak of others. */
export function isAskQavRunFailurePrompt(prompt: string): boolean {
  const text = prompt.toLowerCase();
  if (text.includes(FAILURE)) return true;
  const [own = ''] = text.split('\noutput:\n');
  return !text.includes(SUCCESS) && isAskQavRunPrompt(prompt) && /failed|help me fix/.test(own);
}

/** What the chat shows in place of such a prompt; any other stays as it is. */
export function formatAskQavPromptForDisplay(prompt: string): string {
  if (!isAskQavRunPrompt(prompt)) return prompt.trim();
  const fieldOf = (name: string) => new RegExp(`^${name}:(.*)$`, 'im').exec(prompt)?.[1]?.trim() ?? '';
  const file = fieldOf('file') || fieldOf('target').split(/[\\/]/).at(-1);
  const about = file ? ` · ${file}` : '';
  const isDebug = prompt.toLowerCase().includes(DEBUG);
  const more = (text: string) => (text ? ` (${text})` : '');
  if (isAskQavRunFailurePrompt(prompt)) {
    const code = fieldOf('exit code');
    return `Ask QAV about this ${isDebug ? 'debug failure' : 'failed run'}${about}${more(code && `exit ${code}`)}`;
  }
  if (isDebug) return `Ask QAV about this debug pause${about}`;
  return `Ask QAV to summarize this successful run${about}${more(fieldOf('runtime'))}`;
}

const WHOLE_PROJECT = [
  /\b(?:new project|sample project|starter project|from scratch|scaffold|boilerplate)\b/,
  /\b(?:full.?stack|e-?commerce)\b.{0,40}?\b(?:app|project|website|store)\b/s,
  /\b(?:create|build|generate)\b.{0,40}?\b(?:entire|whole|complete)\b.{0,30}?\b(?:app|project|website|system)\b/s,
];

/** Whether the prompt asks for a whole project, which Debug mode does not take. */
export const isDebugScaffoldRequest = (prompt: string): boolean =>
  WHOLE_PROJECT.some((request) => request.test(prompt.toLowerCase()));
