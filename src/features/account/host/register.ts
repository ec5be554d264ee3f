/** Answers what the page asks about the account. */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { accountChannels } from '../channels.ts';
import type { AccountState } from './account.ts';

interface AccountHost {
  readonly bridge: Bridge;
  readonly account: AccountState;
}

export function registerAccount({ bridge, account }: AccountHost): void {
  bridge.handle(accountChannels.getAuthState, () => account.describe());
}
