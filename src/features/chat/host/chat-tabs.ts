/**
 * Keeps the chats of each folder in `chat-tabs.json`, in its private folder. What is small against that file is added
 * to another one beside it, so that typing writes no more than what was typed. The history has a file of its own.
 */
import { existsSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { parseJson } from '../../../json.ts';
import { appendLine, readJsonFile, readLines, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import { madeAt, type UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { chatChannels, type KeptHistory } from '../channels.ts';
import {
  type ChatTabsChange,
  type ChatTabsPayload,
  changeChats,
  NO_CHATS,
  readChats,
  withOneText,
} from '../kept-chats.ts';
import { nameOwner, takeAlongChats } from './renamed.ts';

export function registerChatTabs({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  /** The one that was used last. */
  let open: ChatsFile | undefined;
  const fileOf = (folder: string): ChatsFile => {
    if (!folder) throw new Refusal('Missing workspace path');
    const own = userData.workspaceFolder(folder);
    const path = join(own, 'chat-tabs.json');
    if (open?.path !== path) {
      takeAlongChats(own, folder);
      open = openChatsFile(path);
    }
    return open;
  };

  const tellOthers = (from: PageWindow, folderPath: string) => {
    for (const window of bridge.windows())
      if (window !== from) bridge.push(window, chatChannels.onChatTabsChanged, { folderPath });
  };
  /** The chats in which the agent works, by window: it ends with that. */
  const atWork = new Map<PageWindow, readonly string[]>();
  bridge.onOpened((window) =>
    window.onClosed(() => {
      const hasWorked = atWork.get(window)?.length;
      atWork.delete(window);
      if (hasWorked) tellOthers(window, activeWorkspace());
    }),
  );

  bridge.handle(
    chatChannels.readWorkspaceChatTabs,
    ({ folderPath = activeWorkspace(), id }, from) => {
      const { payload } = fileOf(folderPath);
      // A page that loads anew may still count beside itself.
      const isOther = (window: PageWindow) =>
        window !== from && (!from.desktopWindow || window.desktopWindow !== from.desktopWindow);
      return {
        payload: payload && withOneText(payload, id),
        isShared: bridge.windows().some(isOther),
        atWork: [...atWork].flatMap(([window, ids]) => (isOther(window) ? ids : [])),
        since: madeAt(folderPath),
      };
    },
    'Could not read workspace chat tabs.',
  );

  bridge.handle(
    chatChannels.writeWorkspaceChatTabs,
    ({ folderPath = activeWorkspace(), data, atWork: ids }, from) => {
      const file = fileOf(folderPath);
      nameOwner(userData.workspaceFolder(folderPath), folderPath);
      const refused = file.change(data);
      if (ids) atWork.set(from, ids);
      tellOthers(from, folderPath);
      return { refused };
    },
    'Could not write workspace chat tabs.',
  );

  const historyOf = (folder: string) => join(userData.workspaceFolder(folder), 'ai-history.json');
  bridge.handle(chatChannels.readAiHistory, ({ folderPath }) => ({
    kept: readJsonFile<KeptHistory | null>(historyOf(folderPath), null),
  }));
  bridge.handle(chatChannels.keepAiHistory, ({ folderPath, kept }) => {
    writeJsonFile(historyOf(folderPath), kept);
    return {};
  });
}

interface ChatsFile {
  readonly path: string;
  /** Null while nothing was ever kept. */
  readonly payload: ChatTabsPayload | null;
  /** Gives back what was refused. Fails, and changes nothing, when the disk does not take it. */
  change(change: ChatTabsChange | ChatTabsPayload): readonly string[];
}

/** The file is written anew once the changes beside it have this part of its size. */
const MOST_BESIDE = 1 / 4;

function openChatsFile(path: string): ChatsFile {
  const beside = path.replace(/json$/, 'changes');
  let payload = readChats(readJsonFile<unknown>(path, null));
  let size = 0;
  let added = 0;

  const writeWhole = (whole: ChatTabsPayload) => {
    writeJsonFile(path, whole);
    rmSync(beside, { force: true });
    size = statSync(path).size;
    added = 0;
  };
  if (existsSync(beside)) {
    const changes = readChanges(beside);
    payload = changes.reduce((all, change) => changeChats(all, change).payload, payload ?? NO_CHATS);
    try {
      writeWhole(payload);
    } catch {
      // on a full disk the chats can be read all the same, and the next change tries again
    }
  }

  return {
    path,
    get payload() {
      return payload;
    },
    change(change) {
      const { payload: next, refused } = changeChats(payload ?? NO_CHATS, change);
      const line = JSON.stringify(change);
      // What somebody has closed shall be gone from the disk, too.
      const hasClosed = 'closed' in change && change.closed.length > 0;
      if (hasClosed || added + line.length > size * MOST_BESIDE) writeWhole(next);
      else {
        appendLine(beside, line);
        added += line.length;
      }
      payload = next;
      return refused;
    },
  };
}

const readChanges = (file: string): ChatTabsChange[] =>
  readLines(file).flatMap((line) => (parseJson(line) as ChatTabsChange | undefined) ?? []);
