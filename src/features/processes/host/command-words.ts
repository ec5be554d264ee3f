/** What a command line speaks of: whatever in it may be a path or a program. */
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../json.ts';
import { readText } from '../../../real-path.ts';

/** With the lines that stand behind the names of a project's scripts in `folder`. */
export function wordsInCommand(parts: readonly string[], folder: string): string[] {
  const { scripts } = recordOf(parseJson(readText(join(folder, 'package.json'))));
  const lines = recordOf(scripts);
  const words = new Set<string>();
  const add = (part: string): void => {
    for (const word of [part, ...part.split(/[\s"'`=,;:&|()<>]+/)]) {
      if (!word || word.startsWith('-') || words.has(word)) continue;
      words.add(word);
      for (const name of [`pre${word}`, word, `post${word}`]) {
        if (Object.hasOwn(lines, name)) add(String(lines[name]));
      }
    }
  };
  for (const part of parts) add(part);
  return [...words];
}
