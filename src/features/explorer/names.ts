/** What a file or folder may be called. */

export interface NewName {
  readonly kind: 'file' | 'folder';
  /** A new entry may name folders on the way; a rename stays in its folder. */
  readonly mode: 'create' | 'rename';
}

const RESERVED = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

/** What is wrong with a name, in words for the user; empty when it will do. */
export function validateEntryNameValue(value: string, { kind, mode }: NewName): string {
  const name = value.trim().replaceAll('\\', '/');
  const pieces = name.split('/').filter(Boolean);
  const rules: readonly (readonly [boolean, string])[] = [
    [!name, 'Name is required.'],
    [name.includes('\0'), 'Name cannot contain null characters.'],
    [name === '.' || name === '..', 'Name cannot be . or ..'],
    [/^(\/|[a-z]:\/)/i.test(name), 'Use a name relative to this folder, not an absolute path.'],
    [mode === 'rename' && name.includes('/'), 'Name cannot contain / or \\.'],
    [kind === 'file' && name.endsWith('/'), 'File name cannot end with /.'],
    [pieces.length === 0, 'Name is required.'],
    [pieces.some((piece) => piece === '.' || piece === '..'), 'Path cannot include . or .. segments.'],
    [pieces.some((piece) => RESERVED.test(piece)), 'That reserved name is not allowed.'],
  ];
  return rules.find(([isBroken]) => isBroken)?.[1] ?? '';
}

/** Length of a file's name without its extension: "notes" of "notes.txt", all of ".env". */
export const stemLength = (name: string): number => name.replace(/(?<=.)\.[^.]*$/, '').length;

/** The name that a file was given. Who types all of it before the ending that was left means no second one. */
export function newNameOf(typed: string, oldName: string): string {
  const ending = oldName.slice(stemLength(oldName));
  const isTwice = ending !== '' && typed.endsWith(ending + ending) && !oldName.endsWith(ending + ending);
  return isTwice ? typed.slice(0, -ending.length) : typed;
}
