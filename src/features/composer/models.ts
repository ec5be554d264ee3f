/** The language models that the user can choose from, and how their ids are written. */

export interface ModelOption {
  /** As a request names it: "auto", a bare id, or provider, colon and the provider's id. */
  readonly id: string;
  readonly label: string;
}

export const AUTO_MODEL = 'auto';

export const MODEL_OPTIONS: readonly ModelOption[] = [
  { id: AUTO_MODEL, label: 'Auto' },
  { id: 'gemini-3.7-flash', label: 'Gemini 3.7 Flash' },
  { id: 'gemini-3.6-flash', label: 'Gemini 3.6 Flash' },
  { id: 'gemini-3.5-flash', label: 'Gemini 3.5 Flash' },
  { id: 'gemini-3.1-pro-preview', label: 'Gemini 3.1 Pro' },
  { id: 'gemini-2.5-pro', label: 'Gemini 2.5 Pro' },
  { id: 'groq:llama-3.3-70b-versatile', label: 'Groq Llama 3.3 70B' },
  { id: 'mistral:codestral-latest', label: 'Mistral Codestral' },
  { id: 'openrouter:cohere/north-mini-code:free', label: 'OpenRouter (free)' },
];

/** Ids of earlier versions, still read and never offered. */
const AI_MODEL_LEGACY_ALIASES: ReadonlyMap<string, string> = new Map([
  ['gemini3_flash', 'gemini-3.7-flash'],
  ['flash', 'gemini-3.7-flash'],
  ['gemini3_pro', 'gemini-3.1-pro-preview'],
  ['pro', 'gemini-2.5-pro'],
]);

export const canonicalizeAiModelId = (id: string): string =>
  AI_MODEL_LEGACY_ALIASES.get(id.trim()) ?? id.trim();

/** The offered model that a stored choice stands for; "auto" for one that is no longer offered. */
export function readModel(stored: string | null): string {
  const id = canonicalizeAiModelId(stored ?? '');
  return MODEL_OPTIONS.some((option) => option.id === id) ? id : AUTO_MODEL;
}
