/** Who is signed in, small: as initials in the title bar, by name at the foot of the window. */
import './account.css';
import { UserRound } from 'lucide-preact';
import { runCommand } from '../../workbench/page/commands.ts';
import { folder } from '../../workspace/page/folder.ts';
import { nameOf, wayOf } from '../account.ts';
import { account } from './account.ts';

const label = () => (account.value.authenticated ? nameOf(account.value) : 'Guest');
const tip = () => (account.value.authenticated ? `Signed in (${wayOf(account.value)})` : 'Not signed in');

/** `size` in px. */
export function Avatar({ size }: { size: number }) {
  const { authenticated, userName, userEmail } = account.value;
  const words = (userName || userEmail).split(/[\s.@_-]+/).filter(Boolean);
  const initials =
    words.length > 1 ? [...words[0]!][0]! + [...words[1]!][0]! : [...(words[0] ?? '')].slice(0, 2).join('');
  return (
    <span
      class="avatar"
      style={{ '--avatar': `${size}px` }}
      data-signed-in={authenticated || undefined}
      aria-hidden="true"
    >
      {(authenticated && initials.toUpperCase()) || <UserRound size={size * 0.6} />}
    </span>
  );
}

/** Opens the settings where the account is. */
const openAccount = () => runCommand('open-settings-panel', { panel: 'general' });

/** The welcome screen has a badge of its own. */
export function TitleAvatar() {
  if (!folder.value) return null;
  return (
    <button
      type="button"
      class="avatar-button"
      aria-label={`Account: ${label()}`}
      data-tip={tip()}
      onClick={openAccount}
    >
      <Avatar size={20} />
    </button>
  );
}

/** For the foot of the welcome screen. */
export function WelcomeUserBadge() {
  return (
    <button type="button" id="welcomeUserBadge" class="user-badge cut" data-tip={tip()} onClick={openAccount}>
      <Avatar size={18} />
      {label()}
    </button>
  );
}

export function StatusUserBadge() {
  return (
    <span class="user-badge cut" data-signed-in={account.value.authenticated || undefined} data-tip={tip()}>
      {label()}
    </span>
  );
}
