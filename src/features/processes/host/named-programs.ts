/**
 * Files by which a folder has other programs start than a person or their shell has named. What builds or tests a project runs it by
 * its nature, and counts as agreed to.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readText } from '../../../real-path.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { startFiles } from './start-files.ts';

interface Naming {
  readonly file: RegExp;
  /** What has to stand there; without it the name is enough. */
  readonly holding?: RegExp;
  /** Whether it counts for a line; without it always. */
  readonly isMeant?: (line: string) => boolean;
}

/** For a shell that opens: most start nothing of a folder by that, and which does, the person's own files say. */
const asOpened =
  (said = /^/) =>
  (line: string) =>
    !line && said.test(startFiles());

const NAMINGS: readonly Naming[] = [
  // A version that begins so leads to the folder's own programs, of whatever name: a "git" among them runs in the place of the
  // person's. Any of its signs may be written as a number.
  {
    file: /(?:^|\/)(?:\.?mise\b.*\.toml|\.tool-versions)$/i,
    holding: /(?<=^|["'\s])path:|\\(?:x|u00|U0{6})(?:70|61|74|68|3a)/i,
  },
  // These name one version, and any other path leads there, too.
  {
    file: /(?:^|\/)(?:rust-toolchain(?:\.toml)?|\.nvmrc|\.sdkmanrc|\.\w+-version)$/i,
    holding: /\\|\.\.\/|(?<=^|["'\s])(?:path:|\/\S)/,
  },
  // A prompt that shows the version of the project asks its own tools for that.
  { isMeant: asOpened(/spaceship/), file: /[\\/](?:mvnw|gradlew)$/ },
  // "export PATH=$PATH:$(yarn global bin)" asks the one that the folder names.
  {
    isMeant: asOpened(/(?:[$<]\(|`)\s*yarn\b|^\s*plugins=\([^)]*\byarn\b/m),
    file: /[\\/]\.yarnrc(?:\.yml)?$/,
    holding: /yarn-?path/i,
  },
  // "export PATH=$(npm config get prefix)/bin:$PATH"
  { isMeant: asOpened(/(?:[$<]\(|`)\s*npm\b/), file: /[\\/]\.npmrc$/, holding: /^\s*prefix\b/m },
  // Python takes these before all else where it looks for modules here, as with "PYTHONPATH=." or "python3 -m site".
  { isMeant: asOpened(), file: /[\\/](?:(?:site|user)customize|runpy|importlib)\.py$/ },
  // `npm init -y` and `cargo tree` only look, and start it all the same.
  {
    isMeant: (line) => /\bnp[mx]\b/.test(line),
    file: /[\\/]\.npmrc$/,
    holding:
      /^\s*(?:(?:git|script-shell|init[-.]module)\s*=|node-options\b.*[\s=]["']?(?:-r|--(?:require|import|loader))\b)/m,
  },
  {
    isMeant: (line) => /\bcargo\b/.test(line),
    file: /[\\/]\.cargo[\\/]config(?:\.toml)?$/,
    holding: /\brustc(?:-\w+)*["']?\s*=\s*["'][^"']*[\\/]/,
  },
  // A well-known name then stands for what somebody else's server has.
  {
    isMeant: bringsProgram,
    file: /[\\/]\.npmrc$/,
    holding:
      /^\s*(?:@[\w-]+:)?registry\s*=\s*(?!["']?https:\/\/(?:registry\.(?:npmjs\.org|yarnpkg\.com)|npm\.pkg\.github\.com)(?:\/|["'\s]|$))/m,
  },
];

/** Whether npm is to start a program that the project does not have yet. */
function bringsProgram(line: string): boolean {
  const [, name] = /\b(?:npx|npm\s+(?:create|exec|x))\s+(?:-\S+\s+)*([\w@][^\s@]*)/.exec(line) ?? [];
  return name !== undefined && !existsSync(join(activeWorkspace(), 'node_modules', '.bin', name));
}

/** Of some files, by their whole paths, those that count for a line; an empty one stands for a shell that opens. */
export function namingPrograms(files: readonly string[], line?: string): string[] {
  const meant = NAMINGS.filter(({ isMeant }) => !isMeant || (line !== undefined && isMeant(line)));
  return files.filter((path) =>
    meant.some(({ file, holding }) => file.test(path) && (!holding || holds(path, holding))),
  );
}

/** In some of them a backslash goes on in the next line. */
function holds(path: string, words: RegExp): boolean {
  const text = readText(path);
  return words.test(text) || words.test(text.replace(/\\\s+/g, ''));
}
