/** The editors' options that follow the user's preferences. */
import { computed, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';

const editorPreferences = signal({
  fontSize: 13,
  tabSize: 2,
  wordWrap: 'off',
  alwaysShowHorizontalScrollbar: true,
});

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

export const preferenceOptions = computed((): Monaco.editor.IEditorOptions & { tabSize: number } => {
  const { fontSize, tabSize, wordWrap, alwaysShowHorizontalScrollbar } = editorPreferences.value;
  const size = clamp(fontSize || 13, 10, 24);
  return {
    fontFamily: getComputedStyle(document.documentElement).getPropertyValue('--mono'),
    fontSize: size,
    lineHeight: Math.round(size * 1.6),
    tabSize: clamp(tabSize || 2, 2, 8),
    wordWrap: wordWrap === 'on' ? 'on' : 'off',
    scrollbar: {
      vertical: 'visible',
      horizontal: alwaysShowHorizontalScrollbar === false ? 'auto' : 'visible',
      verticalScrollbarSize: 12,
      horizontalScrollbarSize: 12,
      alwaysConsumeMouseWheel: false,
    },
  };
});
