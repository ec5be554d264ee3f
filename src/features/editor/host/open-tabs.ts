/**
 * Keeps which files each window has open in a folder. Who comes back there gets their own again; once a window has gone, however
 * it went, the next one that has none of its own opens its files.
 */
import { join } from 'node:path';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { keepJsonFile, readJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { editorChannels, type OpenTabs } from '../channels.ts';

/** Nobody knows the windows of earlier runs any more: they have gone. */
type Kept = readonly [window: PageWindow | undefined, tabs: OpenTabs];

export function registerOpenTabs({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  /** By file, the window that has changed last at the end. */
  const known = new Map<string, readonly Kept[]>();
  const fileOf = (folder: string) => join(userData.workspaceFolder(folder), 'open-tabs.json');
  const read = (file: string): readonly Kept[] =>
    // Earlier versions wrote a record.
    known.get(file) ?? Object.values(readJsonFile<OpenTabs[]>(file, [])).map((tabs) => [undefined, tabs]);
  const write = (file: string, all: readonly Kept[]) => {
    known.set(file, all);
    keepJsonFile(
      file,
      all.map(([, tabs]) => tabs),
    );
  };

  bridge.listen(editorChannels.keepOpenTabs, ({ folderPath, tabs }, from) => {
    const file = fileOf(folderPath);
    write(file, [...read(file).filter(([window]) => window !== from), [from, tabs]]);
  });

  bridge.handle(editorChannels.takeOpenTabs, ({ folderPath }, from) => {
    const file = fileOf(folderPath);
    const all = read(file);
    const own = all.find(([window]) => window === from)?.[1];
    const left = all.flatMap(([window, tabs]) => (window?.isOpen || !tabs.paths.length ? [] : tabs));
    const isOwn = own && (own.paths.length > 0 || !left.length);
    const tabs = isOwn ? own : { ...left.at(-1), paths: [...new Set(left.flatMap(({ paths }) => paths))] };
    const others = all.filter(([window]) => window !== from && window?.isOpen);
    write(file, [...others, [from, tabs]]);
    return { tabs };
  });
}
