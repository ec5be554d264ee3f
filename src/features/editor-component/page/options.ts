/** How the editors are set: for all texts, as somebody prefers it, and for a language. */
import { computed } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { settings } from '../../preferences/page/settings.ts';
import { FONT_SIZE, TAB_SIZE, within } from '../../preferences/settings.ts';

const ALWAYS: Monaco.editor.IStandaloneEditorConstructionOptions = {
  model: null,
  automaticLayout: true,
  autoIndent: 'full',
  // Though it does not show, the component would look through all of the text for its headings, at every pause.
  minimap: { enabled: false, showMarkSectionHeaders: false, showRegionSectionHeaders: false },
  // With room for lines that stay above, each key in one of the first lines would move the text under the pointer.
  stickyScroll: { enabled: false },
  glyphMargin: true,
  // a double click on half of a text's last letter would take all of it, and the next key replace that
  doubleClickSelectsBlock: false,
  // those of the component, and what stands around words in a sentence
  wordSeparators:
    '`~!@#$%^&*()-=+[{]}\\|;:\'",.<>/?„“”«»–—…　、。，．・：；！？（）［］｛｝「」『』〈〉《》【】〜',
  lineNumbersMinChars: 3,
  renderFinalNewline: 'on',
  scrollBeyondLastColumn: 6,
  'semanticHighlighting.enabled': true,
  // 'on' would also take the Enter behind a word that stands there already
  acceptSuggestionOnEnter: 'smart',
  wordBasedSuggestions: 'off',
  fixedOverflowWidgets: true,
  // the 500 of the component end in the first third of an old style sheet
  colorDecoratorsLimit: 5000,
  unusualLineTerminators: 'off',
  // a tab that is dropped here by mistake would leave its path in the text
  dropIntoEditor: { enabled: false },
  // in a mail it would stand as a dark box
  copyWithSyntaxHighlighting: false,
  padding: { top: 10, bottom: 10 },
};

export const preferenceOptions = computed((): Monaco.editor.IEditorOptions & { tabSize: number } => {
  const { fontSize, tabSize, wordWrap, alwaysShowHorizontalScrollbar } = settings.value.editorPreferences;
  const size = within(FONT_SIZE, fontSize);
  return {
    fontFamily: getComputedStyle(document.documentElement).getPropertyValue('--mono'),
    fontSize: size,
    lineHeight: Math.round(size * 1.6),
    tabSize: within(TAB_SIZE, tabSize),
    wordWrap,
    scrollbar: {
      vertical: 'visible',
      horizontal: alwaysShowHorizontalScrollbar ? 'visible' : 'auto',
      verticalScrollbarSize: 10,
      verticalSliderSize: 6,
      horizontalScrollbarSize: 10,
      horizontalSliderSize: 6,
      alwaysConsumeMouseWheel: false,
    },
  };
});

export const usualOptions = (): Monaco.editor.IStandaloneEditorConstructionOptions => ({
  ...ALWAYS,
  ...preferenceOptions.peek(),
});

/** Those whose own services know the names in a file, and where one may stand. */
export const WITH_SERVICES: ReadonlySet<string> = new Set([
  'javascript',
  'typescript',
  'json',
  'html',
  'css',
  'scss',
  'less',
]);

/**
 * Signs of ordinary sentences, which no name in a program can hold, and a letter of Turkish names that one sees to be no "i":
 * they hide nothing.
 */
const PLAIN_SIGNS = '–‘’‚‛‹›´×‐‑‒−′ı';
/** Blanks at which no line ends: French has one before each colon. A program would stumble over them. */
const FIXED_BLANKS = '\u00a0\u202f\u2009';

export function optionsFor(language: string): Monaco.editor.IEditorOptions {
  // Elsewhere only common words are offered: Enter ends the line until one of them has been chosen.
  const hasServices = WITH_SERVICES.has(language);
  const isProse = /^(markdown|latex|plaintext)$/.test(language);
  const allowed = isProse ? PLAIN_SIGNS + FIXED_BLANKS : PLAIN_SIGNS;
  return {
    unicodeHighlight: { allowedCharacters: Object.fromEntries([...allowed].map((sign) => [sign, true])) },
    // Paragraphs are one line each there. In others a line that wraps hides its columns.
    wordWrapOverride1: /^(markdown|latex)$/.test(language) ? 'on' : 'inherit',
    suggest: { selectionMode: hasServices ? 'always' : 'never' },
    // Who writes sentences moves in them: a list that comes by itself would take the arrows.
    quickSuggestions: { other: !isProse, comments: false, strings: hasServices },
    // Languages without blanks have words, too: else Ctrl+Backspace takes a whole sentence. In code "a.b" would be one.
    wordSegmenterLocales: isProse ? ['en'] : [],
    // There it separates columns, and nobody has seen the word that it would put in the place of theirs.
    tabCompletion: isProse ? 'off' : 'on',
    // Of "(p<0.05)" the signs that close by themselves would stay behind.
    autoClosingBrackets: isProse ? 'never' : 'languageDefined',
  };
}
