/** Says where a sign-in waits for the person, for when no browser shows it, and asks about one that they have not begun. */
import { useSignal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { copyText } from '../../../ui/clipboard.ts';
import { Field } from '../../../ui/controls.tsx';
import { WholeText } from '../../../ui/whole-text.tsx';
import { confirm, openDialog } from '../../dialogs/page/dialogs.tsx';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { showStatus } from '../../status/page/status.ts';
import { type Account, nameOf } from '../account.ts';
import type { SignInPage } from '../channels.ts';

/** How long a message stays that says what to do next, in ms. */
const READING_TIME = 6_000;

let shown: AbortController | undefined;

/** Follows the host: takes the place of what showed before, and goes when the sign-in no longer waits. */
export async function showSignInPage(page: SignInPage): Promise<void> {
  shown?.abort();
  shown = undefined;
  if (!page.address) return;
  const own = new AbortController();
  shown = own;
  const isCancelled = await openDialog<true>((close) => <Waiting page={page} cancel={() => close(true)} />, {
    // The question whose account this is shows over it.
    kind: 'window',
    signal: own.signal,
  });
  if (isCancelled) {
    await desktopIDE.cancelLoginFlow().catch(() => {});
    showStatus('Sign-in cancelled.');
  } else if (!own.signal.aborted) {
    showStatus('Sign-in goes on in your browser. Login shows the address again.', READING_TIME);
  }
}

function Waiting({ page: { address, isOpen }, cancel }: { page: SignInPage; cancel: () => void }) {
  const isCopied = useSignal(false);
  const copy = async () => {
    isCopied.value = await copyText(address);
  };
  return (
    <form method="dialog" onSubmit={(event) => event.preventDefault()}>
      <h2>{isOpen ? 'Finish in your browser' : 'No browser could be opened'}</h2>
      <div class="dialog-message">
        {isOpen
          ? `${DISPLAY_NAME} goes on by itself when you have signed in there.`
          : `Sign in at this address, in any browser on this computer. ${DISPLAY_NAME} then goes on by itself.`}
      </div>
      <Field label={isOpen ? 'Nothing to see there? Open this address:' : 'Address'}>
        {(ids) => (
          <input {...ids} readOnly value={address} onFocus={(event) => event.currentTarget.select()} />
        )}
      </Field>
      <footer>
        <button type="button" onClick={cancel}>
          Cancel
        </button>
        <button type="button" class="primary" autofocus onClick={() => void copy()}>
          {isCopied.value ? 'Copied' : 'Copy address'}
        </button>
      </footer>
    </form>
  );
}

/** Whoever has made an account has chosen its name: what it is known by stands first. */
export const askUnasked = (account: Account): Promise<boolean> =>
  confirm({
    title: 'Sign in with this account?',
    message: (
      <>
        <WholeText text={[account.userEmail, nameOf(account)].filter(Boolean).join('\n')} />A page or program
        outside asks for this. Go on only if you have just signed in there yourself.
      </>
    ),
    confirmLabel: 'Sign in',
    unasked: true,
  });
