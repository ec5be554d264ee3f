/** The clipboard, through the page where the browser lets it, else through the host. */
import { desktopIDE } from '../bridge/page/bridge.ts';

/** Tells whether the text has reached the clipboard. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    const answer = await desktopIDE.clipboardWriteText({ text }).catch(() => ({ ok: false }));
    return answer.ok;
  }
}

/** The text on the clipboard; empty when there is none or it cannot be read. */
export async function readClipboard(): Promise<string> {
  const own = await navigator.clipboard?.readText().catch(() => '');
  if (own) return own;
  const answer = await desktopIDE.clipboardReadText().catch(() => undefined);
  return answer?.ok ? answer.text : '';
}
