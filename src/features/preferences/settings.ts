/**
 * The workbench's preferences: their shape, their defaults, and how a stored record is read, so that a damaged
 * field costs that field and nothing else.
 */
import { isJsonObject, recordOf } from '../../json.ts';
import { DEFAULT_KEYBINDINGS, type Keybindings, readKeybindings } from './chords.ts';

/** What the page owns in the settings file. */
export interface Settings {
  readonly keybindings: Keybindings;
  readonly editorPreferences: EditorPreferences;
  readonly updateChannel: 'stable' | 'beta';
  /** The agent's file changes are written without a review. */
  readonly aiAutoApplyActions: boolean;
  /** So are edits that the workbench read from the prompt because the model named none. */
  readonly aiAutoApplyInferredEdits: boolean;
  readonly uiPreferences: UiPreferences;
  readonly livePreview: LivePreviewSettings;
}

/** How the live preview was left; only its width comes back. */
export interface LivePreviewSettings {
  readonly open: boolean;
  readonly url: string;
  /** In px. */
  readonly width: number;
}

export interface EditorPreferences {
  readonly theme: 'vs' | 'vs-dark';
  /** In px; the editors show `FONT_SIZE` of it. */
  readonly fontSize: number;
  readonly tabSize: number;
  readonly wordWrap: 'on' | 'off';
  readonly alwaysShowHorizontalScrollbar: boolean;
}

export interface UiPreferences {
  readonly syncLayoutsAcrossWindows: boolean;
  /** The AI column's title bar with its chat tabs. */
  readonly showAgentTitleBarInLayout: boolean;
  readonly primarySidebarVisible: boolean;
}

export const DEFAULT_SETTINGS: Settings = {
  keybindings: DEFAULT_KEYBINDINGS,
  editorPreferences: {
    theme: 'vs-dark',
    fontSize: 13,
    tabSize: 2,
    wordWrap: 'off',
    alwaysShowHorizontalScrollbar: true,
  },
  updateChannel: 'stable',
  aiAutoApplyActions: false,
  aiAutoApplyInferredEdits: true,
  uiPreferences: {
    syncLayoutsAcrossWindows: true,
    showAgentTitleBarInLayout: true,
    primarySidebarVisible: true,
  },
  livePreview: { open: false, url: '', width: 420 },
};

/** Texts of which only some mean anything, by the name of their field. */
const CHOICES: Readonly<Record<string, readonly unknown[]>> = {
  theme: ['vs', 'vs-dark'],
  wordWrap: ['on', 'off'],
  updateChannel: ['stable', 'beta'],
};

/** Stored settings over `base`; a field of the wrong type or with an unknown value leaves that of `base`. */
export function readSettings(stored: unknown, base: Settings = DEFAULT_SETTINGS): Settings {
  const record = recordOf(stored);
  return {
    ...overlay(base, record),
    keybindings: isJsonObject(record.keybindings) ? readKeybindings(record.keybindings) : base.keybindings,
    editorPreferences: overlay(base.editorPreferences, recordOf(record.editorPreferences)),
    uiPreferences: overlay(base.uiPreferences, recordOf(record.uiPreferences)),
    livePreview: overlay(base.livePreview, recordOf(record.livePreview)),
  };
}

/** Replaces the plain fields of `base` for which `record` has a value of the same type. */
function overlay<T extends object>(base: T, record: Readonly<Record<string, unknown>>): T {
  const fitting = Object.entries(base).flatMap(([name, value]) => {
    const next = Object.hasOwn(record, name) ? record[name] : undefined;
    const fits = typeof next === typeof value && typeof next !== 'object' && !Number.isNaN(next);
    return fits && (CHOICES[name]?.includes(next) ?? true) ? [[name, next]] : [];
  });
  return { ...base, ...Object.fromEntries(fitting) };
}

interface Range {
  readonly least: number;
  readonly most: number;
  readonly normal: number;
}

export const FONT_SIZE: Range = { least: 10, most: 24, normal: 13 };
export const TAB_SIZE: Range = { least: 2, most: 8, normal: 2 };

/** A number as it takes effect; nothing, or zero, counts as the normal one. */
export const within = ({ least, most, normal }: Range, value: number): number =>
  Math.min(most, Math.max(least, value || normal));
