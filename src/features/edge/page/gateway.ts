/** The edge gateway as the panel controls it, and the fleet that it belongs to. */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { recordOf, wordsOf } from '../../../json.ts';
import { readStored, readText, writeStored, writeText } from '../../../ui/storage.ts';
import { withConsent } from '../../consent/page/ask.tsx';
import { askText, confirm } from '../../dialogs/page/dialogs.tsx';
import { saveForProgram } from '../../editor/page/saving.ts';
import { say } from '../../inspection/page/inspection.ts';
import { EDGE_PORT } from '../../inspection-projects/channels.ts';
import { showStatus } from '../../status/page/status.ts';
import type { EdgeAction, EdgeAnswer, RoboticsErEdgeCtlRequest } from '../channels.ts';
import {
  describeCameras,
  describeFleet,
  describeReleases,
  describeWidgets,
  OWN_GATEWAY,
  previousRelease,
} from '../edge.ts';

// ---- which gateway it is, and whether it runs

/** The folder of the last edge pack; empty while there is none. */
const edgeFolder = signal('');
export const isRunning = signal(false);
/** Whose gateway that is: another pack's may run, and would end as this one's starts. */
export const runningPlant = signal('');
export const isInUse = computed(() => edgeFolder.value !== '' || isRunning.value);

/** A gateway outlives the page: so does the folder that it is started from again. */
const FOLDER_KEY = 'kuv.roboticsEr.edgeFolder';

function useFolder(folder: string): void {
  edgeFolder.value = folder;
  writeText(FOLDER_KEY, folder);
}

const tell = (request: RoboticsErEdgeCtlRequest) => desktopIDE.roboticsErEdgeCtl(request);

async function control(action: EdgeAction, more?: RoboticsErEdgeCtlRequest): ReturnType<typeof tell> {
  const request = { action, cwd: edgeFolder.peek(), port: EDGE_PORT, ...more };
  const answer = await withConsent(() => tell(request));
  // It may have ended by itself, or from another window.
  if (!answer.ok && isRunning.peek()) void lookForGateway();
  return answer;
}

function follow({ running = false, health }: EdgeAnswer): void {
  if (isRunning.peek() && !running) {
    camerasLine.value = '';
    fleetLine.value = '';
  }
  isRunning.value = running;
  runningPlant.value = wordsOf(health?.plant);
}

/** Looks whether the open folder is an edge pack, and whether a gateway runs. */
export async function lookForGateway(): Promise<void> {
  const answer = await control('status');
  if (answer.openPack) useFolder(answer.openPack);
  else if (answer.running && !edgeFolder.peek()) edgeFolder.value = readText(FOLDER_KEY) ?? '';
  follow(answer);
}

// ---- what is under way

const steps = signal<ReadonlySet<() => unknown>>(new Set());
export const isUnderWay = (step: () => unknown): boolean => steps.value.has(step);

/** A second press does nothing until the first is done. */
export async function take(step: () => Promise<unknown>): Promise<void> {
  if (steps.peek().has(step)) return;
  steps.value = new Set([...steps.peek(), step]);
  try {
    await step();
  } catch (error) {
    say((error as Error).message);
  } finally {
    steps.value = new Set([...steps.peek()].filter((one) => one !== step));
  }
}

// ---- the lines below the controls; an empty one does not show

export const camerasLine = signal('');
export const fleetLine = signal('');
export const deployLine = signal('');
export const opvLine = signal('');

// ---- what the controls do

/** So long after the start the first camera has been looked at. */
const FIRST_LOOK_MS = 800;

export async function startGateway(): Promise<void> {
  if (!(await saveForProgram(edgeFolder.peek()))) return;
  say('Starting edge gateway…');
  const answer = await control('start');
  follow(answer);
  if (!answer.ok) return say(answer.message || 'Could not start edge gateway.');
  if (answer.cwd) useFolder(answer.cwd);
  say(answer.message || `Edge gateway running on :${EDGE_PORT}`);
  showStatus(answer.message || 'Dadazere-ZI edge gateway started');
  setTimeout(() => {
    if (!isRunning.peek()) return;
    for (const step of [showCameras, refreshFleet, showReleases]) void take(step);
  }, FIRST_LOOK_MS);
}

export async function stopGateway(): Promise<void> {
  const answer = await control('stop');
  if (answer.ok) follow(answer);
  say(answer.message || 'Edge gateway stopped');
}

