/** The update strip at the foot of the window: what is known of a newer version, and how to get it. */
import './strip.css';
import { signal, useSignal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import type { UpdateSummary } from '../channels.ts';

/**
 * What the footer draws, replaced as a whole with each change and never altered in place.
 */
interface Strip {
  /** `available`: nothing is downloaded before the person asks for it. */
  readonly mode: 'hidden' | 'available' | 'progress' | 'ready';
  /**
   * Without blanks around it; empty while hidden, or when progress comes before any summary.
   */
  readonly latest: string;
  /** Whole percent; undefined while nobody knows. */
  readonly pct?: number | undefined;
}

/**
 * Whoever hides the strip assigns this very object, because `followUpdates` recognises the
 * untouched state by identity. An equal copy would count as news.
 */
const HIDDEN: Strip = { mode: 'hidden', latest: '' };
export const ideUpdateFooterState = signal<Strip>(HIDDEN);

/**
 * `downloaded` outranks `downloading`, so a summary with both set gives `ready`. The new state has
 * no `pct`: a percentage from before does not survive a summary.
 */
function show({ hasUpdate, latestVersion, downloaded, downloading }: UpdateSummary): void {
  const mode = downloaded ? 'ready' : downloading ? 'progress' : 'available';
  ideUpdateFooterState.value = hasUpdate ? { mode, latest: latestVersion.trim() } : HIDDEN;
}

export function hideStrip(): void {
  ideUpdateFooterState.value = HIDDEN;
}

/** So long a sentence stays that nobody has asked for, in ms. */
const NOTICE = 15_000;

/**
 * The listeners are set up before the current state is asked for, so that no change falls between
 * the two. Nothing unsubscribes them, so a second call would double them.
 */
export function followUpdates(): void {
  desktopIDE.onUpdateAvailable((summary) => {
    show(summary);
    // Something stands in the way.
    if (summary.message) showStatus(summary.message, NOTICE);
  });
  desktopIDE.onUpdateNotAvailable(hideStrip);
  desktopIDE.onUpdateDownloaded(show);
  desktopIDE.onUpdateDownloadProgress(({ received, total }) => {
    // 512 of 1024 gives 50. A total of 0 gives undefined instead of a division by zero, and more
    // bytes than announced stop at 100.
    const pct = total > 0 ? Math.min(100, Math.round((received / total) * 100)) : undefined;
    // Progress carries no version, so `latest` is taken over from the state before.
    ideUpdateFooterState.value = { ...ideUpdateFooterState.peek(), mode: 'progress', pct };
  });
  // It may have begun before this window opened.
  void desktopIDE.getUpdateState().then((state) => {
    // The answer may come after a pushed event, which is newer; it counts only while the strip is
    // still hidden.
    if (state.ok && ideUpdateFooterState.peek() === HIDDEN) show(state);
  });
}

/**
 * Reading the signal's `value` subscribes the component, so each change of state draws it anew.
 * The hook stands above the early return because hooks must run in every render.
 */
export function UpdateFooter() {
  const isRestarting = useSignal(false);
  const { mode, latest, pct } = ideUpdateFooterState.value;
  // `2` becomes ` v2`; an empty version adds nothing, and the sentences read on without a gap.
  const version = latest && ` v${latest}`;

  async function restart(): Promise<void> {
    isRestarting.value = true;
    showStatus('Restarting to apply update…', 0);
    try {
      const { ok, message } = await desktopIDE.installDownloadedUpdate({});
      // Leaves the button disabled while the restart is under way. Both kinds of failure, a
      // refusal and a rejected call, reach the last line, which enables it again.
      if (ok) return;
      showFailure(message, 'Unable to install update');
    } catch (error) {
      showFailure(error, 'Unable to install update');
    }
    isRestarting.value = false;
  }

  if (mode === 'hidden') return null;
  return (
    <div class="update-strip" role="group" aria-label="Application update">
      {mode === 'progress' && (
        <>
          <span class="update-pill" data-tip="Update downloading" aria-hidden="true">
            ⌃
          </span>
          <span>
            {pct === undefined
              ? `Update available${version} — downloading…`
              : `Downloading${version}… ${pct}%`}
          </span>
        </>
      )}
      {mode === 'available' && (
        <button type="button" class="update-button" onClick={() => void runCommand('check-updates')}>
          Update available{version}
        </button>
      )}
      {mode === 'ready' && (
        <button
          type="button"
          class="update-button"
          disabled={isRestarting.value}
          data-tip={
            latest ? `Restart to install version ${latest}` : 'Restart to install the downloaded update'
          }
          onClick={() => void restart()}
        >
          Restart to apply update
        </button>
      )}
    </div>
  );
}
