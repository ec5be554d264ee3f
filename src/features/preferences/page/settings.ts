/**
 * The preferences in force in this window. Whoever needs one reads `settings` and follows it; nothing is told
 * about a change.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { recordOf } from '../../../json.ts';
import { readStored, writeStored } from '../../../ui/storage.ts';
import { readSettings, type Settings } from '../settings.ts';

/** Chords stand here too: they are needed before the host has answered. */
const KEYBINDINGS_KEY = 'kuv_ide_keybindings';

const current = signal(readSettings({ keybindings: readStored(KEYBINDINGS_KEY) }));
export const settings: ReadonlySignal<Settings> = current;

/** Takes over what the settings file says; without an answer the defaults stay. */
export async function loadSettings(): Promise<void> {
  const answer = await desktopIDE.getSettings().catch(() => undefined);
  kept = readSettings(recordOf(answer?.settings), current.peek());
  changeSettings(kept);
  keepKeybindings();
}

/** Puts preferences in force until the page is loaded again. */
export function changeSettings(changes: Partial<Settings>): void {
  current.value = { ...current.peek(), ...changes };
}

/** Puts preferences in force and keeps them; fails, with words for the user, when they could not be stored. */
export async function saveSettings(changes: Partial<Settings>): Promise<void> {
  changeSettings(changes);
  if (changes.keybindings) keepKeybindings();
  const answer = await desktopIDE.saveSettings({ settings: changes });
  if (!answer.ok) throw new Error(answer.message);
  const isNew = ([name, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(kept[name as keyof Settings]);
  otherWindows.postMessage(Object.fromEntries(Object.entries(changes).filter(isNew)));
  kept = { ...kept, ...changes };
}

/** What the settings file says, as far as this window knows. */
let kept = current.peek();

/** Whether a restart finds the preferences in force; the side bar aside, which is each window's own. */
export function isKept(): boolean {
  const text = (settings: Settings) =>
    JSON.stringify(settings, (name, value) => (name === 'primarySidebarVisible' ? undefined : value));
  return text(current.peek()) === text(kept);
}

/** Puts back what the settings file says. */
export function dropChanges(): void {
  const { primarySidebarVisible } = current.peek().uiPreferences;
  changeSettings({ ...kept, uiPreferences: { ...kept.uiPreferences, primarySidebarVisible } });
}

/** Follows what another window has saved: this one would otherwise save its old values over them. */
const otherWindows = new BroadcastChannel('settings');
otherWindows.onmessage = ({ data }: MessageEvent<Partial<Settings>>) => {
  kept = { ...kept, ...data };
  const { primarySidebarVisible } = current.peek().uiPreferences;
  changeSettings({
    ...data,
    // Each window has its own side bar.
    ...(data.uiPreferences && { uiPreferences: { ...data.uiPreferences, primarySidebarVisible } }),
  });
};

const keepKeybindings = () => writeStored(KEYBINDINGS_KEY, current.peek().keybindings);
