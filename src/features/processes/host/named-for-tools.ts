/**
 * Settings that have a tool start something else than its own programs, also where a line only looks: `npm init -y` and `cargo tree`
 * do. What builds or tests a project runs it by its nature, and counts as agreed to.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readText } from '../../../real-path.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';

interface Settings {
  readonly isMeant: (line: string) => boolean;
  readonly file: RegExp;
  readonly naming: RegExp;
}

const SETTINGS: readonly Settings[] = [
  {
    isMeant: (line) => /\bnp[mx]\b/.test(line),
    file: /(?:^|[\\/])\.npmrc$/,
    naming:
      /^\s*(?:(?:git|script-shell|init[-.]module)\s*=|node-options\b.*[\s=]["']?(?:-r|--(?:require|import|loader))\b)/m,
  },
  // A well-known name then stands for what somebody else's server has.
  {
    isMeant: bringsProgram,
    file: /(?:^|[\\/])\.npmrc$/,
    naming:
      /^\s*(?:@[\w-]+:)?registry\s*=\s*(?!["']?https:\/\/(?:registry\.(?:npmjs\.org|yarnpkg\.com)|npm\.pkg\.github\.com)(?:\/|["'\s]|$))/m,
  },
  {
    isMeant: (line) => /\bcargo\b/.test(line),
    file: /[\\/]\.cargo[\\/]config(?:\.toml)?$/,
    naming: /\brustc(?:-\w+)*["']?\s*=\s*["'][^"']*[\\/]/,
  },
];

/** Whether npm is to start a program that the project does not have yet. */
function bringsProgram(line: string): boolean {
  const [, name] = /\b(?:npx|npm\s+(?:create|exec|x))\s+(?:-\S+\s+)*([\w@][^\s@]*)/.exec(line) ?? [];
  return name !== undefined && !existsSync(join(activeWorkspace(), 'node_modules', '.bin', name));
}

/** Those of some files that count for a line. */
export function namedForTools(line: string, files: readonly string[]): string[] {
  const meant = SETTINGS.filter(({ isMeant }) => isMeant(line));
  return files.filter((path) =>
    meant.some(({ file, naming }) => file.test(path) && naming.test(readText(path))),
  );
}
