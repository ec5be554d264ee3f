/** What the panel shows of a watch: its controls, its badge on the camera, and its alerts. */
import './controls.css';
import { ShieldAlert, ShieldCheck, X } from 'lucide-preact';
import { cameraStream, isBursting } from '../../inspection/page/camera.ts';
import { isAnalyzing } from '../../inspection/page/inspection.ts';
import { clearAlert, safetyAlert, toggleWatch, watchInterval, watchKind, watchMode } from './watch.ts';

/**
 * Reading the signals while rendering is what makes it render again when they change. The interval
 * is offered in classic mode only, and its value is turned back into a number because a select
 * gives text.
 */
export function WatchControls() {
  // 'connecting' counts as on, so a watch can be stopped before it is live. It can also be stopped
  // after the camera is gone, since the button is disabled only while nothing runs.
  const isOn = watchKind.value !== undefined;
  // Sets just `aria-disabled`: the button keeps its focus and its tip, and a click still reaches
  // toggleWatch.
  const isBusy = !isOn && (isBursting.value || isAnalyzing.value);
  return (
    <>
      <button
        id="roboticsErWatchBtn"
        type="button"
        disabled={!isOn && !cameraStream.value}
        aria-disabled={isBusy || undefined}
        data-live={isOn || undefined}
        data-tip="Periodically capture and re-analyze; alert on safety change"
        onClick={() => void toggleWatch()}
      >
        {isOn ? 'Stop watch' : 'Watch'}
      </button>
      <label class="watch-choice row aside">
        Mode
        <select
          id="roboticsErWatchMode"
          data-tip="Classic = 8–30s analyze API; Live ER 2 = Gemini streaming (~1 FPS, BYOK)"
          value={watchMode.value}
          onChange={({ currentTarget }) => (watchMode.value = currentTarget.value as typeof watchMode.value)}
        >
          <option value="classic">Classic</option>
          <option value="live">Live ER 2</option>
        </select>
      </label>
      {watchMode.value === 'classic' && (
        <label class="watch-choice row aside">
          Every
          <select
            id="roboticsErWatchInterval"
            value={watchInterval.value}
            onChange={({ currentTarget }) => (watchInterval.value = Number(currentTarget.value))}
          >
            {[8, 15, 30].map((seconds) => (
              <option key={seconds} value={seconds}>
                {seconds}s
              </option>
            ))}
          </select>
        </label>
      )}
    </>
  );
}

/**
 * A live watch that is still connecting shows plain 'WATCH', and changes to 'LIVE ER2' only with
 * the kind 'live'.
 */
const BADGES = { classic: 'WATCH', connecting: 'WATCH', live: 'LIVE ER2', lite: 'LIVE LITE' };

/**
 * Gives nothing while no watch runs, so the lookup has a key whenever it is made.
 */
export const WatchBadge = () =>
  watchKind.value ? (
    <span class="inspection-badge watch-badge" id="roboticsErWatchBadge" data-kind={watchKind.value}>
      {BADGES[watchKind.value]}
    </span>
  ) : null;

/**
 * The outer element stays in the page even without an alert, because screen readers announce
 * changes inside a region that is already there. The whole strip is one button that dismisses the
 * alert; the cross is only a picture in it.
 */
export function AlertStrip() {
  const alert = safetyAlert.value;
  // Only 'compliant' gets the shield with the check mark; every other level gets the warning.
  const Icon = alert?.level === 'compliant' ? ShieldCheck : ShieldAlert;
  return (
    <div role="alert" class="watch-alerts">
      {alert && (
        <button
          id="roboticsErAlert"
          type="button"
          class="watch-alert row"
          data-level={alert.level}
          data-tip="Click to dismiss"
          onClick={clearAlert}
        >
          <Icon size={16} />
          <span>{alert.message}</span>
          <X size={14} />
        </button>
      )}
    </div>
  );
}