export async function openGateway(): Promise<void> {
  const answer = await control('status');
  const { running, telemetry } = answer;
  follow(answer);
  const opened = await desktopIDE.openExternalUrl({ kind: 'gateway' });
  if (!opened.ok) return say(opened.message);
  const figure = (name: string) => wordsOf(telemetry?.[name]) || 0;
  if (telemetry?.uptime_sec !== undefined) {
    say(
      `Gateway up ${figure('uptime_sec')}s · inspect ${figure('inspectCount')} · forward ok ${figure('forwardOk')}`,
    );
  } else {
    say(running ? 'Gateway is up — opened in browser' : 'Gateway not running — Start gateway first');
  }
}

export async function packageGateway(): Promise<void> {
  if (!(await saveForProgram(edgeFolder.peek()))) return;
  say('Packaging edge zip…');
  const answer = await control('deploy');
  say(answer.message || (answer.ok ? 'Edge package ready (see QAV-Projects)' : 'Package failed.'));
  // It is a release too: the question of a rollback counts from it.
  if (isRunning.peek()) void take(showReleases);
}

export async function showCameras(): Promise<void> {
  if (!isRunning.peek()) return say('Start edge gateway first.');
  const answer = await control('cameras');
  camerasLine.value = answer.ok ? describeCameras(recordOf(answer.cameras)) : answer.message;
}

export async function exportKpi(): Promise<void> {
  if (!isRunning.peek()) return say('Start edge gateway first.');
  const answer = await control('kpi-export');
  if (!answer.ok) return say(answer.message);
  const { safety_hazard, safety_watch, safety_compliant } = recordOf(answer.kpi?.metrics);
  // While no camera sees anything, none has seen that there is no hazard.
  const hazards = (safety_hazard || safety_watch || safety_compliant) && wordsOf(safety_hazard);
  say(`KPI exported · hazards ${hazards || '?'} · data/kpi.json`);
  showStatus('Dadazere-ZI KPI exported from edge gateway');
  void take(refreshFleet);
}

export async function showReleases(): Promise<void> {
  const { deploy, message } = await control('deploy-status');
  deployLine.value = deploy
    ? describeReleases(deploy)
    : message || 'Deploy status unavailable (re-export Edge pack v0.3.0).';
}

export async function rollBack(): Promise<void> {
  if (!isRunning.peek()) return say('Start gateway before rollback.');
  const { deploy } = await control('deploy-status');
  const release = deploy ? previousRelease(deploy) : '';
  if (!release) return say('No previous release to rollback to — package twice first.');
  const isWanted = await confirm({
    title: 'Roll the gateway back?',
    message: `Rollback gateway to release ${release}? Gateway will stop — click Start gateway after.`,
    confirmLabel: 'Rollback',
    danger: true,
  });
  if (!isWanted) return;
  const answer = await control('deploy-rollback', { release_id: release });
  // A gateway that has refused runs on.
  await lookForGateway();
  say(answer.message || 'Rollback requested.');
  void take(showReleases);
}

export async function showOpvKpi(): Promise<void> {
  const { dashboard, message } = await desktopIDE.roboticsErKpiDashboard();
  if (!dashboard) {
    opvLine.value = message || 'No KPI data yet — KPI export from edge with qavKpiUrl set.';
    return;
  }
  opvLine.value = describeWidgets(dashboard);
  say('OPV KPI dashboard loaded from QAV backend.');
}

// ---- the fleet

const FLEET_KEY = 'kuv.roboticsEr.fleetGateways';
const MOST_GATEWAYS = 24;

const cleaned = (addresses: readonly unknown[]) => addresses.map(wordsOf).filter(Boolean);

function loadFleetGateways(): readonly string[] {
  const kept = readStored(FLEET_KEY);
  const addresses = Array.isArray(kept) ? cleaned(kept) : [];
  return addresses.length ? addresses : [OWN_GATEWAY];
}

export async function showFleet(): Promise<void> {
  const answer = await refreshFleet();
  if (answer.ok) say(`Fleet poll: ${answer.online}/${answer.total} gateways online`);
}

/** Says nothing in the last line: there stands what it follows. */
async function refreshFleet() {
  const answer = await desktopIDE.roboticsErFleetPoll({ gateways: loadFleetGateways() });
  fleetLine.value = answer.ok
    ? describeFleet(answer.gateways, answer.online)
    : answer.message || 'Fleet poll failed.';
  return answer;
}

export async function editFleet(): Promise<void> {
  const text = await askText({
    title: 'Edge fleet',
    label: `Edge fleet gateway URLs (one per line, max ${MOST_GATEWAYS}):`,
    value: loadFleetGateways().join('\n'),
    selected: 0,
    rows: 6,
    confirmLabel: 'Save',
  });
  const addresses = cleaned(text?.split('\n') ?? []).slice(0, MOST_GATEWAYS);
  if (addresses.length === 0) return;
  writeStored(FLEET_KEY, addresses);
  void take(refreshFleet);
  say(`Fleet registry: ${addresses.length} gateway(s) saved`);
}
