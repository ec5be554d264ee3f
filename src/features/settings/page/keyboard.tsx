/*
 * Draws the keyboard panel: a field for each changeable shortcut whose command is registered, and
 * a card about snippets. A pressed chord and typed text both end in the same change, which writes
 * to the shared settings draft. The fields read that draft while rendering, so they show a change
 * or a reset without state of their own.
 */
import type { TargetedKeyboardEvent } from 'preact';
import { CHANGEABLE_BINDINGS, chordOf, DEFAULT_KEYBINDINGS } from '../../preferences/chords.ts';
import { findCommand } from '../../workbench/page/commands.ts';
import { commandOf } from '../../workbench/page/keymap.ts';
import { Card, Row } from './card.tsx';
import { draft, editDraft, resetShortcuts } from './edit.ts';

export function KeyboardPane() {
  // Builds new objects rather than altering the old ones, and copies the other bindings so that
  // only this one changes. peek reads the draft without subscribing to it.
  const change = (name: string, chord: string) =>
    editDraft({ keybindings: { ...draft.peek().keybindings, [name]: chord } });
  /** A chord pressed in a field is written there; keys that edit text still do that. */
  const press = (name: string) => (event: TargetedKeyboardEvent<HTMLInputElement>) => {
    const chord = chordOf(event);
    // Select all, copy, paste, cut, undo and redo stay with the field. The pattern is anchored at
    // both ends, so a longer chord such as Ctrl+Shift+Z does not match it.
    if (!chord || /^Ctrl\+[ACVXZY]$/.test(chord)) return;
    // Otherwise the key would also do its usual work, and a character it typed would reach onInput
    // and replace the chord.
    event.preventDefault();
    change(name, chord);
  };
  return (
    <>
      <Card
        title="Shortcuts"
        about="Press the keys in a field, or type their names. An empty field takes the usual keys."
      >
        {CHANGEABLE_BINDINGS.filter(([name]) => findCommand(commandOf(name))).map(([name, label]) => (
          <Row key={name} label={label} id={`settingsKey-${name}`}>
            <input
              id={`settingsKey-${name}`}
              class="settings-chord"
              value={draft.value.keybindings[name]}
              placeholder={DEFAULT_KEYBINDINGS[name]}
              autocomplete="off"
              spellcheck={false}
              onKeyDown={press(name)}
              onInput={(event) => change(name, event.currentTarget.value)}
            />
          </Row>
        ))}
        <div class="settings-buttons">
          <button type="button" id="settingsResetShortcutsBtn" onClick={resetShortcuts}>
            Reset shortcuts
          </button>
        </div>
      </Card>
      <Card
        title="Snippets"
        about="Begin a word in a file and the editor offers what starts with it: Tab takes a snippet and leads on through its gaps."
      >
        {null}
      </Card>
    </>
  );
}
