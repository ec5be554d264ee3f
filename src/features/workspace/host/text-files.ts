/** Which files of the open folder are looked through for text: by search and replace, and for the agent. */
import { extname } from 'node:path';
import { activePlace } from './active.ts';
import { type FilePaths, PACKAGES_FOLDER } from './folder-files.ts';
import { openFiles } from './open-files.ts';

/** Folders that programs fill. */
export const IDE_WORKSPACE_SKIP_DIRS: ReadonlySet<string> = new Set([
  PACKAGES_FOLDER,
  'node_modules',
  'vendor',
  '.git',
  'dist',
  'build',
  'coverage',
  '.svn',
  'bower_components',
  '__pycache__',
  '.cache',
  'tmp',
  'temp',
  'cache',
  'out',
  '.next',
  '.kuv_ide',
]);

const NO_TEXT = new Set(
  '.png .jpg .jpeg .gif .webp .ico .pdf .zip .gz .tar .mp4 .mov .avi .webm .woff .woff2 .ttf .eot .exe .dll .so'.split(
    ' ',
  ),
);

/** By its name alone. */
const isTextLikeFile = (name: string): boolean => !NO_TEXT.has(extname(name).toLowerCase());

/**
 * The files below a folder that may hold text. Hidden names, environment files among them, are left out; so are links:
 * what they lead to is there by itself.
 */
export async function collectFilesForSearch(folder: string): Promise<FilePaths> {
  activePlace();
  return openFiles().files(
    folder,
    (name, isDirectory) =>
      !name.startsWith('.') && (isDirectory ? !IDE_WORKSPACE_SKIP_DIRS.has(name) : isTextLikeFile(name)),
  );
}
