/** Keeps the window's copy of the account in step with the host's, and shows it. */
import { desktopIDE, onQuestion } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addSettingsPane, addStatusItem, addTitleItem } from '../../workbench/page/places.ts';
import { UNASKED_ACCOUNT } from '../channels.ts';
import { readAccount, takeAccount } from './account.ts';
import { StatusUserBadge, TitleAvatar } from './badge.tsx';
import { AccountCard, openAccountPage } from './card.tsx';
import { askUnasked, showSignInPage } from './sign-in-page.tsx';

/**
 * Registers the views and handlers first and reads the account last, so an update that arrives
 * during that read already finds its handler.
 */
export async function installAccount(): Promise<void> {
  const place = { id: 'account', label: 'The account' };
  addTitleItem({ ...place, order: 90, view: TitleAvatar });
  addStatusItem({ ...place, side: 'right', order: 90, view: StatusUserBadge });
  addSettingsPane({ ...place, panel: 'general', order: 10, view: AccountCard });
  addCommands({
    id: 'share',
    label: 'Open account in browser',
    // Opens the same page as the card's button, with texts for sharing.
    run: () => void openAccountPage('Opening share page...', 'Could not open share page'),
  });

  onQuestion(UNASKED_ACCOUNT, askUnasked);
  desktopIDE.onSignInPage(showSignInPage);
  // Both steps see the same state. With `ok: false` the message is shown and `takeAccount` then
  // leaves the account as it is; otherwise the new account takes the old one's place.
  desktopIDE.onAuthUpdated((state) => {
    if (state.ok === false && state.message) showStatus(`Account sync: ${state.message}`);
    takeAccount(state);
  });
  await readAccount();
}
