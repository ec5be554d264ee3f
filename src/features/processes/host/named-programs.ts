/**
 * Files by which a folder has other programs start than a person or their shell has named. What builds or tests a project runs it by
 * its nature, and counts as agreed to.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readText } from '../../../real-path.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { isNaming, type Naming, VERSION_FILES } from '../version-files.ts';
import { startFiles } from './start-files.ts';

interface Meant extends Naming {
  /** Whether it counts for a line; without it always. */
  readonly isMeant?: (line: string) => boolean;
}

/** For a shell that opens: most start nothing of a folder by that, and which does, the person's own files say. */
const asOpened =
  (said = /^/) =>
  (line: string) =>
    !line && said.test(startFiles());

const NAMINGS: readonly Meant[] = [
  ...VERSION_FILES,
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
  return files.filter((path) => meant.some((naming) => isNaming(naming, path, () => readText(path))));
}
