/** Starters and words that are offered while one types; the starters stand in `snippets.txt`, one after the other. */
import text from './snippets.txt?raw';

export interface Snippet {
  /** What one types for it. */
  readonly prefix: string;
  readonly label: string;
  /** The language, or what else it is for. */
  readonly detail: string;
  /** In the editor's snippet syntax. */
  readonly body: string;
}

export const PACKS: ReadonlyMap<string, readonly Snippet[]> = readPacks(text);

function readPacks(text: string): Map<string, Snippet[]> {
  const packs = new Map<string, Snippet[]>();
  for (const entry of text.split(/^=== /m).slice(1)) {
    const [head = ''] = entry.split('\n', 1);
    const [language = '', prefix = '', label = '', detail = ''] = head.split(' | ');
    const body = entry.slice(head.length + 1).replace(/\n$/, '');
    packs.set(language, [...(packs.get(language) ?? []), { prefix, label, detail, body }]);
  }
  return packs;
}

const words = (text: string): readonly string[] => text.split(', ');

const javascript = words(
  'console.log, console.error, JSON.stringify, JSON.parse, querySelector, querySelectorAll, map, filter, reduce, forEach, ' +
    'useState, useEffect, useMemo, useCallback, useRef, export default, module.exports, require',
);

/**
 * None for pages and style sheets: the component knows their attributes and properties, and writes what follows, too. It also
 * knows all that scripts find everywhere.
 */
export const KEYWORD_PACKS: ReadonlyMap<string, readonly string[]> = new Map([
  ['javascript', javascript],
  ['typescript', javascript],
  [
    'python',
    words(
      'print, len, range, enumerate, zip, dict, list, self, return, yield, async def, await, try, except, ' +
        'with open, json.loads, json.dumps, requests.get',
    ),
  ],
  [
    'java',
    words(
      'System.out.println, public static void main, private, protected, ArrayList, HashMap, Optional, ' +
        'Objects.requireNonNull, override, throws, try, catch, finally, return',
    ),
  ],
  [
    'php',
    words(
      'echo, print_r, var_dump, isset, empty, count, array_map, array_filter, json_encode, json_decode, ' +
        'Route::get, Route::post, return view, auth()->user',
    ),
  ],
]);
