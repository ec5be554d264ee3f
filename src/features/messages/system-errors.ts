/** What the system's error codes mean for the person, and what to do about them. */

const notAllowed = (name: string) =>
  `You are not allowed to use "${name}". Change its permissions, or those of its folder, and try again.`;

const FILE_ERRORS: Readonly<Record<string, (name: string) => string>> = {
  ENOENT: (name) => `"${name}" no longer exists.`,
  ENOTDIR: (name) => `"${name}" cannot be reached: part of its path is a file.`,
  EACCES: notAllowed,
  EPERM: notAllowed,
  EROFS: (name) => `"${name}" is on a disk that can only be read.`,
  ENOSPC: () => 'The disk is full. Free some space and try again.',
  EDQUOT: () => 'Your disk quota is used up. Free some space and try again.',
  EBUSY: (name) => `"${name}" is in use by another program. Close it there and try again.`,
  EEXIST: () => 'A file stands where a folder is needed. Choose another name.',
  ENOTEMPTY: (name) => `"${name}" is not empty.`,
  EISDIR: (name) => `"${name}" is a folder.`,
  EMFILE: () => 'Too many files are open. Close some programs and try again.',
  ENAMETOOLONG: () => 'That name is too long. Choose a shorter one.',
  ELOOP: (name) => `"${name}" is a link that leads back to itself.`,
};

/** For a file operation that failed with `code`; undefined when the code says nothing of a file. */
export const describeFileError = (code: string, name: string): string | undefined =>
  FILE_ERRORS[code]?.(name);

/** The page's code loads piece by piece; a piece is missing when the program was replaced while the window was open. */
export const CODE_NOT_LOADED =
  'Part of this window could not be loaded. Close it and open it again: what you have typed is kept.';

/** Puts what Node.js and the browser engine say of a failure into words; other text stays as it is. */
export const explainSystemErrors = (text: string): string =>
  text
    .replace(/^(?:Failed to fetch dynamically imported module|Unable to preload CSS)\b.*$/, CODE_NOT_LOADED)
    .replace(
      /\blisten EADDRINUSE: .*?(\d+)$/,
      (_, port) => `Port ${port} is in use by another program. End that one or choose another port.`,
    )
    .replace(/\bspawn (.+?) ENOENT\b/, (_, program) => `"${baseOf(program)}" was not found on this computer.`)
    .replace(/\b(E[A-Z]+): [a-z][^,']*, [a-z]+(?: '(.+?)'(?: -> '.+')?)?$/, (_, code, path) => {
      const reason = FILE_ERRORS[code];
      // Where no file is named, only a reason that needs no name makes a sentence.
      const isSentence = reason && (path || reason.length === 0);
      return isSentence ? reason(baseOf(path ?? '')) : 'The system could not do it. Try again.';
    });

const baseOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;
