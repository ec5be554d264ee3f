/** The workbench in an ordinary browser, for a machine on which no window can be opened. */
import type { Bridge } from '../bridge/host/bridge.ts';
import type { PageServer } from '../bridge/host/server.ts';
import { invite } from './launch.ts';
import { CLOSE_TAB, OPEN_TAB } from './questions.ts';
import type { Windows } from './windows.ts';

/** `reason` says why there are no windows; empty when that was asked for. */
export function openTabs(
  { bridge, server }: { bridge: Bridge; server: PageServer },
  reason: string,
): Windows {
  const invitation = () =>
    `Open the workbench in a browser on this machine, once:\nhttp://127.0.0.1:${server.port}${server.oneTimePath()}`;
  return {
    invitation,
    async open(name) {
      const newest = bridge.newest();
      if (newest) {
        const opened = await bridge.ask(newest, OPEN_TAB, `/?window=${name}`);
        if (!opened) throw new Error('Your browser did not allow another window.');
      } else {
        await invite(`${reason && `${reason} `}${invitation()}`);
      }
      return true;
    },
    close: async (window) => void (await bridge.ask(window, CLOSE_TAB, undefined)),
    show: async () => {},
    watchWebView: async () => false,
    loadWebView: async () => {},
    reloadWebView: async () => false,
    end: async () => {},
  };
}
