/** Every channel there is. What the page may use, its methods and their types follow from this table. */
import { accountChannels } from '../features/account/channels.ts';
import { agentChannels } from '../features/agent/channels.ts';
import { changesChannels } from '../features/changes/channels.ts';
import { chatChannels } from '../features/chat/channels.ts';
import { debugChannels } from '../features/debug/channels.ts';
import { editorChannels } from '../features/editor/channels.ts';
import { gitChannels } from '../features/git/channels.ts';
import { handoffChannels } from '../features/handoff/channels.ts';
import { healthChannels } from '../features/health/channels.ts';
import { linkChannels } from '../features/links/channels.ts';
import { mcpChannels } from '../features/mcp/channels.ts';
import { memoriesChannels } from '../features/memories/channels.ts';
import { settingsChannels } from '../features/preferences/channels.ts';
import { previewChannels } from '../features/preview/channels.ts';
import { problemsChannels } from '../features/problems/channels.ts';
import { reportChannels } from '../features/reports/channels.ts';
import { retrievalChannels } from '../features/retrieval/channels.ts';
import { runChannels } from '../features/run/channels.ts';
import { searchChannels } from '../features/search/channels.ts';
import { secretChannels } from '../features/secrets/channels.ts';
import { serialChannels } from '../features/serial/channels.ts';
import { terminalChannels } from '../features/terminal/channels.ts';
import { fileChannels, workspaceChannels } from '../features/workspace/channels.ts';
import { shellChannels } from '../shell/channels.ts';
import type { Method } from './channel.ts';
import { bridgeChannels } from './channels.ts';

export const table = {
  ...bridgeChannels,
  ...accountChannels,
  ...agentChannels,
  ...changesChannels,
  ...chatChannels,
  ...debugChannels,
  ...editorChannels,
  ...gitChannels,
  ...handoffChannels,
  ...healthChannels,
  ...linkChannels,
  ...mcpChannels,
  ...memoriesChannels,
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
  ...terminalChannels,
  ...fileChannels,
  ...workspaceChannels,
};

export type DesktopIDE = { readonly [M in keyof typeof table]: Method<(typeof table)[M]> };
