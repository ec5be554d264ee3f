/** The suggestions for the file on show, and which of them the person has pinned: for all folders and windows. */
import { computed } from '@preact/signals';
import { storedSwitch } from '../../../ui/storage.ts';
import { isText, openStoredList } from '../../../ui/stored-list.ts';
import { openComposer, promptText } from '../../composer/page/composer.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { buildSuggestionItems } from '../suggestions.ts';

const favorites = openStoredList('kuv_ide_ai_suggestion_favorites', isText);
export const suggestionsFavoritesOnly = storedSwitch('kuv_ide_ai_suggestion_favorites_only', false);

export const isFavorite = (id: string): boolean => favorites.now.value.includes(id);

export const toggleSuggestionFavorite = (id: string): void =>
  void favorites.change((now) => (now.includes(id) ? now.filter((other) => other !== id) : [...now, id]));

export const suggestions = computed(() => {
  const document = currentDocument.value;
  const subject = document && { name: document.name, language: document.language };
  const all = buildSuggestionItems(subject, favorites.now.value);
  return suggestionsFavoritesOnly.value ? all.filter(({ id }) => isFavorite(id)) : all;
});

let applied = '';

/** Puts a suggestion into the prompt box, in the place of an earlier one. What the person has written there stays. */
export function applyPromptSuggestion(prompt: string): void {
  const written = promptText.peek().trim();
  promptText.value = written && written !== applied ? `${written}\n\n${prompt}` : prompt;
  applied = prompt;
  openComposer();
  showStatus('Suggestion applied to prompt');
}
