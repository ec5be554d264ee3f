/**
 * What the editor component has, and its types leave out. The files beside this one hold on to it: look here first when the
 * component gets a new version.
 */
import type * as Monaco from 'monaco-editor/editor.js';

export type CodeEditor = Monaco.editor.IStandaloneCodeEditor;

/** An editor that tells what is typed. */
export interface Typed extends CodeEditor {
  onWillType(hear: (text: string) => void): void;
  onDidType(hear: (text: string) => void): void;
}

/** A text in it. */
export interface Model extends Monaco.editor.ITextModel {
  readonly bracketPairs: {
    getBracketPairsInRange(range: Monaco.IRange): {
      toArray(): {
        readonly openingBracketRange: Monaco.IRange;
        readonly closingBracketRange?: Monaco.IRange;
      }[];
    };
  };
  readonly tokenization: Record<'tokenizeIfCheap' | 'forceTokenization', (line: number) => void>;
  isTooLargeForTokenization(): boolean;
}

interface Parts {
  /** Has a helper look for links, colours and confusing signs. */
  readonly unicodeHighlighter: {
    readonly _editorWorkerService: {
      _workerWithResources(texts: readonly Monaco.Uri[], isForced?: boolean): Promise<unknown>;
      canComputeUnicodeHighlights(text: Monaco.Uri): boolean;
    };
  };
  /** Offers corrections: Ctrl+. and the lamp both go through `update`. */
  readonly codeActionController: {
    update(state: { readonly type: number; readonly trigger?: { readonly type: number } }): Promise<void>;
  };
  /** Searches in one text. */
  readonly findController: {
    isFindInputFocused(): boolean;
    getState(): Wanted & {
      readonly isRevealed: boolean;
      readonly currentMatch: Monaco.Range | null;
      change(wanted: Partial<Wanted>, movesCursor: boolean): void;
      onFindReplaceStateChange(hear: (changed: { readonly isRevealed: boolean }) => void): Monaco.IDisposable;
    };
  };
  /** Draws a name as a link while Ctrl is held, if it has a text to show from where that leads. */
  readonly gotodefinitionatposition: {
    readonly previousPromise?: { cancel(): void } | null;
    readonly textModelResolverService: {
      createModelReference(address: Monaco.Uri): Promise<unknown>;
      createSyntheticDocument(text: string): Promise<unknown>;
    };
  };
  /** Leads from one mark to the next. */
  readonly markerController: {
    navigate(...how: unknown[]): Promise<void>;
    close(focusEditor: boolean): void;
  };
  /** Says something beside the cursor. */
  readonly messageController: {
    showMessage(text: string, place: Monaco.IPosition): void;
    closeMessage(): void;
  };
  readonly renameController: Renames;
  /** Lists what one may go on with. */
  readonly suggestController: {
    readonly model: { onDidTrigger(listener: () => void): Monaco.IDisposable };
    readonly widget: {
      readonly value: {
        showSuggestions(
          all: { readonly items: readonly Offered[] },
          at: number,
          isFrozen: boolean,
          isUnasked: boolean,
          isNoneChosen: boolean,
        ): void;
      };
    };
  };
}

export interface Offered {
  /** What it would take the place of. */
  readonly word: string;
  readonly textLabel: string;
  readonly completion: Monaco.languages.CompletionItem;
}

interface Wanted {
  readonly searchString: string;
  readonly replaceString: string;
  readonly matchCase: boolean;
  readonly wholeWord: boolean;
}

/** F2 and the menu both go through `run`. */
export interface Renames {
  run(): Promise<void>;
  readonly _renameWidget: Monaco.editor.IContentWidget & {
    _position: Monaco.IPosition;
    /** The new name; else whether the text gets the keyboard back. */
    getInput(
      where: Monaco.IRange,
      name: string,
      hasPreview: boolean,
      suggest: undefined,
      source: { readonly token: Monaco.CancellationToken; dispose(): void },
    ): Promise<{ readonly newName: string } | boolean>;
    cancelInput(takesKeyboard: boolean): void;
  };
  readonly _languageFeaturesService: {
    readonly renameProvider: {
      ordered(model: Monaco.editor.ITextModel): readonly Monaco.languages.RenameProvider[];
    };
  };
  readonly _bulkEditService: { readonly _modelService: Models };
}

export interface Models {
  getModel(file: Monaco.Uri): GroupingModel | null;
}

/** What is done with the same `group` is undone together, in whichever file one undoes it. */
type GroupingModel = Monaco.editor.ITextModel & {
  pushEditOperations(
    before: null,
    edits: Monaco.editor.IIdentifiedSingleEditOperation[],
    cursorAfter: () => null,
    group: { readonly id: string; nextOrder(): number },
  ): null;
};

type Part<Name extends keyof Parts> = Parts[Name] & Monaco.editor.IEditorContribution;

/** Null in an editor that goes without it, as some boxes of the component do. */
export const partOf = <Name extends keyof Parts>(
  editor: Monaco.editor.ICodeEditor,
  name: Name,
): Part<Name> | null => editor.getContribution<Part<Name>>(`editor.contrib.${name}`);

export const searchOf = (editor: Monaco.editor.ICodeEditor): Part<'findController'> =>
  partOf(editor, 'findController')!;
