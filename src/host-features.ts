/** What each feature of the host answers, but for `first-features.ts`. They load while the browser engine starts. */
import { registerAgent } from './features/agent/host/register.ts';
import { registerChanges } from './features/changes/host/register.ts';
import { registerChatTabs } from './features/chat/host/chat-tabs.ts';
import { registerConsent } from './features/consent/host/consent.ts';
import { registerAgentFiles } from './features/context/host/agent-files.ts';
import { registerDatasets } from './features/datasets/host/register.ts';
import { registerDebug } from './features/debug/host/register.ts';
import { registerDemos } from './features/demos/host/register.ts';
import { registerEdge } from './features/edge/host/register.ts';
import { withEndsOf } from './features/editor/file-text.ts';
import { registerDrafts } from './features/editor/host/drafts.ts';
import { registerOpenTabs } from './features/editor/host/open-tabs.ts';
import { startedByGit } from './features/git/host/consent.ts';
import { registerGit } from './features/git/host/register.ts';
import { registerHandoff } from './features/handoff/host/handoff.ts';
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
import { registerPreview } from './features/preview/host/register.ts';
import { registerChecks } from './features/problems/host/checks.ts';
import { registerRetrieval } from './features/retrieval/host/register.ts';
import { registerRun } from './features/run/host/register.ts';
import { registerSearch } from './features/search/host/register.ts';
import { openSecrets, registerSecrets } from './features/secrets/host/secrets.ts';
import { registerSerial } from './features/serial/host/register.ts';
import { registerSolutions } from './features/solutions/host/register.ts';
import { registerReports } from './features/telemetry/host/register.ts';
import { registerTerminals } from './features/terminal/host/shells.ts';
import { registerUpdates } from './features/updates/host/register.ts';
import { registerFiles } from './features/workspace/host/file-handlers.ts';

/**
 * `registerFeatures` calls these last, in this order, each with the same complete `services`, and
 * drops what they return. A feature fits here if nothing else needs its result and it asks for
 * nothing beyond `services`; otherwise it is called there by name. The type below is inferred from
 * this list, so an entry that takes something new also changes what has to be supplied.
 */
const FEATURES = [
  registerConsent,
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
  registerSearch,
  registerSolutions,
  registerTerminals,
  registerUpdates,
];

/** All that any of them takes. */
type Services = ((typeof FEATURES)[number] extends (services: infer S) => void ? S : never) &
  Omit<Parameters<typeof registerAgent>[0], 'mcp' | 'serial' | 'servers' | 'keepNamed'> &
  Omit<Parameters<typeof registerChanges>[0], 'startedByGit'> &
  Parameters<typeof registerRetrieval>[0] &
  Omit<Parameters<typeof registerPreview>[0], 'devServerUrl'>;

/**
 * The caller does not supply `secrets` or `unsavedTest`, because `registerFeatures` makes both
 * itself: the one with `openSecrets`, the other as the result of `registerDrafts`.
 */
type Given = Omit<Services, 'secrets' | 'unsavedTest'> & {
  /** Credentials that came with the environment, by their key in the secure store. */
  readonly credentials: ReadonlyMap<string, string>;
};

/** Gives back what takes up a prompt that the application is opened with. */
export function registerFeatures({ credentials, ...given }: Given) {
  // `credentials` was split off in the signature, so `given` and the objects spread from it come
  // without them; they are handed to `registerSecrets` alone.
  const { bridge, config, shell, userData } = given;
  const secrets = openSecrets(userData, shell.keychain);
  registerSecrets({ bridge, secrets, keychain: shell.keychain, fromEnvironment: credentials });
  // Kept until the end as the result: `host.ts` calls it with the prompt of a `corvel` link.
  const offerPrompt = registerHandoff(given);
  registerFiles({ ...given, shape: withEndsOf });
  // Has to run before `services` is put together, which carries its result to the features below.
  const unsavedTest = registerDrafts(given);
  registerOpenTabs(given);
  registerChatTabs(given);
  registerRetrieval(given);
  registerPreview({ ...given, devServerUrl: config.devServerUrl });

  // The annotation makes the compiler check that nothing the later features take is absent. The
  // registrations above get by with `given`, since this object does not exist yet.
  const services: Services = { ...given, secrets, unsavedTest };
  const mcp = registerMcp(services);
  const serial = registerSerial(services);
  // Has to precede `registerAgent`, which takes the returned `keepNamed`.
  const keepNamed = registerChanges({ ...services, startedByGit });
  // `registerRun` is called while this argument is being built, so it returns before
  // `registerAgent` begins, and its result becomes `servers`. That is why it is not in `FEATURES`,
  // where it would be registered a second time.
  registerAgent({ ...services, mcp, serial, servers: registerRun(services), keepNamed });
  // Nothing is awaited here. A registration that throws ends the loop, those after it are left
  // out, and the `features` promise that `host.ts` awaits is rejected.
  for (const register of FEATURES) register(services);
  return offerPrompt;
}
