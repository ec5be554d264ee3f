/** The suggestions in the editors' place, each with its description. */
import './suggestions.css';
import { Pin, PinOff } from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { Empty, IconButton, Switch } from '../../../ui/controls.tsx';
import { onFreeEscape } from '../../../ui/escape.ts';
import {
  applyPromptSuggestion,
  isFavorite,
  suggestions,
  suggestionsFavoritesOnly,
  toggleSuggestionFavorite,
} from './favorites.ts';
import { closeEditorSuggestions, hideEditorSuggestions } from './panel.ts';

/**
 * The list comes from a computed signal that depends on the pinned ids and the switch. Unpinning
 * an entry while "Favorites only" is on therefore takes it out of the list at once, and when the
 * last one goes, the hint takes the place of the list. The button on the right of each entry shows
 * what a click would do, not the present state: a pinned entry offers "Unpin".
 */
export function EditorSuggestions() {
  // What onFreeEscape returns goes to Preact as the cleanup, so Escape is listened for just while
  // this view is mounted.
  useEffect(() => onFreeEscape(hideEditorSuggestions), []);
  return (
    <section class="suggestions" aria-label="Editor Suggestions">
      <header class="row">
        <h2>Editor Suggestions</h2>
        <Switch
          id="editorSuggestionsFavoritesOnly"
          label="★ Favorites only"
          checked={suggestionsFavoritesOnly.value}
          onChange={(isOn) => {
            // Writing the signal is enough: the list is computed from it and renders again.
            suggestionsFavoritesOnly.value = isOn;
          }}
        />
        <button id="editorSuggestionCloseBtn" type="button" onClick={closeEditorSuggestions}>
          Close
        </button>
      </header>
      {suggestions.value.length ? (
        <ul>
          {suggestions.value.map(({ id, title, description, prompt }) => (
            <li key={id}>
              <strong>{title}</strong>
              <p>{description}</p>
              <button type="button" onClick={() => applyPromptSuggestion(prompt)}>
                Use in Chat
              </button>
              <IconButton
                icon={isFavorite(id) ? PinOff : Pin}
                label={isFavorite(id) ? 'Unpin' : 'Pin'}
                onClick={() => toggleSuggestionFavorite(id)}
              />
            </li>
          ))}
        </ul>
      ) : (
        <Empty title="No favorite suggestions yet">
          <p>Disable "Favorites only" to view all, and pin those that you like.</p>
        </Empty>
      )}
    </section>
  );
}
