/**
 * What the page is answered in a browser tab, where no host runs. Whatever is missing here needs the person's own machine
 * and is refused, so leave out what would ask for it (`needsDesktop`). What the host tells by itself is not told here, but
 * for the agent's events and other tabs' chats.
 */
import type { Answer, RequestChannel, SendChannel } from '../../../bridge/channel.ts';
import type { table } from '../../../bridge/table.ts';
import { recordOf } from '../../../json.ts';
import { NOBODY } from '../../account/account.ts';
import type { AuthState } from '../../account/channels.ts';
import { askChat, askPrompt } from '../../agent/ask.ts';
import { notRun } from '../../agent/protocol.ts';
import { streamAgent, streamGeneration } from '../../agent/streams.ts';
import type { BuildInfo, SystemHealth } from '../../health/channels.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import { DEFAULT_BAUD_RATE, type IotLogSnapshot } from '../../serial/channels.ts';
import { type createLines, services } from './agent.ts';
import {
  changeDraft,
  changeKeptChats,
  keepHistory,
  readHistory,
  readKeptChats,
  readSettings,
  saveSettings,
  syncDrafts,
  takeDrafts,
} from './kept.ts';
import { getJson, joinUrl } from './platform.ts';

type Table = typeof table;
/**
 * A request's word gets a signal and may answer at once or later; a send's word gives nothing
 * back. The page never calls a push, so `Words` leaves those out.
 */
type Word<C> =
  C extends RequestChannel<infer P, infer A>
    ? (payload: P, signal: AbortSignal) => Given<A> | Promise<Given<A>>
    : C extends SendChannel<infer P>
      ? (payload: P) => void
      : never;
/**
 * A word may give only its fields, such as `{ text }`, to which the twin adds `ok: true`, or a
 * whole answer with an `ok` of its own.
 */
type Given<A> = A | Answer<A>;

/**
 * Each word is optional: for a request that has none the twin answers with `NOT_AVAILABLE`.
 */
export type Words = {
  readonly [M in keyof Table as Table[M] extends { kind: 'push' } ? never : M]?: Word<Table[M]>;
};

export const NOT_AVAILABLE =
  'Not available in the browser IDE. Use the desktop app for local workspace, terminal, and device IO.';

const NO_MCP = 'MCP requires the desktop QAV app';
const NO_MEMORIES = 'Memories require the desktop QAV app';

const NO_DEVICE: IotLogSnapshot = {
  connected: false,
  path: '',
  baudRate: DEFAULT_BAUD_RATE,
  text: '',
  lineCount: 0,
  updatedAt: 0,
  simulated: false,
};

/**
 * This `ok: false` is spread over the twin's `ok: true`, which is how a word refuses without
 * throwing.
 */
const refuse = (message: string) => ({ ok: false, message }) as const;

/** What the agent is told of a tool that only the desktop has. */
const notDone = (isDeclined: boolean) => ({
  ...notRun(isDeclined ? 'The user declined.' : NOT_AVAILABLE),
  ...(isDeclined && { user_denied: true }),
});

/**
 * Read from the window at each call. What the server's page gives in `auth` goes over the fields
 * of `NOBODY`, so a page without a user still yields a complete state.
 */
function authState(): AuthState {
  const { authenticated = false, auth } = window.__KUV_WEB_USER__ ?? {};
  return { authenticated, auth: { ...NOBODY, updatedAt: '', ...auth } };
}

/** A tab that knows nothing of this one. */
function openTab(path: string) {
  // With 'noopener' the browser returns null whether or not a tab opened, so there is no result
  // worth passing on.
  window.open(joinUrl(path), '_blank', 'noopener,noreferrer');
  return {};
}

const buildInfo = (): BuildInfo => ({
  appName: DISPLAY_NAME,
  version: '0.1.0-web',
  channel: 'stable',
  platform: navigator.platform ?? 'web',
  arch: 'web',
  devServerUrl: '',
  ideBackendOrigin: new URL(joinUrl('')).origin,
});

