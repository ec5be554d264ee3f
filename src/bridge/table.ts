/** Every channel there is. What the page may use, its methods and their types follow from this table. */
import { accountChannels } from '../features/account/channels.ts';
import { agentChannels } from '../features/agent/channels.ts';
import { changesChannels } from '../features/changes/channels.ts';
import { chatChannels } from '../features/chat/channels.ts';
import { consentChannels } from '../features/consent/channels.ts';
import { contextChannels } from '../features/context/channels.ts';
import { datasetChannels } from '../features/datasets/channels.ts';
import { debugChannels } from '../features/debug/channels.ts';
import { demoChannels } from '../features/demos/channels.ts';
import { edgeChannels } from '../features/edge/channels.ts';
import { editorChannels } from '../features/editor/channels.ts';
import { gitChannels } from '../features/git/channels.ts';
import { handoffChannels } from '../features/handoff/channels.ts';
import { healthChannels } from '../features/health/channels.ts';
import { inspectionChannels } from '../features/inspection/channels.ts';
import { inspectionProjectChannels } from '../features/inspection-projects/channels.ts';
import { watchChannels } from '../features/inspection-watch/channels.ts';
import { linkChannels } from '../features/links/channels.ts';
import { mcpChannels } from '../features/mcp/channels.ts';
import { memoriesChannels } from '../features/memories/channels.ts';
import { misChannels } from '../features/mis/channels.ts';
import { planChannels } from '../features/plans/channels.ts';
import { settingsChannels } from '../features/preferences/channels.ts';
import { previewChannels } from '../features/preview/channels.ts';
import { problemsChannels } from '../features/problems/channels.ts';
import { retrievalChannels } from '../features/retrieval/channels.ts';
import { runChannels } from '../features/run/channels.ts';
import { searchChannels } from '../features/search/channels.ts';
import { secretChannels } from '../features/secrets/channels.ts';
import { serialChannels } from '../features/serial/channels.ts';
import { solutionChannels } from '../features/solutions/channels.ts';
import { reportChannels } from '../features/telemetry/channels.ts';
import { terminalChannels } from '../features/terminal/channels.ts';
import { updateChannels } from '../features/updates/channels.ts';
import { fileChannels, workspaceChannels } from '../features/workspace/channels.ts';
import { shellChannels } from '../shell/channels.ts';
import type { Method } from './channel.ts';
import { bridgeChannels } from './channels.ts';

/**
 * The key becomes the method on `desktopIDE`, while the name inside the channel is what travels:
 * `getAuthState` sends `ide:get-auth-state`. Both must be unique across all the spreads. A key
 * that occurs twice silently takes the later channel, and two requests with one name share a
 * single entry in the page's map of requests, so the later one's lane counts for both. `invoke`
 * refuses a name that no request here carries. Questions such as `UNASKED_ACCOUNT` stay outside,
 * since the page registers their answers through `onQuestion`.
 */
export const table = {
  ...bridgeChannels,
  ...accountChannels,
  ...agentChannels,
  ...changesChannels,
  ...chatChannels,
  ...consentChannels,
  ...contextChannels,
  ...datasetChannels,
  ...debugChannels,
  ...demoChannels,
  ...edgeChannels,
  ...editorChannels,
  ...gitChannels,
  ...handoffChannels,
  ...healthChannels,
  ...inspectionChannels,
  ...inspectionProjectChannels,
  ...linkChannels,
  ...mcpChannels,
  ...memoriesChannels,
  ...planChannels,
  ...misChannels,
  ...previewChannels,
  ...problemsChannels,
  ...reportChannels,
  ...retrievalChannels,
  ...runChannels,
  ...searchChannels,
  ...secretChannels,
  ...serialChannels,
  ...settingsChannels,
  ...shellChannels,
  ...solutionChannels,
  ...terminalChannels,
  ...updateChannels,
  ...fileChannels,
  ...watchChannels,
  ...workspaceChannels,
};

/**
 * Takes its keys from the value above, so a channel added, renamed or dropped there changes this
 * type with it. That works because `table` has no annotation: declared as a plain record of
 * channels, it would lose the method names and the payload types of each. The bridge builds the
 * real object in a loop and casts it to this type by way of `unknown`, so the compiler does not
 * notice when `methodOf` and `Method` drift apart.
 */
export type DesktopIDE = { readonly [M in keyof typeof table]: Method<(typeof table)[M]> };
