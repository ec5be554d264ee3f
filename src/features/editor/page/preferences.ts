/** The editors' options that follow the user's preferences. */
import { computed } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { settings } from '../../preferences/page/settings.ts';
import { FONT_SIZE, TAB_SIZE, within } from '../../preferences/settings.ts';

/**
 * A reader of this signal gets a new options object after the settings change; `--mono` is read
 * from the page's style only during such a run, so a change of that style alone brings none.
 */
export const preferenceOptions = computed((): Monaco.editor.IEditorOptions & { tabSize: number } => {
  const { fontSize, tabSize, wordWrap, alwaysShowHorizontalScrollbar } = settings.value.editorPreferences;
  // Font size and line height both come from this value: 14 gives Math.round(22.4), a line height
  // of 22.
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