/** As the platform's server sees itself. */
async function probe(): Promise<SystemHealth> {
  // If the request fails or its body is not JSON, this throws and the twin answers with a failure
  // instead of a health report.
  const reply = recordOf(await getJson('api/ide/diagnostics'));
  const { configured, reachable, message } = recordOf(reply.gcp_api);
  // Both are needed: a service that is configured but not reachable makes `isThere` false, and
  // `overall_ok` with it. What a tab cannot look at, such as disk and compilers, is reported as
  // not ok but does not count towards the whole.
  const isThere = Boolean(configured && reachable);
  const elsewhere = { ok: false, message: NOT_AVAILABLE };
  return {
    ts: Date.now(),
    overall_ok: isThere,
    checks: {
      internet: { ok: navigator.onLine },
      backend_api: { ok: true },
      gcp_api: {
        ok: isThere,
        configured: !!configured,
        reachable: !!reachable,
        message: String(message ?? ''),
      },
      workspace_disk: elsewhere,
      compilers: { php: elsewhere, node: elsewhere, python: elsewhere },
    },
  };
}

/**
 * Takes the lines of one tab, so the words that start a stream and those that stop it share the
 * same map of open lines.
 */
export const wordsWith = ({ openLine, cut, resume }: ReturnType<typeof createLines>): Words => ({
  clipboardReadText: async () => ({ text: await navigator.clipboard.readText() }),
  clipboardWriteText: async (given) => {
    // The page may pass the bare text or an object that holds it.
    await navigator.clipboard.writeText(typeof given === 'string' ? given : given.text);
    return {};
  },
  getAuthState: authState,
  // The tab leaves for the login page, so this answer says only that the login has begun, never
  // that it succeeded.
  startLoginFlow: () => {
    location.assign(joinUrl('individual_user'));
    return { authenticated: false, started: true };
  },
  // The user is known only from what the server wrote into the page, so it takes a reload to learn
  // anything new. The state returned here is still the old one.
  refreshUserProfile: () => {
    location.reload();
    return authState();
  },
  clearAuthState: () => refuse('Sign out from the site header or account menu.'),
  // The prompt and the chat are answered once and get the request's own signal, which fires when
  // the page gives up. The streams below answer through pushes and end by `cut` instead.
  aiPrompt: (request, signal) => askPrompt(request, services, signal),
  aiChat: (request, signal) => askChat(request, services, signal),
  // Opening the line ends the agent's earlier stream and binds the `run` of this request to each
  // event, by which the page tells the runs apart.
  startAiAgentStream: (request) => streamAgent(openLine('agent', request), request, services),
  stopAiAgentStream: () => cut('agent'),
  // Each kind of resume has a line of its own, so a new one ends an earlier one of its kind and
  // leaves the agent's stream alone.
  startAiAgentResumeStream: ({ permission_id, approved, run }) =>
    resume('web', 'sorvik/ai-chat-resume', { permission_id, approved: Boolean(approved) }, run),
  stopAiAgentResumeStream: () => cut('web'),
  // No terminal runs in a tab, so the agent is always told that its tool did not run: with
  // `user_denied` because the user declined, otherwise because it is not available here. The words
  // for MCP and serial do the same.
  startAiAgentTerminalResumeStream: ({ terminal_id, user_denied = false, run }) =>
    resume('shell', 'sorvik/ai-chat-terminal-resume', { terminal_id, result: notDone(user_denied) }, run),
  stopAiAgentTerminalResumeStream: () => cut('shell'),
  startAiAgentMcpResumeStream: ({ mcp_id, user_denied = false, run }) =>
    resume('mcp', 'sorvik/ai-chat-mcp-resume', { mcp_id, result: notDone(user_denied) }, run),
  stopAiAgentMcpResumeStream: () => cut('mcp'),
  startAiAgentSerialResumeStream: ({ serial_id, user_denied = false, run }) =>
    resume('serial', 'sorvik/ai-chat-serial-resume', { serial_id, result: notDone(user_denied) }, run),
  stopAiAgentSerialResumeStream: () => cut('serial'),
  // No run is handed over here, so these events are pushed without a note.
  startAiStream: (request) => streamGeneration(openLine('generate'), request, services),
  stopAiStream: () => cut('generate'),
  getUndoableBatches: () => ({ batches: [] }),
  readWorkspaceChatTabs: ({ id }) => ({ payload: readKeptChats(id), isShared: false, atWork: [], since: 0 }),
  // The ids of changes that were not taken go back to the page. If the storage is full,
  // `changeKeptChats` throws and the twin answers with a failure.
  writeWorkspaceChatTabs: ({ data }) => ({ refused: changeKeptChats(data) }),
  readAiHistory: () => ({ kept: readHistory() }),
  keepAiHistory: ({ kept }) => {
    keepHistory(kept);
    return {};
  },
  // An entry whose text is blank deletes the kept draft of that path, so a sync also serves to
  // clear.
  monacoDraftsSync: (sync) => {
    syncDrafts(sync);
    return {};
  },
  changeDraft: (change) => ({ isKnown: changeDraft(change) }),
  // Nothing is restored by this way; the kept texts come back through `takeUntitledDrafts`, which
  // leaves out those that another open tab holds.
  monacoDraftsLoad: () => ({ snapshot: {} }),
  takeUntitledDrafts: async ({ window }) => ({ drafts: await takeDrafts(window) }),
  takeOpenTabs: () => ({ tabs: { paths: [] } }),
  getUnsavedTexts: () => ({ drafts: {} }),
  consumeCorvelBridge: () => ({ payload: null }),
  probeSystemHealth: probe,
  getBuildInfo: () => ({ info: buildInfo() }),
  // Only the docs have a page of their own; any other kind opens the platform's root.
  openExternalUrl: ({ kind }) => openTab(kind === 'docs' ? 'docs' : ''),
  // Reading the list succeeds with nothing in it and a message that says why, while the words that
  // would change or call something refuse.
  mcpList: () => ({ ok: true, tools: [], servers: [], path: '', message: NO_MCP }),
  mcpGetConfig: () => ({ ...refuse(NO_MCP), servers: {} }),
  mcpSaveConfig: () => refuse(NO_MCP),
  mcpEnableDemo: () => refuse(NO_MCP),
  mcpCallTool: () => ({ ...refuse(NO_MCP), error: NO_MCP }),
  memoriesList: () => ({ memories: [], path: '' }),
  memoriesAdd: () => refuse(NO_MEMORIES),
  memoriesDelete: () => refuse(NO_MEMORIES),
  memoriesClear: () => refuse(NO_MEMORIES),
  composerCheckpointSave: () => ({}),
  composerCheckpointLoad: () => ({ needsPrompt: false, doc: null }),
  composerCheckpointClear: () => ({}),
  openDevServerUrl: () => refuse('No dev server in browser IDE.'),
  reportRendererError: () => ({}),
  getProjectIndex: () => ({ text: '', pathsCount: 0, builtAt: 0, building: false }),
  secureCredentialState: () => ({ secureStorageAvailable: false, keys: {} }),
  iotGetLogBuffer: () => NO_DEVICE,
  syncIotContext: () => ({ synced: false }),
  getSettings: () => ({ settings: readSettings() }),
  // Merged key by key at the top level: saving one setting keeps the others, but a nested object
  // is replaced as a whole.
  saveSettings: ({ settings }) => {
    saveSettings(settings);
    return {};
  },
  closeWindow: () => refuse('Close this browser tab manually.'),
  openDocs: () => openTab('docs'),
  checkForUpdates: () => ({
    ok: true,
    channel: 'stable',
    hasUpdate: false,
    currentVersion: 'browser',
    latestVersion: 'browser',
    message: 'Use the packaged desktop app to check the release feed.',
  }),
  listFolderTree: () => ({ tree: [], isCut: false, isComplete: true, isPersonal: false }),
  getActiveWorkspace: () => ({ workspace: '' }),
  getRecentWorkspaces: () => ({ items: [] }),
  clearRecentWorkspaces: () => ({}),
  newWindow: () => openTab(''),
});
