/** What the settings dialog holds until it is saved. */
import {
  CHANGEABLE_BINDINGS,
  DEFAULT_KEYBINDINGS,
  type Keybindings,
  validateShortcutConflicts,
} from '../preferences/chords.ts';
import {
  type EditorPreferences,
  FONT_SIZE,
  type Settings,
  TAB_SIZE,
  within,
} from '../preferences/settings.ts';

/** Numbers are the text of their fields: half a number must be possible while one types. */
export interface Draft {
  readonly keybindings: Keybindings;
  readonly editorPreferences: Omit<EditorPreferences, 'fontSize' | 'tabSize'> & {
    readonly fontSize: string;
    readonly tabSize: string;
  };
  readonly updateChannel: Settings['updateChannel'];
  readonly uiPreferences: Settings['uiPreferences'];
}

export function draftOf({ keybindings, editorPreferences, updateChannel, uiPreferences }: Settings): Draft {
  const { fontSize, tabSize } = editorPreferences;
  return {
    keybindings,
    editorPreferences: { ...editorPreferences, fontSize: String(fontSize), tabSize: String(tabSize) },
    updateChannel,
    uiPreferences,
  };
}

/** The settings that a draft stands for, or in words what keeps it from being saved. */
export function readDraft({
  keybindings,
  editorPreferences,
  ...rest
}: Draft): Pick<Settings, keyof Draft> & { readonly problem: string } {
  const edited = Object.fromEntries(
    CHANGEABLE_BINDINGS.map(([name]) => [name, keybindings[name].trim() || DEFAULT_KEYBINDINGS[name]]),
  );
  return {
    ...rest,
    keybindings: { ...keybindings, ...edited },
    editorPreferences: {
      ...editorPreferences,
      fontSize: within(FONT_SIZE, Number(editorPreferences.fontSize)),
      tabSize: within(TAB_SIZE, Number(editorPreferences.tabSize)),
    },
    problem: validateShortcutConflicts(edited),
  };
}
