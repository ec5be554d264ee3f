/** The component's search in one file, of which its types tell nothing. */
import type * as Monaco from 'monaco-editor/editor.js';

interface Wanted {
  readonly searchString: string;
  readonly replaceString: string;
  readonly matchCase: boolean;
  readonly wholeWord: boolean;
}

/**
 * Written by hand, so the compiler cannot compare it with the component: a member renamed there
 * fails only at run time.
 */
interface Search extends Monaco.editor.IEditorContribution {
  isFindInputFocused(): boolean;
  getState(): Wanted & {
    readonly isRevealed: boolean;
    change(wanted: Partial<Wanted>, movesCursor: boolean): void;
    onFindReplaceStateChange(hear: (changed: { readonly isRevealed: boolean }) => void): Monaco.IDisposable;
  };
}

/**
 * The `!` checks nothing: the editor must have been created with its find contribution registered.
 */
export const searchOf = (editor: Monaco.editor.ICodeEditor): Search =>
  editor.getContribution<Search>('editor.contrib.findController')!;
