/** The rule by which a project's name becomes the name of its folder. */

const DEFAULT_PROJECT_NAME = 'my-qav-project';

/** Empty when the name holds no letter or digit that a folder name keeps. */
export function cleanProjectName(name: string): string {
  return name
    .trim()
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-')
    .replace(/-+/g, '-')
    .replace(/^[._-]+|[._-]+$/g, '');
}

export const sanitizeProjectFolderName = (name: string): string =>
  cleanProjectName(name) || DEFAULT_PROJECT_NAME;

/** What a new project is called unless the user says otherwise: the day tells them apart. */
export function suggestedProjectName(day: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${DEFAULT_PROJECT_NAME}-${day.getFullYear()}${twoDigits(day.getMonth() + 1)}${twoDigits(day.getDate())}`;
}
