/** The controls of the edge gateway, and what it tells. They show once there is an edge pack or a gateway. */
import './row.css';
import type { ComponentChildren } from 'preact';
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

export function EdgeRow() {
  const path = folder.value;
  useEffect(() => void take(lookForGateway), [path]);
  if (!isInUse.value) return null;
  return (
    <section id="roboticsErEdgeDeployRow" class="edge" aria-label="Edge deploy">
      <h3>
        Edge deploy
        <small data-running={isRunning.value || undefined}>
          {isRunning.value
            ? ['Gateway running', runningPlant.value].filter(Boolean).join(' · ')
            : 'Gateway stopped'}
        </small>
      </h3>
      <div class="edge-controls">
        <Control
          id="roboticsErEdgeStartBtn"
          class=""
          tip="Start local edge gateway on 127.0.0.1:3860"
          step={startGateway}
        >
          {isRunning.value ? 'Restart gateway' : 'Start gateway'}
        </Control>
        <Control id="roboticsErEdgeStopBtn" tip="Stop local edge gateway" step={stopGateway}>
          Stop
        </Control>
        <Control id="roboticsErEdgeOpenBtn" tip="Open gateway in browser" step={openGateway}>
          Open
        </Control>
        <Control id="roboticsErEdgePackageBtn" tip="Validate + zip for plant PC" step={packageGateway}>
          Package
        </Control>
        <Control
          id="roboticsErEdgeCamerasBtn"
          tip="Refresh edge camera worker status (Phase 7)"
          step={showCameras}
        >
          Cameras
        </Control>
        <Control
          id="roboticsErEdgeFleetBtn"
          tip="Poll edge gateway fleet + KPI rollup (Phase 7b); right-click to edit the list"
          step={showFleet}
          other={editFleet}
        >
          Fleet
        </Control>
        <Control id="roboticsErEdgeKpiBtn" tip="Export KPI snapshot from local gateway" step={exportKpi}>
          KPI export
        </Control>
        <Control id="roboticsErEdgeDeployBtn" tip="Deploy release status (Phase 7c)" step={showReleases}>
          Deploy
        </Control>
        <Control id="roboticsErEdgeRollbackBtn" tip="Rollback gateway to previous release" step={rollBack}>
          Rollback
        </Control>
        <Control id="roboticsErOpvKpiBtn" tip="Load OPV KPI widgets from QAV backend" step={showOpvKpi}>
          OPV KPI
        </Control>
      </div>
      <Line id="roboticsErEdgeCamerasLine">{camerasLine.value}</Line>
      <Line id="roboticsErEdgeFleetLine">{fleetLine.value}</Line>
      <Line id="roboticsErEdgeDeployLine">{deployLine.value}</Line>
      <Line id="roboticsErOpvKpiLine">{opvLine.value}</Line>
    </section>
  );
}

interface ControlProps {
  readonly id: string;
  readonly class?: string;
  readonly tip: string;
  readonly step: () => Promise<unknown>;
  /** For the secondary click. */
  readonly other?: () => Promise<unknown>;
  readonly children: ComponentChildren;
}

const Control = ({ tip, step, other, class: look = 'quiet', ...props }: ControlProps) => (
  <button
    type="button"
    class={look}
    {...props}
    data-tip={tip}
    aria-disabled={isUnderWay(step) || undefined}
    onClick={() => void take(step)}
    onContextMenu={(event) => {
      if (!other) return;
      event.preventDefault();
      void take(other);
    }}
  />
);

const Line = ({ id, children }: { readonly id: string; readonly children: string }) =>
  children ? (
    <p id={id} class="aside">
      {children}
    </p>
  ) : null;
