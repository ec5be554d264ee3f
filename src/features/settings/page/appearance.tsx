/*
 * Shows the theme and the editor's fields in the settings dialog, filled from the draft and not
 * from the settings in force. A change is merged into the draft's editor preferences and waits
 * there for saveDraft. Sizes stay the text of their fields until readDraft turns them into numbers
 * within the limits.
 */
import type { TargetedMouseEvent } from 'preact';
import { Switch } from '../../../ui/controls.tsx';
import { FONT_SIZE, TAB_SIZE } from '../../preferences/settings.ts';
import type { Draft } from '../draft.ts';
import { Card, Row } from './card.tsx';
import { draft, editDraft } from './edit.ts';

/** What one types takes the place of the number, wherever in its field one has clicked. */
const takeWhole = ({ currentTarget }: TargetedMouseEvent<HTMLInputElement>) => currentTarget.select();

/**
 * Label, element id, draft field and limits. `as const` keeps the field names literal, so that
 * `preferences[field]` is known to be text.
 */
const SIZES = [
  ['Editor font size', 'settingsFontSize', 'fontSize', FONT_SIZE],
  ['Tab size', 'settingsTabSize', 'tabSize', TAB_SIZE],
] as const;

export function AppearancePane() {
  const preferences = draft.value.editorPreferences;
  // editDraft replaces `editorPreferences` as a whole, so the other fields must be spread in
  // again: a bare { tabSize: '4' } would lose the theme and the rest.
  const change = (changes: Partial<Draft['editorPreferences']>) =>
    editDraft({ editorPreferences: { ...draft.peek().editorPreferences, ...changes } });
  // The limits on the number fields do not stop typing: "30" as a font size stays in the draft as
  // it is and becomes 24 when readDraft reads it.
  return (
    <>
      <Card title="Window">
        <Row label="Theme" id="settingsTheme">
          <select
            id="settingsTheme"
            value={preferences.theme}
            onChange={(event) => change({ theme: event.currentTarget.value === 'vs' ? 'vs' : 'vs-dark' })}
          >
            <option value="vs-dark">Dark</option>
            <option value="vs">Light</option>
          </select>
        </Row>
      </Card>
      <Card title="Editor">
        {SIZES.map(([label, id, field, { least, most }]) => (
          <Row key={id} label={label} hint={`${least} to ${most}`} id={id}>
            <input
              id={id}
              type="number"
              min={least}
              max={most}
              onClick={takeWhole}
              value={preferences[field]}
              onInput={(event) => change({ [field]: event.currentTarget.value })}
            />
          </Row>
        ))}
        <Row label="Word wrap" hint="Markdown, LaTeX and very long lines always wrap" id="settingsWordWrap">
          <select
            id="settingsWordWrap"
            value={preferences.wordWrap}
            onChange={(event) => change({ wordWrap: event.currentTarget.value === 'on' ? 'on' : 'off' })}
          >
            <option value="off">Off</option>
            <option value="on">On</option>
          </select>
        </Row>
        <Switch
          label="Always show horizontal scrollbar"
          checked={preferences.alwaysShowHorizontalScrollbar}
          onChange={(alwaysShowHorizontalScrollbar) => change({ alwaysShowHorizontalScrollbar })}
        />
      </Card>
    </>
  );
}
