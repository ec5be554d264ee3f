/**
 * Puts names and data into the files of a pack. `{{plant}}` stands for a text. In quotes it is a literal of the
 * file's language: a string, or data as JSON where the value is an object. A part between `<!-- if frame -->`,
 * `<!-- else -->` and `<!-- end -->` depends on whether there is such a value.
 */
import type { JsonObject } from '../../json.ts';
import { escapeMarkup } from '../../text.ts';

export type Values = Readonly<Record<string, string | JsonObject | null>>;

export function fill(path: string, text: string, values: Values): string {
  const isMarkup = /\.(html|xml)$/.test(path);
  const shown = text.replace(CHOICE, (_, name: string, yes: string, no: string) => (values[name] ? yes : no));
  return shown.replace(/(["']?)\{\{(\w+)\}\}\1/g, (_, quote: string, name: string) => {
    const value = values[name] ?? null;
    if (quote && !isMarkup) return JSON.stringify(value, null, 2);
    const words = typeof value === 'string' ? value : '';
    return quote + (isMarkup ? escapeMarkup(words) : words) + quote;
  });
}

const CHOICE = /[ \t]*<!-- if (\w+) -->\n([\s\S]*?)[ \t]*<!-- else -->\n([\s\S]*?)[ \t]*<!-- end -->\n/g;
