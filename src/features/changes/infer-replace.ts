/** Reads a prompt that is nothing but an exact replacement, "replace 'Closed' with 'Open'", as that edit of a file. */
import type { FileActionRecord } from './actions.ts';

const TEXT = `(?:"([^"\\n]+)"|'([^'\\n]+)'|“([^”\\n]+)”|\`([^\`\\n]+)\`|([\\w-]+))`;
const REPLACEMENT = new RegExp(
  `^(?:please )?(?:replace|change|rename)(?: all)? ${TEXT} (?:to|with|by) ${TEXT}(?: in [\\w./\\\\-]+)?(?: please)?[.!]?$`,
  'i',
);

/** Null when the prompt says anything else, or the file does not hold the text. */
export function replacementIn(prompt: string, source: string, file: string): FileActionRecord | null {
  const found = REPLACEMENT.exec(prompt.trim()) ?? [];
  const [before, after] = [found.slice(1, 6), found.slice(6)].map((texts) => texts.find(Boolean));
  if (!before || !after || !file) return null;
  // "Change total to 1" speaks of its value, and so does "change title to Shop" where that is a tag or a key.
  const isName = /^(?:please )?change/i.test(prompt.trim()) && isKeyIn(source, before);
  if (found[5] && (isName || (/^\d/.test(after) && !/^\d/.test(before)))) return null;
  // A single word is no part of a longer one.
  const text = new RegExp(
    found[5] ? `(?<![\\w-])${before}(?![\\w-])` : before.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'),
    'g',
  );
  const edits = source.split(/\r?\n/).flatMap((line, index) => {
    const new_text = line.replace(text, () => after);
    const place = { start_line: index + 1, end_line: index + 1 };
    return new_text === line ? [] : { range: place, new_text };
  });
  return edits.length ? { type: 'apply_edit', path: file, edits, meta: { inferred: true } } : null;
}

const isKeyIn = (source: string, word: string): boolean =>
  new RegExp(`<${word}\\b|\\b${word}["']?\\s*[:=]`).test(source);
