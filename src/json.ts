/** Reading JSON that others wrote: a file, a service, a model. */

export type JsonObject = Readonly<Record<string, unknown>>;

export const isJsonObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The value itself, or an empty object in place of anything else. */
export const recordOf = (value: unknown): JsonObject => (isJsonObject(value) ? value : {});

/** Undefined for what is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Null for what is no JSON, or no object. */
export function parseObject(text: string): JsonObject | null {
  const value = parseJson(text);
  return isJsonObject(value) ? value : null;
}

/** Text as it stands, numbers as text, nothing for the rest. */
export const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** The same without space around it. */
export const wordsOf = (value: unknown): string => textOf(value).trim();
