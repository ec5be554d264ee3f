/** Asks once for a repository whether git may start and follow what it brings along. */
import './allow.css';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Plain } from '../../../ui/whole-text.tsx';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { report } from '../../status/page/status.ts';
import { basename } from '../../workspace/paths.ts';
import type { GitProgram, MayAsk } from '../channels.ts';

/** Before a command of the agent's runs git: it says "git status", and starts as much as a step does. */
export async function letGitStart(command: string, reason = ''): Promise<boolean> {
  const answer = await desktopIDE.gitMayStart({ command });
  if (answer.ok) return true;
  if (answer.asks) return (await askToAllow(answer.asks, reason)) && letGitStart(command, reason);
  return confirm({
    title: 'Let Git start without a look?',
    message: `What this folder brings along for Git may start with it, and could not be read: ${answer.message}`,
    confirmLabel: 'Start',
    cancelLabel: 'Not now',
    unasked: true,
  });
}

/** Before a shell starts in the open folder: its prompt may run git before anybody has entered a word. */
export const letShellStart = (): Promise<boolean> =>
  letGitStart('', 'Many shells run Git as soon as they open, to show the branch.');

/** `reason`: why git is at work at all, where nobody has asked for it by name. */
export async function askToAllow(
  { folder, id, programs }: NonNullable<MayAsk['asks']>,
  reason = '',
): Promise<boolean> {
  const isAllowed = await confirm({
    title: 'Let Git use what this folder brings along?',
    message: (
      <div class="git-allow">
        {reason && <p>{reason}</p>}
        <p>
          Git would start these programs and follow these settings. “<Plain text={basename(folder)} />” names
          them, not your own Git configuration:
        </p>
        <Brought programs={programs} />
        <p>
          Allow them if they are yours, or if you trust where the folder is from. Git then works in it as in a
          terminal, and this is not asked again.
        </p>
      </div>
    ),
    confirmLabel: 'Allow',
    cancelLabel: 'Not now',
    // It comes while git is at work: no key that is meant for something else answers it.
    unasked: true,
  });
  return isAllowed && report(await desktopIDE.gitAllowPrograms({ folder, id }), { failed: 'Not allowed' });
}

function Brought({ programs }: { readonly programs: readonly GitProgram[] }) {
  const purposes = [...new Set(programs.map(({ purpose }) => purpose))];
  const namedFor = (wanted: string) =>
    new Set(programs.filter(({ purpose }) => purpose === wanted).map(({ what }) => what));
  return (
    <dl tabIndex={0} aria-label="Programs and settings" data-selectable>
      {purposes.map((purpose) => (
        <div key={purpose}>
          <dt>{purpose}</dt>
          {[...namedFor(purpose)].map((what) => (
            <dd key={what}>
              <code>
                <Plain text={what} />
              </code>
            </dd>
          ))}
        </div>
      ))}
    </dl>
  );
}
