/**
 * What the settings say of themselves, at the foot of their dialog. The status line says it too, for when the dialog
 * has gone; until then it lies in the dark, with what the rest of the workbench says.
 */
import { createStatusLine, showStatus } from '../../status/page/status.ts';

const foot = createStatusLine('');
export const settingsMessage = foot.text;

export function showInSettings(text: string, hold?: number): void {
  showStatus(text, hold);
  foot.say(text, hold);
}
