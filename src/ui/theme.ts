/**
 * Dark or light, for the whole window at once: the page's colours follow the root element, editor and terminal
 * follow `theme` and take their colours from `themeColors`.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { readText, writeText } from './storage.ts';

/** The names under which settings store the two. */
export type ThemeName = 'vs' | 'vs-dark';

/** Lets the next start show the right colours before the settings are read; `public/theme.js` reads it too. */
const STORAGE_KEY = 'kuv_ide_theme';

const current = signal<ThemeName>(readText(STORAGE_KEY) === 'vs' ? 'vs' : 'vs-dark');
export const theme: ReadonlySignal<ThemeName> = current;

/** Anything but "vs" is dark. */
export function applyTheme(name: string): void {
  const isLight = name === 'vs';
  document.documentElement.dataset.theme = isLight ? 'light' : 'dark';
  writeText(STORAGE_KEY, isLight ? 'vs' : 'vs-dark');
  current.value = isLight ? 'vs' : 'vs-dark';
}

/** Colours of the theme in force, by the names of `tokens.css` without the dashes: `themeColors('sheet', 'text')`. */
export function themeColors<Name extends string>(...names: Name[]): Record<Name, string> {
  const style = getComputedStyle(document.documentElement);
  return Object.fromEntries(
    names.map((name) => [name, style.getPropertyValue(`--${name}`).trim()]),
  ) as Record<Name, string>;
}
