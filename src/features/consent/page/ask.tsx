/** Asks once whether what a folder brings along may start, naming all of it. */
import './ask.css';
import type { Answer } from '../../../bridge/channel.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Plain } from '../../../ui/whole-text.tsx';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { report } from '../../status/page/status.ts';
import { basename } from '../../workspace/paths.ts';
import type { MayAsk, Program, Question } from '../channels.ts';

/** Takes a step, and takes it again once the person has allowed what the host holds it back for. */
export async function withConsent<A extends MayAsk>(step: () => Promise<A>): Promise<A> {
  const answer = await step();
  return answer.asks && (await askToAllow(answer.asks)) ? withConsent(step) : answer;
}

/** Whether something may start; the person decides also where nobody can tell what that would be. */
export async function mayStart(look: () => Promise<Answer<MayAsk>>): Promise<boolean> {
  const answer = await withConsent(look);
  if (answer.ok || answer.asks) return answer.ok;
  return confirm({
    title: 'Start without a look?',
    message: `What this folder brings along may start with it, and could not be read: ${answer.message}`,
    confirmLabel: 'Start',
    cancelLabel: 'Not now',
    unasked: true,
  });
}

export async function askToAllow({ id, folder, programs }: Question): Promise<boolean> {
  const isAllowed = await confirm({
    title: 'Allow what this folder brings along?',
    message: (
      <div class="consent">
        <p>
          “<Plain text={basename(folder)} />” brings these along. They could do all that you can.
        </p>
        <Brought programs={programs} />
        <p>Allow them if you trust where the folder is from. This is asked once, also if they change.</p>
      </div>
    ),
    confirmLabel: 'Allow',
    cancelLabel: 'Not now',
    // It comes while something is at work: no key that is meant for something else answers it.
    unasked: true,
  });
  return isAllowed && report(await desktopIDE.allowPrograms({ id }), { failed: 'Not allowed' });
}

function Brought({ programs }: { readonly programs: readonly Program[] }) {
  const purposes = [...new Set(programs.map(({ purpose }) => purpose))];
  return (
    <dl aria-label="Programs and settings" data-selectable>
      {purposes.map((purpose) => (
        <div key={purpose}>
          <dt>{purpose}</dt>
          {programs
            .filter((one) => one.purpose === purpose)
            .map(({ what }) => (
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
