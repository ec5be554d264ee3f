/** Keeps the window's copy of the account in step with the host's. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { readAccount, takeAccount } from './account.ts';

export async function installAccount(): Promise<void> {
  desktopIDE.onAuthUpdated((state) => {
    if (state.ok === false && state.message) showStatus(`Account sync: ${state.message}`);
    takeAccount(state);
  });
  await readAccount();
}
