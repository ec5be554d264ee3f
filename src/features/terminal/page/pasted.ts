/** What somebody pastes for a shell. It may come from anywhere, and none of it runs before they have read it there. */
import { h } from 'preact';
import { counted } from '../../../text.ts';
import { WholeText } from '../../../ui/whole-text.tsx';
import { HIDING } from '../../../unseen.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';

/** One that nobody sees ends what counts as pasted, and the shell would run the rest at once. */
export const withoutControls = (text: string): string => text.replace(/[^\P{Cc}\t\r\n]/gu, '');

/** Around what was pasted among keys that wait for their terminal. */
const MARK = '\x1b';
export const marked = (pasted: string): string => `${MARK}${withoutControls(pasted)}${MARK}`;
/** Every second part was pasted. */
export const partsOf = (held: string): string[] => held.split(MARK);

/**
 * What does not tell pasted text from keys takes each line as it comes. It may be a shell, in a container for example, or another
 * program may leave the lines to the shell: one goes there without its Enter, and more only once the person has seen them. So
 * does what would push its own beginning out of the terminal. Undefined where they do not want that.
 */
export async function forShell(pasted: string, isMarked: boolean): Promise<string | undefined> {
  const text = isMarked ? pasted : pasted.replace(/[\r\n]+$/, '');
  const { length } = text.trim().split(/\r\n?|\n/);
  const isHiding = HIDING.test(text);
  if (!isHiding && (isMarked || length === 1)) return text;
  const why = isMarked
    ? 'In the terminal not all of it would be in view.'
    : 'Where a shell reads them, each runs as it comes.';
  const isWanted = await confirm({
    title: `Paste ${counted(length, 'line')}?`,
    message: [why, h(WholeText, { text })],
    confirmLabel: 'Paste',
    // The Enter that many press right after they have pasted answers nothing.
    unasked: 'until read',
  });
  return isWanted ? pasted : undefined;
}
