/** The controls of the edge gateway, and what it tells. They show once there is an edge pack or a gateway. */
import './row.css';
import type { JSX } from 'preact';
import { useEffect } from 'preact/hooks';
import { folder } from '../../workspace/page/folder.ts';
import {
  camerasLine,
  deployLine,
  editFleet,
  exportKpi,
  fleetLine,
  isInUse,
  isRunning,
  isUnderWay,
  lookForGateway,
  openGateway,
  opvLine,
  packageGateway,
  rollBack,
  runningPlant,
  showCameras,
  showFleet,
  showOpvKpi,
  showReleases,
  startGateway,
  stopGateway,
  take,
} from './gateway.ts';

type Step = () => Promise<unknown>;

const FLEET_TIP = 'Poll edge gateway fleet + KPI rollup (Phase 7b); right-click to edit the list';

/** Each with what it does, and its id. */
const CONTROLS: readonly (readonly [label: string, tip: string, step: Step, id: string])[] = [
  ['Stop', 'Stop local edge gateway', stopGateway, 'roboticsErEdgeStopBtn'],
  ['Open', 'Open gateway in browser', openGateway, 'roboticsErEdgeOpenBtn'],
  ['Package', 'Validate + zip for plant PC', packageGateway, 'roboticsErEdgePackageBtn'],
  ['Cameras', 'Refresh edge camera worker status (Phase 7)', showCameras, 'roboticsErEdgeCamerasBtn'],
  ['Fleet', FLEET_TIP, showFleet, 'roboticsErEdgeFleetBtn'],
  ['KPI export', 'Export KPI snapshot from local gateway', exportKpi, 'roboticsErEdgeKpiBtn'],
  ['Deploy', 'Deploy release status (Phase 7c)', showReleases, 'roboticsErEdgeDeployBtn'],
  ['Rollback', 'Rollback gateway to previous release', rollBack, 'roboticsErEdgeRollbackBtn'],
  ['OPV KPI', 'Load OPV KPI widgets from QAV backend', showOpvKpi, 'roboticsErOpvKpiBtn'],
];

/**
 * From the id of each paragraph to the signal with its text. EdgeRow reads the values as it
 * renders, so a new text shows by itself, and an empty one leaves no paragraph.
 */
const LINES = {
  roboticsErEdgeCamerasLine: camerasLine,
  roboticsErEdgeFleetLine: fleetLine,
  roboticsErEdgeDeployLine: deployLine,
  roboticsErOpvKpiLine: opvLine,
};

export function EdgeRow() {
  const path = folder.value;
  // Runs at first and again whenever another folder opens, as that one may be an edge pack. The
  // void matters: an effect may return only a cleanup function, not a promise.
  useEffect(() => void take(lookForGateway), [path]);
  // Has to stay below the effect. While the row is hidden, that look is what finds a pack or a
  // gateway and so brings the row up.
  if (!isInUse.value) return null;
  // The plant's name may be empty; the filter below then drops it together with its dot, leaving
  // "Gateway running".
  const state = isRunning.value ? ['Gateway running', runningPlant.value] : ['Gateway stopped'];
  return (
    <section id="roboticsErEdgeDeployRow" class="edge" aria-label="Edge deploy">
      <h3>
        Edge deploy
        <small data-running={isRunning.value || undefined}>{state.filter(Boolean).join(' · ')}</small>
      </h3>
      <div class="beside">
        <Control
          id="roboticsErEdgeStartBtn"
          tip="Start local edge gateway on 127.0.0.1:3860"
          step={startGateway}
        >
          {isRunning.value ? 'Restart gateway' : 'Start gateway'}
        </Control>
        {CONTROLS.map(([label, tip, step, id]) => (
          <Control key={id} id={id} class="quiet" tip={tip} step={step}>
            {label}
          </Control>
        ))}
      </div>
      {Object.entries(LINES).map(
        ([id, { value }]) => value && <p key={id} id={id} class="aside" children={value} />,
      )}
    </section>
  );
}

type ControlProps = JSX.IntrinsicElements['button'] & { readonly tip: string; readonly step: Step };

/**
 * The step function is itself the key to what is under way, so callers pass the same reference at
 * every render; an arrow written inline would never be found again. The button is marked with
 * aria-disabled only, so it keeps the focus and still gets clicks, which take ignores until the
 * step is done. The caller's props come first and so cannot replace the handlers.
 */
const Control = ({ tip, step, ...props }: ControlProps) => (
  <button
    {...props}
    type="button"
    data-tip={tip}
    aria-disabled={isUnderWay(step) || undefined}
    onClick={() => void take(step)}
    onContextMenu={(event) => {
      // The other buttons keep the browser's own menu. The editor is a step of its own, so a poll
      // under way does not block it.
      if (step !== showFleet) return;
      event.preventDefault();
      void take(editFleet);
    }}
  />
);
