/** The editor's colours, taken from the same tokens as the rest of the page, in the light and the dark look. */
import type * as Monaco from 'monaco-editor/editor.js';
import { theme, themeColors } from '../../../ui/theme.ts';

/** The signs in lists of names have the colours that these have in code. */
const signsOf = (kinds: string, colour: string): Record<string, string> =>
  Object.fromEntries(kinds.split(' ').map((kind) => [`symbolIcon.${kind}Foreground`, colour]));

/** Colour of the editor's parts by token of the style sheet; an empty one is clear. The component derives all others from these. */
const SURFACES: Readonly<Record<string, string>> = {
  'editor.background': 'sheet',
  'editor.foreground': 'text',
  'editorLineNumber.foreground': 'text-faint',
  'editorLineNumber.activeForeground': 'text',
  'editorCursor.foreground': 'accent',
  'editor.lineHighlightBackground': 'hover',
  'editor.selectionBackground': 'code-selection',
  'editor.inactiveSelectionBackground': 'selected',
  'editor.wordHighlightBackground': 'selected',
  'editor.wordHighlightStrongBackground': 'selected',
  'editor.findMatchBackground': 'code-match',
  'editor.findMatchHighlightBackground': 'selected',
  'editor.rangeHighlightBackground': 'hover',
  'editor.hoverHighlightBackground': 'selected',
  'editorLink.activeForeground': 'accent',
  'editorLightBulb.foreground': 'warn',
  'editorLightBulbAutoFix.foreground': 'info',
  'editorBracketHighlight.foreground1': 'text',
  'editorBracketHighlight.foreground2': 'text',
  'editorBracketHighlight.foreground3': 'text',
  'editorBracketHighlight.unexpectedBracket.foreground': 'bad',
  'editorBracketMatch.background': 'selected',
  'editorBracketMatch.border': 'line-strong',
  'editorIndentGuide.background1': 'line',
  'editorIndentGuide.activeBackground1': 'line-strong',
  'editorGhostText.foreground': 'text-faint',
  'editorError.foreground': 'bad',
  'editorWarning.foreground': 'warn',
  'editorInfo.foreground': 'info',
  'editorWidget.background': 'raised',
  'editorWidget.foreground': 'text',
  'editorWidget.border': 'line-strong',
  'editorWidget.resizeBorder': '',
  'editorHoverWidget.statusBarBackground': '',
  'editorSuggestWidget.focusHighlightForeground': 'accent',
  'list.hoverBackground': 'hover',
  'list.focusBackground': 'selected',
  'list.focusForeground': 'text',
  'list.highlightForeground': 'accent',
  'quickInputList.focusBackground': 'selected',
  'quickInputList.focusForeground': 'text',
  'menu.background': 'raised',
  'menu.foreground': 'text',
  'menu.selectionBackground': 'selected',
  'menu.selectionForeground': 'text',
  'menu.separatorBackground': 'line',
  'menu.border': 'line-strong',
  'peekView.border': 'accent',
  'peekViewTitle.background': 'raised',
  'peekViewTitleLabel.foreground': 'text',
  'peekViewTitleDescription.foreground': 'text-soft',
  'peekViewEditor.background': 'sheet',
  'peekViewEditor.matchHighlightBackground': 'code-match',
  'peekViewResult.background': 'panel',
  'peekViewResult.fileForeground': 'text',
  'peekViewResult.lineForeground': 'text-soft',
  'peekViewResult.matchHighlightBackground': 'code-match',
  'peekViewResult.selectionBackground': 'selected',
  'peekViewResult.selectionForeground': 'text',
  'editorMarkerNavigation.background': 'raised',
  'editorMarkerNavigationError.headerBackground': '',
  'editorMarkerNavigationWarning.headerBackground': '',
  'editorMarkerNavigationInfo.headerBackground': '',
  'inputValidation.errorBackground': 'raised',
  'inputValidation.errorForeground': 'text',
  'inputValidation.errorBorder': 'bad',
  'badge.background': 'selected',
  'badge.foreground': 'text',
  'textLink.foreground': 'accent',
  'textLink.activeForeground': 'accent',
  'input.background': 'sheet',
  'input.foreground': 'text',
  'input.border': 'line-field',
  'inputOption.activeBackground': 'selected',
  'inputOption.activeForeground': 'text',
  'inputOption.activeBorder': 'accent',
  focusBorder: 'accent',
  'scrollbar.shadow': '',
  'widget.shadow': 'code-shadow',
  'scrollbarSlider.background': 'line-strong',
  'scrollbarSlider.hoverBackground': 'code-slider',
  'scrollbarSlider.activeBackground': 'code-slider',
  ...signsOf('constructor function method', 'code-function'),
  ...signsOf('class enumerator event interface', 'code-type'),
  ...signsOf('enumeratorMember field variable', 'text-soft'),
  'editorOverviewRuler.border': '',
  'editorOverviewRuler.findMatchForeground': 'code-match',
  'editorOverviewRuler.errorForeground': 'bad',
};

