import { openOwnFolder } from './own-folder.ts';

const compiled = openOwnFolder('python');

/**
 * For the environment of Python. What it has compiled it runs in the place of the text beside it, whatever that says, and such files
 * may come along with a folder: so it looks for none there, and leaves none. What it leaves elsewhere spares the next run the
 * time, also where the person wants no such files beside their own.
 */
export const withOwnCompiled = (): Record<string, string> => ({
  PYTHONPYCACHEPREFIX: compiled(),
  PYTHONDONTWRITEBYTECODE: '',
});
