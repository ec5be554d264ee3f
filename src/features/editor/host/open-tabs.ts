/**
 * Keeps which files each window has open in a folder. Once it has gone, however it went, the next window that opens the folder
 * opens them again.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { editorChannels, type OpenTabs } from '../channels.ts';

export function registerOpenTabs({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  /** Windows of earlier runs have names that nobody knows any more: they have gone. */
  const names = new Map<PageWindow, string>();
  const fileOf = (folder: string) => join(userData.workspaceFolder(folder), 'open-tabs.json');
  /** By window, the one that has changed last at the end. */
  const read = (folder: string) => Object.entries(readJsonFile<Record<string, OpenTabs>>(fileOf(folder), {}));
  const write = (folder: string, all: readonly (readonly [string, OpenTabs])[]) => {
    try {
      writeJsonFile(fileOf(folder), Object.fromEntries(all));
    } catch {
      // On a full disk it stays as it was.
    }
  };

  bridge.listen(editorChannels.keepOpenTabs, ({ folderPath, tabs }, from) => {
    const own = names.get(from) ?? randomUUID();
    names.set(from, own);
    write(folderPath, [...read(folderPath).filter(([name]) => name !== own), [own, tabs]]);
  });

  bridge.handle(editorChannels.takeOpenTabs, ({ folderPath }) => {
    const open = [...names].flatMap(([window, name]) => (window.isOpen ? name : []));
    const all = read(folderPath);
    const gone = all.filter(([name]) => !open.includes(name));
    if (gone.length) {
      write(
        folderPath,
        all.filter((one) => !gone.includes(one)),
      );
    }
    const left = gone.flatMap(([, tabs]) => (tabs.paths.length ? tabs : []));
    return { tabs: { ...left.at(-1), paths: [...new Set(left.flatMap(({ paths }) => paths))] } };
  });
}
