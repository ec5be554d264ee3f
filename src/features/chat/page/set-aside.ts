/** What the host cannot take of the chats waits in the browser's storage, without pictures, and is offered to it again. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isJsonObject } from '../../../json.ts';
import { readStored, writeText } from '../../../ui/storage.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import type { ChatChange, ChatTabsChange, ChatTabsPayload } from '../kept-chats.ts';

const PREFIX = 'kuv_ide_ai_chat_tabs_';
const page = crypto.randomUUID();
const keyOf = (folderPath: string) => `${PREFIX}${page}${folderPath}`;

/** Another page may have taken it since: nothing is set aside twice. */
let aside = '';

export function setAside(folderPath: string, data: ChatTabsChange): void {
  const changed = data.changed.map(({ transcript, ...change }) => ({
    ...change,
    ...(transcript && { transcript: { ...transcript, rest: withoutPictures(transcript.rest) } }),
  }));
  const record = { folderPath, data: { ...data, changed } };
  const text = JSON.stringify(record, (key, value) => (key === 'savedAt' ? undefined : value));
  if (text !== aside) writeText(keyOf(folderPath), JSON.stringify(record));
  aside = text;
}

export const forgetAside = (folderPath: string): void => localStorage.removeItem(keyOf(folderPath));

const withoutPictures = (markup: string) => markup.replace(/<img src="[^"]*"/g, '<img src=""');

/** Gives the host what was set aside for a folder, by whichever page; earlier versions kept all chats here too. */
export async function offerAgain(folderPath: string): Promise<void> {
  const earlier = readForFolder(PREFIX, folderPath) as ChatTabsPayload | undefined;
  if (isJsonObject(earlier) && 'sessions' in earlier) {
    const answer = await desktopIDE.writeWorkspaceChatTabs({ folderPath, data: earlier });
    if (answer.ok) writeForFolder(PREFIX, {}, folderPath);
  }
  for (const key of Object.keys(localStorage)) {
    const stored = key.startsWith(PREFIX) && readStored(key);
    if (!isJsonObject(stored) || stored.folderPath !== folderPath) continue;
    const data = stored.data as ChatTabsChange;
    const answer = await desktopIDE.writeWorkspaceChatTabs({ folderPath, data });
    if (!answer.ok) continue;
    const changed = data.changed.filter(({ id }) => answer.refused.includes(id)).map(asNew);
    if (changed.length) {
      await desktopIDE.writeWorkspaceChatTabs({ folderPath, data: { ...data, changed, closed: [] } });
    }
    localStorage.removeItem(key);
  }
}

const asNew = ({ id, draft, transcript, ...change }: ChatChange): ChatChange => ({
  ...change,
  id: `${id}-${Date.now()}`,
  ...(draft && { draft: { before: '', text: draft.text } }),
  transcript: { before: null, savedAt: Date.now(), keep: 0, rest: transcript?.rest ?? '' },
});
