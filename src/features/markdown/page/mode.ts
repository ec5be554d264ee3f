/** Which Markdown files show as they read instead of as they are written. It is chosen per file, for the page's life. */
import { computed, signal } from '@preact/signals';
import { activeDocument, type OpenDocument } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { isMarkdownPath } from '../markdown.ts';

export type Mode = 'preview' | 'markdown';

const inPreview = signal<ReadonlySet<string>>(new Set());
const keyOf = ({ path }: OpenDocument) => path.replaceAll('\\', '/').toLowerCase();

/** The document in the primary pane, if it is Markdown. */
export const activeMarkdown = computed(() => {
  const document = activeDocument.value;
  return document && isMarkdownPath(document.path) ? document : undefined;
});

export const activeMode = computed<Mode>(() =>
  activeMarkdown.value && inPreview.value.has(keyOf(activeMarkdown.value)) ? 'preview' : 'markdown',
);

/** While two texts of the file wait for a choice, those show. */
export const isPreviewOpen = computed(() => activeMode.value === 'preview' && !activeMarkdown.value?.rival);

export function setMode(mode: Mode, document = activeMarkdown.peek()): void {
  if (!document) return showStatus('Open a .md file to use Markdown preview');
  const others = [...inPreview.peek()].filter((key) => key !== keyOf(document));
  inPreview.value = new Set(mode === 'preview' ? [...others, keyOf(document)] : others);
}

export function toggle(): void {
  if (!activeMarkdown.peek()) return showStatus('Open a .md file to toggle Markdown preview');
  setMode(activeMode.peek() === 'preview' ? 'markdown' : 'preview');
}
