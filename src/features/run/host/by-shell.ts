/**
 * What a shell starts of the folder in which it opens, though nobody has entered anything there: with its start files, or for its
 * prompt. Most start none of it: which does, the person's own files say.
 */
import { basename } from 'node:path';
import { readText } from '../../../real-path.ts';
import { startFiles } from '../../processes/host/start-files.ts';
import { everythingThere } from '../../workspace/host/open-files.ts';

interface Habit {
  /** In the start files. */
  readonly said?: RegExp;
  /** Names of files. */
  readonly starts: RegExp;
  /** What has to stand in them. */
  readonly holding?: RegExp;
}

const HABITS: readonly Habit[] = [
  // A prompt that shows the version of the project asks its own tools for that.
  { said: /spaceship/, starts: /^(?:mvnw|gradlew)$/ },
  // "export PATH=$PATH:$(yarn global bin)" asks the one that the folder names.
  {
    said: /(?:[$<]\(|`)\s*yarn\b|^\s*plugins=\([^)]*\byarn\b/m,
    starts: /^\.yarnrc(?:\.yml)?$/,
    holding: /yarn-?path/i,
  },
  // "export PATH=$(npm config get prefix)/bin:$PATH"
  { said: /(?:[$<]\(|`)\s*npm\b/, starts: /^\.npmrc$/, holding: /^\s*prefix\b/m },
  // Python takes these before all else where it looks for modules here, as with "PYTHONPATH=." or "python3 -m site".
  { starts: /^(?:(?:site|user)customize|runpy|importlib)\.py$/ },
];

export async function startedByShell(): Promise<string[]> {
  const text = startFiles();
  const habits = HABITS.filter(({ said }) => !said || said.test(text));
  const isStarted = (path: string) =>
    habits.some(
      ({ starts, holding }) => starts.test(basename(path)) && (!holding || holding.test(readText(path))),
    );
  const all = await everythingThere();
  return all.flatMap(({ fullPath, isDirectory }) => (!isDirectory && isStarted(fullPath) ? fullPath : []));
}
