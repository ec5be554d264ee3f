/** The sidebar's section for a release: what the application is made of, and what has failed in it. */
import './problems.css';
import { effect, signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { diagnostics } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';

/**
 * Limits what is drawn, not what `diagnostics` keeps.
 */
const MOST_SHOWN = 30;

/**
 * Lives outside the component, so the last answer is still there when the section is closed and
 * opened again.
 */
const buildInfo = signal('No build info loaded.');
const ask = newest((signal) => desktopIDE.getBuildInfo(undefined, signal));

/**
 * Also run by the "Build Info" command. When no answer comes, the text stays as it was; a refusal
 * replaces it with its message.
 */
export async function refreshBuildInfo(): Promise<void> {
  const answer = await ask();
  if (!answer) return;
  buildInfo.value = answer.ok
    ? JSON.stringify(answer.info, null, 2)
    : `Build info unavailable: ${answer.message || 'error'}`;
}

export function Release() {
  // `effect` returns its own disposer, which `useEffect` hands on as cleanup: the subscription
  // ends with the component. The empty list keeps it from being set up again at each render.
  useEffect(
    () =>
      effect(() => {
        // Reading the value subscribes the effect, so another folder asks anew; without this line
        // it would not follow the folder.
        void folder.value;
        void refreshBuildInfo();
      }),
    [],
  );
  return (
    <div class="release">
      <button type="button" id="refreshBuildInfoBtn" onClick={() => void refreshBuildInfo()}>
        Refresh Build Info
      </button>
      <pre aria-live="polite">{buildInfo}</pre>
      <h3 id="diagnosticsTitle">Diagnostics</h3>
      {diagnostics.value.length === 0 && <p class="release-none">No diagnostics yet</p>}
      <ul id="diagnosticsList" aria-labelledby="diagnosticsTitle" data-selectable>
        {diagnostics.value.slice(0, MOST_SHOWN).map(({ ts, message }) => (
          <li key={ts}>
            <time>{new Date(ts).toLocaleString()}</time>
            {message}
          </li>
        ))}
      </ul>
    </div>
  );
}
