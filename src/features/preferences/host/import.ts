/** Reads what another editor's settings have in common with ours. Its file is never written. */
import { readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { ParseError } from 'jsonc-parser';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf } from '../../../json.ts';
import { isFile } from '../../../real-path.ts';
import { configFolder, homeFolder } from '../../../shell/folders.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { Config } from '../../config/host/config.ts';
import { type ImportedSettings, settingsChannels } from '../channels.ts';
import type { EditorPreferences } from '../settings.ts';

/**
 * The order is the precedence: where several of these folders hold settings, the first is read.
 */
const VARIANTS = ['Code', 'Code - Insiders', 'VSCodium'];

interface ImportHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'showOpenDialog'>;
  readonly config: Pick<Config, 'appData'>;
}

/**
 * Looks in the usual places first and asks the user only when none of them has a file. Either way
 * the path ends in `readEditorSettings`, whose refusals pass through to the caller.
 */
export function registerImport({ bridge, shell, config }: ImportHost): void {
  bridge.handle(settingsChannels.importVsCodeSettings, async (_, window) => {
    const base = settingsBase(config.appData);
    // An empty base gives no candidates; joined to a variant it would make a path relative to the
    // working folder.
    const candidates = base ? VARIANTS.map((variant) => join(base, variant, 'User', 'settings.json')) : [];
    const found = candidates.find(isFile);
    const path =
      found ??
      (await shell.showOpenDialog(window, {
        title: 'Select VS Code settings.json',
        pick: 'file',
        startIn: join(base || homeFolder(), 'Code', 'User'),
        filters: [{ name: 'VS Code settings', extensions: ['json'] }],
      }));
    // The dialog gave no path, so there is nothing to read.
    if (!path) throw new Refusal('No file chosen.');
    return readEditorSettings(path);
  });
}

/**
 * The folder under which the editors keep theirs, by platform. On Windows it comes from the config
 * and may be empty, which the caller allows for.
 */
function settingsBase(appData: string): string {
  if (process.platform === 'win32') return appData;
  if (process.platform === 'darwin') return join(homeFolder(), 'Library', 'Application Support');
  return configFolder();
}

export async function readEditorSettings(path: string): Promise<ImportedSettings> {
  // Few ever need it, and it would hold up every start.
  const { parse } = await import('jsonc-parser');
  const errors: ParseError[] = [];
  // The parser would report a byte order mark as an error, and the whole file would be refused.
  const text = readFileSync(path, 'utf8').replace(/^\uFEFF/, '');
  // The parser does not throw: it collects errors and returns what it could make out. A broken
  // file may thus still yield a value, which is why `errors` is checked first.
  const value: unknown = parse(text, errors, { allowTrailingComma: true });
  if (errors.length > 0 || value === undefined || value === null) {
    throw new Refusal('Could not parse this file as JSON (try trimming comments manually).');
  }
  const editorPartial = mapVsCodeUserSettingsToKuv(recordOf(value));
  // Relies on the mapping leaving out fields it cannot fill; a key set to undefined would count
  // here.
  if (Object.keys(editorPartial).length === 0) {
    throw new Refusal(
      'No transferable fields found — expected VS Code keys like "editor.fontSize", "editor.tabSize", "editor.wordWrap", or "workbench.colorTheme".',
    );
  }
  // The editor's name is the folder two levels above the file: "VSCodium/User/settings.json" gives
  // "settings.json (VSCodium)".
  return { fileLabel: `${basename(path)} (${basename(dirname(dirname(path)))})`, editorPartial };
}

function mapVsCodeUserSettingsToKuv(theirs: Readonly<Record<string, unknown>>): Partial<EditorPreferences> {
  // Gives undefined for zero, negative numbers and text such as "4", so the field is left out and
  // not guessed.
  const number = (name: string) => {
    const value = theirs[name];
    return typeof value === 'number' && value > 0 ? value : undefined;
  };
  const fontSize = number('editor.fontSize');
  const tabSize = number('editor.tabSize');
  const wrap = theirs['editor.wordWrap'];
  const theme = theirs['workbench.colorTheme'];
  // Spreading undefined or false adds no key, so the result holds just the fields that were found.
  // For example, a wrap of "bounded" becomes "on", and the theme "Default Light+" becomes "vs".
  return {
    ...(fontSize && { fontSize }),
    ...(tabSize && { tabSize }),
    // Its other values wrap too, at a column.
    ...(typeof wrap === 'string' && { wordWrap: wrap === 'off' ? 'off' : 'on' }),
    ...(typeof theme === 'string' && { theme: isLightTheme(theme) ? 'vs' : 'vs-dark' }),
  };
}

/** Only the name is known; most themes that do not say that they are light are dark. */
const isLightTheme = (name: string) => /\b(light|day|dawn|latte|white)\b/i.test(name);
