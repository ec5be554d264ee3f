/** The chords in force: defaults, then what this page has stored, then the settings file. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { type Keybindings, readKeybindings } from '../chords.ts';

const STORAGE_KEY = 'kuv_ide_keybindings';

const current = signal(loadKeybindingsFromStorage());
export const keybindings: ReadonlySignal<Keybindings> = current;

function loadKeybindingsFromStorage(): Keybindings {
  try {
    return readKeybindings(JSON.parse(readText(STORAGE_KEY) ?? '{}'));
  } catch {
    return readKeybindings({});
  }
}

/** Puts chords in force, the defaults for those that are missing, and keeps them for the next start. */
export function setKeybindings(chords: unknown): void {
  current.value = readKeybindings(chords);
  writeText(STORAGE_KEY, JSON.stringify(current.peek()));
}
