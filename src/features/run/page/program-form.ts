/** What is to be run or debugged. */
import { openSavedForm, type SavedForm } from './saved-form.ts';

export interface Program {
  readonly name: string;
  readonly runtime: string;
  readonly targetPath: string;
  /** Separated by white space. */
  readonly args: string;
}

export const openProgramForm = (prefix: string, kind: string, noTarget: string): SavedForm<Program> =>
  openSavedForm({
    prefix,
    kind,
    most: 30,
    empty: { name: '', runtime: 'node', targetPath: '', args: '' },
    needs: ['targetPath', noTarget],
  });
