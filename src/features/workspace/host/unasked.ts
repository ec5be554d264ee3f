/**
 * What goes from the open folder to the platform along with a prompt, though nobody shows or names it: programs alone, until the
 * person lets all texts go. Letters, lists and settings may say anything about anybody.
 */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { fileChannels } from '../channels.ts';
import { isCode } from '../language.ts';
import { filesNamedIn } from '../named.ts';
import { activeWorkspace } from './active.ts';
import { isForEverything } from './projects.ts';

const SENDS_ALL = 'sends-all.json';
let trustIn: UserData['trustIn'];

export function registerUnasked({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  ({ trustIn } = userData);
  bridge.handle(fileChannels.sendAllTexts, ({ isOn }) => {
    if (isOn !== undefined && activeWorkspace()) trustIn(activeWorkspace()).writeJson(SENDS_ALL, isOn);
    return { isOn: sendsAllTexts() };
  });
}

export const sendsAllTexts = (): boolean =>
  activeWorkspace() !== '' && trustIn(activeWorkspace()).readJson(SENDS_ALL, false);

/** Those of the files that go unasked, or because `said` names them. */
export function goingAlong(paths: readonly string[], said = ''): readonly string[] {
  if (sendsAllTexts()) return paths;
  const named = filesNamedIn(said, activeWorkspace(), paths);
  return paths.filter((path) => isCode(path) || named.has(path));
}

/** Whether no program lies in the open folder, but a person's own files: their names say a lot, too. */
export const isPersonal = (paths: readonly string[]): boolean =>
  !sendsAllTexts() && (isForEverything(activeWorkspace()) || (paths.length > 0 && !paths.some(isCode)));
