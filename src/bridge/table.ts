/** Every channel there is. What the page may use, its methods and their types follow from this table. */
import type { Method } from './channel.ts';
import { bridgeChannels } from './channels.ts';

export const table = {
  ...bridgeChannels,
};

export type DesktopIDE = { readonly [M in keyof typeof table]: Method<(typeof table)[M]> };
