/** Features that nobody needs to see the window: they load once it is on its way. */
import { registerAgent } from './features/agent/host/register.ts';
import { registerChanges } from './features/changes/host/register.ts';
import { registerAgentFiles } from './features/context/host/agent-files.ts';
import { registerDatasets } from './features/datasets/host/register.ts';
import { registerDebug } from './features/debug/host/register.ts';
import { registerDemos } from './features/demos/host/register.ts';
import { registerEdge } from './features/edge/host/register.ts';
import { registerGit } from './features/git/host/register.ts';
import { startedByGit } from './features/git/host/started.ts';
import { registerHealth } from './features/health/host/health.ts';
import { registerInspection } from './features/inspection/host/register.ts';
import { registerInspectionProjects } from './features/inspection-projects/host/register.ts';
import { registerWatch } from './features/inspection-watch/host/register.ts';
import { registerExternalPages } from './features/links/host/register.ts';
import { registerMcp } from './features/mcp/host/register.ts';
import { registerMemories } from './features/memories/host/memories.ts';
import { registerMis } from './features/mis/host/register.ts';
import { registerPlans } from './features/plans/host/register.ts';
import { registerImport } from './features/preferences/host/import.ts';
import { registerChecks } from './features/problems/host/checks.ts';
import { registerRun } from './features/run/host/register.ts';
import { registerSearch } from './features/search/host/register.ts';
import { registerSerial } from './features/serial/host/register.ts';
import { registerSolutions } from './features/solutions/host/register.ts';
import { registerReports } from './features/telemetry/host/register.ts';
import { registerTerminals } from './features/terminal/host/shells.ts';
import { registerUpdates } from './features/updates/host/register.ts';

/**
 * Run from first to last by the loop in `registerLaterFeatures`, after the registrations called
 * there by name. Each gets the same `services` object and what it returns is dropped, so a feature
 * whose result another one needs cannot be listed here. The `Services` type is derived from this
 * list: an entry that takes something new makes that required of the caller.
 */
const FEATURES = [
  registerAgentFiles,
  registerDatasets,
  registerDebug,
  registerDemos,
  registerEdge,
  registerGit,
  registerExternalPages,
  registerHealth,
  registerImport,
  registerInspection,
  registerInspectionProjects,
  registerWatch,
  registerMemories,
  registerMis,
  registerPlans,
  registerChecks,
  registerReports,
  registerRun,
  registerSearch,
  registerSolutions,
  registerTerminals,
  registerUpdates,
];

/** All that any of them takes. */
type Services = ((typeof FEATURES)[number] extends (services: infer S) => void ? S : never) &
  Omit<Parameters<typeof registerAgent>[0], 'mcp' | 'serial'> &
  Omit<Parameters<typeof registerChanges>[0], 'startedByGit'>;

/**
 * The caller need not supply `mcp`, `serial` or `startedByGit`: the first two come from
 * registrations made here, the last from an import.
 */
export function registerLaterFeatures(services: Services): void {
  // This result and the next go into `registerAgent`, so both calls have to come before it.
  const mcp = registerMcp(services);
  const serial = registerSerial(services);
  registerAgent({ ...services, mcp, serial });
  // `startedByGit` is added for this call alone; the loop below passes `services` as it came in.
  registerChanges({ ...services, startedByGit });
  // One after another and without waiting: if one throws, the error reaches the caller and the
  // rest stay unregistered.
  for (const register of FEATURES) register(services);
}
