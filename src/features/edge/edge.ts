/** What an edge gateway tells of itself, as far as somebody here reads it. Older ones leave fields out. */
import { isJsonObject, type JsonObject, recordOf, wordsOf } from '../../json.ts';
import { counted } from '../../text.ts';
import { EDGE_PORT } from '../inspection-projects/channels.ts';

/** The gateway of this machine. */
export const OWN_GATEWAY = `http://127.0.0.1:${EDGE_PORT}`;

/** How one gateway of a fleet has answered. */
export interface RoboticsErGatewayPoll {
  readonly url: string;
  readonly ok: boolean;
  /** 0 when no answer came. */
  readonly status: number;
  /** Why it did not answer, else empty. */
  readonly message: string;
  readonly health: JsonObject | null;
  readonly fleet: JsonObject | null;
  readonly kpi: JsonObject | null;
  readonly deploy_version: unknown;
  readonly gateway_id: unknown;
  readonly uptime_sec: unknown;
  readonly camera_count: unknown;
}

const listOf = (value: unknown): readonly JsonObject[] =>
  Array.isArray(value) ? value.filter(isJsonObject) : [];

/** One line, and one more for each camera that does not work. */
export function describeCameras(status: JsonObject): string {
  const cameras = listOf(status.cameras);
  if (cameras.length === 0) {
    // Older gateways do not say why.
    const why = wordsOf(status.problem) || 'none scheduled';
    return `Edge cameras: ${why}. They need GEMINI_API_KEY, and the gateway a restart after each change.`;
  }
  const problems: string[] = [];
  const rows = cameras.map((camera) => {
    // Older gateways say what was found last, however long ago, and only why a look has failed.
    const { id, lastSafety, lastError, safety = lastSafety, problem = lastError, tickCount } = camera;
    const name = wordsOf(camera.name) || wordsOf(id) || 'cam';
    if (problem) problems.push(`\n⚠ ${name}: ${wordsOf(problem)}`);
    return `${name}: ${wordsOf(safety) || '—'} (${wordsOf(tickCount) || 0} ticks)${problem ? ' ⚠' : ''}`;
  });
  return `Edge cameras (${cameras.length}): ${rows.join(' · ')}${problems.join('')}`;
}

export function describeFleet(gateways: readonly RoboticsErGatewayPoll[], online: number): string {
  const rows = gateways.map(({ gateway_id, url, deploy_version, ok, message, camera_count, kpi }) => {
    const version = wordsOf(deploy_version) && ` v${wordsOf(deploy_version)}`;
    const hazards = Number(recordOf(kpi?.metrics).safety_hazard) || 0;
    return [
      `${wordsOf(gateway_id) || url || 'gateway'}${version}: ${ok ? 'online' : `offline (${message})`}`,
      wordsOf(camera_count) && `${wordsOf(camera_count)} cam`,
      hazards > 0 && `${hazards} hazard`,
    ]
      .filter(Boolean)
      .join(' · ');
  });
  return `Fleet ${online}/${gateways.length} online — ${rows.join(' · ')}`;
}

export function describeReleases(deploy: JsonObject): string {
  const { current_version, active_release_id, release_count } = deploy;
  const releases = counted(wordsOf(release_count) || 0, 'release');
  return `Deploy v${wordsOf(current_version) || '?'} · active ${wordsOf(active_release_id) || 'none'} · ${releases} in releases/`;
}

/** Where a rollback leads; empty when there is no earlier release. */
export function previousRelease(deploy: JsonObject): string {
  // Older gateways do not say it.
  const { previous_release_id = listOf(deploy.releases)[1]?.id } = deploy;
  return wordsOf(previous_release_id);
}

export const describeWidgets = (dashboard: JsonObject): string =>
  `OPV KPI — ${listOf(dashboard.widgets)
    .map(({ label, value }) => `${wordsOf(label)}: ${wordsOf(value) || 0}`)
    .join(' · ')}`;
