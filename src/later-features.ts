/** Features that nobody needs to see the window: they load once it is on its way. */
import { registerDatasets } from './features/datasets/host/register.ts';
import { registerDebug } from './features/debug/host/register.ts';
import { registerDemos } from './features/demos/host/register.ts';
import { registerEdge } from './features/edge/host/register.ts';
import { registerInspection } from './features/inspection/host/register.ts';
import { registerInspectionProjects } from './features/inspection-projects/host/register.ts';
import { registerWatch } from './features/inspection-watch/host/register.ts';
import { registerMis } from './features/mis/host/register.ts';
import { registerPlans } from './features/plans/host/register.ts';
import { registerSolutions } from './features/solutions/host/register.ts';
import { registerUpdates } from './features/updates/host/register.ts';

type Services = Parameters<typeof registerDatasets>[0] &
  Parameters<typeof registerDebug>[0] &
  Parameters<typeof registerDemos>[0] &
  Parameters<typeof registerEdge>[0] &
  Parameters<typeof registerInspection>[0] &
  Parameters<typeof registerInspectionProjects>[0] &
  Parameters<typeof registerWatch>[0] &
  Parameters<typeof registerMis>[0] &
  Parameters<typeof registerPlans>[0] &
  Parameters<typeof registerSolutions>[0] &
  Parameters<typeof registerUpdates>[0];

export function registerLaterFeatures(services: Services): void {
  registerDatasets(services);
  registerDebug(services);
  registerDemos(services);
  registerEdge(services);
  registerInspection(services);
  registerInspectionProjects(services);
  registerWatch(services);
  registerMis(services);
  registerPlans(services);
  registerSolutions(services);
  registerUpdates(services);
}