/** Colour of code by what the word is. */
const SYNTAX: readonly (readonly [token: string, colour: string])[] = [
  ['', 'text'],
  ['comment', 'text-faint'],
  ['keyword', 'code-keyword'],
  ['string', 'code-string'],
  ['attribute.value', 'code-string'],
  ['regexp', 'code-number'],
  ['number', 'code-number'],
  ['constant', 'code-number'],
  ['type', 'code-type'],
  ['tag', 'code-keyword'],
  ['metatag', 'code-keyword'],
  ['attribute.name', 'code-type'],
  ['function', 'code-function'],
  ['predefined', 'code-function'],
  ['annotation', 'code-function'],
  ['variable', 'code-type'],
  ['string.key.json', 'code-type'],
  ['keyword.json', 'code-number'],
];

/** Follows the window's theme when called in an effect. */
export function applyEditorTheme(monaco: typeof Monaco): void {
  // The look is read afresh on each call, and it is read twice: here to pick the name, and below
  // as the base of the definition. Only "vs", the component's built-in light theme, counts as
  // light; any other value gets the dark name. As the value is also handed on unchanged as the
  // base, it must be one of the component's own base themes.
  const isLight = theme.value === 'vs';
  // One lookup gathers the tokens of both tables: the values of the surfaces and the second entry
  // of each syntax pair. Tokens such as "text" or "accent" are passed several times, which does no
  // harm, as the result is read by token name. A colour used below must come from one of these two
  // tables, or it would not have been asked for here.
  const colours = themeColors(...Object.values(SURFACES), ...SYNTAX.map(([, colour]) => colour));
  // Each look has a name of its own, so defining one leaves the other as it was. The component
  // takes only letters, digits and hyphens in a theme name and throws on others.
  const name = isLight ? 'quorvia-light' : 'quorvia-dark';
  // Each part goes through its token to a colour: "symbolIcon.classForeground" leads to
  // "code-type", and that to what the page has for it. A part whose lookup gives nothing becomes
  // fully transparent, while a word's rule is left without a foreground. Syntax colours lose their
  // first character, so "#1a2b3c" becomes "1a2b3c"; this counts on hex values with a leading "#".
  // With nothing inherited, the base's own syntax rules don't fill gaps. The longest matching
  // token wins: "keyword.json" takes "code-number", where other keywords take "code-keyword". In
  // the opacity only the last two digits matter: b3 is 179 of 255, about 70 percent.
  monaco.editor.defineTheme(name, {
    base: theme.value,
    inherit: false,
    colors: {
      ...Object.fromEntries(
        Object.entries(SURFACES).map(([part, colour]) => [part, colours[colour] || '#00000000']),
      ),
      // Names that nobody uses step back, and can still be read.
      'editorUnnecessaryCode.opacity': '#000000b3',
    },
    rules: [
      ...SYNTAX.map(([token, colour]) => ({ token, foreground: colours[colour]?.slice(1) })),
      { token: 'strong', fontStyle: 'bold' },
      { token: 'emphasis', fontStyle: 'italic' },
    ],
  });
  // This has to follow the definition, as the component falls back to its built-in light theme for
  // a name it doesn't know. The theme holds for all editors on the page at once, which is why no
  // single editor is passed in. Calling the function again under the same look replaces the
  // definition of that name, so changed token colours are taken up, too.
  monaco.editor.setTheme(name);
}
