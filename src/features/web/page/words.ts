/**
 * What becomes of each request of the page's in a browser tab, where no host runs. `DESKTOP` is for what needs the
 * person's own machine: it is refused, so leave out what would ask for it (`needsDesktop`). A channel that is missing here
 * does not compile. What the host tells by itself is not told here, but for the agent's events and other tabs' chats.
 */
import type { Answer, RequestChannel, SendChannel } from '../../../bridge/channel.ts';
import type { table } from '../../../bridge/table.ts';
import { recordOf } from '../../../json.ts';
import { NOBODY } from '../../account/account.ts';
import type { AuthState } from '../../account/channels.ts';
import { askChat, askPrompt } from '../../agent/ask.ts';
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

export const DESKTOP = 'desktop';

type Table = typeof table;
type Word<C> =
  C extends RequestChannel<infer P, infer A>
    ? typeof DESKTOP | ((payload: P, signal: AbortSignal) => Given<A> | Promise<Given<A>>)
    : C extends SendChannel<infer P>
      ? typeof DESKTOP | ((payload: P) => void)
      : never;
type Given<A> = A | Answer<A>;

export type Words = {
  readonly [M in keyof Table as Table[M] extends { kind: 'push' } ? never : M]: Word<Table[M]>;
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

const refuse = (message: string) => ({ ok: false, message }) as const;

/** What the agent is told of a tool that only the desktop has. */
const notDone = (isDeclined: boolean) => ({
  ok: false,
  ...(isDeclined && { user_denied: true }),
  exit_code: null,
  stdout: '',
  stderr: '',
  error: isDeclined ? 'The user declined.' : NOT_AVAILABLE,
});

function authState(): AuthState {
  const { authenticated = false, auth } = window.__KUV_WEB_USER__ ?? {};
  return { authenticated, auth: { ...NOBODY, updatedAt: '', ...auth } };
}

/** A tab that knows nothing of this one. */
function openTab(path: string) {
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
  const reply = recordOf(await getJson('api/ide/diagnostics'));
  const { configured, reachable, message } = recordOf(reply.gcp_api);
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

export const wordsWith = ({ openLine, cut, resume }: ReturnType<typeof createLines>): Words => ({
  clipboardReadText: async () => ({ text: await navigator.clipboard.readText() }),
  clipboardWriteText: async (given) => {
    await navigator.clipboard.writeText(typeof given === 'string' ? given : given.text);
    return {};
  },
  getAuthState: authState,
  startLoginFlow: () => {
    location.assign(joinUrl('individual_user'));
    return { authenticated: false, started: true };
  },
  cancelLoginFlow: DESKTOP,
  refreshUserProfile: () => {
    location.reload();
    return authState();
  },
  clearAuthState: () => refuse('Sign out from the site header or account menu.'),
  aiPrompt: (request, signal) => askPrompt(request, services, signal),
  aiChat: (request, signal) => askChat(request, services, signal),
  startAiAgentStream: (request) => streamAgent(openLine('agent', request), request, services),
  stopAiAgentStream: () => cut('agent'),
  startAiAgentResumeStream: ({ permission_id, approved, run }) =>
    resume('web', 'sorvik/ai-chat-resume', { permission_id, approved: Boolean(approved) }, run),
  stopAiAgentResumeStream: () => cut('web'),
  startAiAgentTerminalResumeStream: ({ terminal_id, user_denied = false, run }) =>
    resume('shell', 'sorvik/ai-chat-terminal-resume', { terminal_id, result: notDone(user_denied) }, run),
  stopAiAgentTerminalResumeStream: () => cut('shell'),
  startAiAgentMcpResumeStream: ({ mcp_id, user_denied = false, run }) =>
    resume('mcp', 'sorvik/ai-chat-mcp-resume', { mcp_id, result: notDone(user_denied) }, run),
  stopAiAgentMcpResumeStream: () => cut('mcp'),
  startAiAgentSerialResumeStream: ({ serial_id, user_denied = false, run }) =>
    resume('serial', 'sorvik/ai-chat-serial-resume', { serial_id, result: notDone(user_denied) }, run),
  stopAiAgentSerialResumeStream: () => cut('serial'),
  startAiStream: (request) => streamGeneration(openLine('generate'), request, services),
  stopAiStream: () => cut('generate'),
  changeByAgent: DESKTOP,
  undoBatch: DESKTOP,
  getUndoableBatches: () => ({ batches: [] }),
  readWorkspaceChatTabs: ({ id }) => ({ payload: readKeptChats(id) }),
  writeWorkspaceChatTabs: ({ data }) => ({ refused: changeKeptChats(data) }),
  readAiHistory: () => ({ kept: readHistory() }),
  keepAiHistory: ({ kept }) => {
    keepHistory(kept);
    return {};
  },
  debugStart: DESKTOP,
  debugCommand: DESKTOP,
  debugStop: DESKTOP,
  debugInput: DESKTOP,
  debugFollow: DESKTOP,
  monacoDraftsSync: (sync) => {
    syncDrafts(sync);
    return {};
  },
  changeDraft: (change) => ({ isKnown: changeDraft(change) }),
  monacoDraftsLoad: () => ({ snapshot: {} }),
  takeUntitledDrafts: async ({ window }) => ({ drafts: await takeDrafts(window) }),
  leaveDrafts: DESKTOP,
  getUnsavedTexts: () => ({ drafts: {} }),
  getGitStatus: DESKTOP,
  getGitFiles: DESKTOP,
  gitInit: DESKTOP,
  gitStageFile: DESKTOP,
  gitStageAll: DESKTOP,
  gitUnstageFile: DESKTOP,
  gitUnstageAll: DESKTOP,
  gitDiffFile: DESKTOP,
  gitCommit: DESKTOP,
  gitSetAuthor: DESKTOP,
  getGitHistory: DESKTOP,
  gitCommitContext: DESKTOP,
  getGitBranches: DESKTOP,
  gitCreateBranch: DESKTOP,
  gitSwitchBranch: DESKTOP,
  gitMergeStatus: DESKTOP,
  gitMergeBranch: DESKTOP,
  gitMergeAbort: DESKTOP,
  gitMergeContinue: DESKTOP,
  gitResolveConflict: DESKTOP,
  gitGetRemotes: DESKTOP,
  gitSetRemote: DESKTOP,
  gitFetch: DESKTOP,
  gitPull: DESKTOP,
  gitPush: DESKTOP,
  gitSyncStatus: DESKTOP,
  gitSignIn: DESKTOP,
  gitTokenState: DESKTOP,
  gitTokenSet: DESKTOP,
  gitTokenClear: DESKTOP,
  gitCreatePr: DESKTOP,
  cloneRepo: DESKTOP,
  consumeCorvelBridge: () => ({ payload: null }),
  probeSystemHealth: probe,
  getBuildInfo: () => ({ info: buildInfo() }),
  openExternalUrl: ({ kind }) => openTab(kind === 'docs' ? 'docs' : ''),
  mcpList: () => ({ ok: true, tools: [], servers: [], path: '', message: NO_MCP }),
  mcpLook: DESKTOP,
  mcpDecide: DESKTOP,
  mcpGetConfig: () => ({ ...refuse(NO_MCP), servers: {} }),
  mcpSaveConfig: () => refuse(NO_MCP),
  mcpEnableDemo: () => refuse(NO_MCP),
  mcpCallTool: () => ({ ...refuse(NO_MCP), error: NO_MCP }),
  memoriesList: () => ({ memories: [], path: '' }),
  memoriesAdd: () => refuse(NO_MEMORIES),
  memoriesDelete: () => refuse(NO_MEMORIES),
  memoriesClear: () => refuse(NO_MEMORIES),
  composerAgentPlan: DESKTOP,
  composerCheckpointSave: () => ({}),
  composerCheckpointLoad: () => ({ needsPrompt: false, doc: null }),
  composerCheckpointClear: () => ({}),
  isIdeBackendPreviewUrl: DESKTOP,
  findWorkspacePreview: DESKTOP,
  resolveLivePreviewUrl: DESKTOP,
  probePreviewUrl: DESKTOP,
  openPreviewUrl: DESKTOP,
  openDevServerUrl: () => refuse('No dev server in browser IDE.'),
  serveFolder: DESKTOP,
  lintFiles: DESKTOP,
  reportRendererError: () => ({}),
  testSentry: DESKTOP,
  testBackendSentry: DESKTOP,
  ragGetStatus: DESKTOP,
  ragRebuild: DESKTOP,
  ragSearch: DESKTOP,
  getProjectIndex: () => ({ text: '', pathsCount: 0, builtAt: 0, building: false }),
  buildComposerBundle: DESKTOP,
  runStart: DESKTOP,
  runStop: DESKTOP,
  runValidate: DESKTOP,
  pickRunTarget: DESKTOP,
  runInput: DESKTOP,
  runResize: DESKTOP,
  packageProject: DESKTOP,
  taskStart: DESKTOP,
  taskStop: DESKTOP,
  taskInput: DESKTOP,
  taskResize: DESKTOP,
  searchInFiles: DESKTOP,
  previewReplaceInFiles: DESKTOP,
  replaceInFiles: DESKTOP,
  restoreFiles: DESKTOP,
  readRestorePoints: DESKTOP,
  keepRestorePoints: DESKTOP,
  secureCredentialSet: DESKTOP,
  secureCredentialClear: DESKTOP,
  secureCredentialState: () => ({ secureStorageAvailable: false, keys: {} }),
  iotListPorts: DESKTOP,
  iotConnect: DESKTOP,
  iotDisconnect: DESKTOP,
  iotWrite: DESKTOP,
  iotGetLogBuffer: () => NO_DEVICE,
  syncIotContext: () => ({ synced: false }),
  getSettings: () => ({ settings: readSettings() }),
  saveSettings: ({ settings }) => {
    saveSettings(settings);
    return {};
  },
  importVsCodeSettings: DESKTOP,
  closeWindow: () => refuse('Close this browser tab manually.'),
  quit: DESKTOP,
  openDocs: () => openTab('docs'),
  watchWebView: DESKTOP,
  reloadWebView: DESKTOP,
  startTerminal: DESKTOP,
  stopTerminal: DESKTOP,
  restartTerminal: DESKTOP,
  sendTerminalInput: DESKTOP,
  resizeTerminal: DESKTOP,
  getTerminalPrograms: DESKTOP,
  checkForUpdates: () => ({
    ok: true,
    channel: 'stable',
    hasUpdate: false,
    currentVersion: 'browser',
    latestVersion: 'browser',
    message: 'Use the packaged desktop app to check the release feed.',
  }),
  getUpdateState: DESKTOP,
  downloadLatestUpdate: DESKTOP,
  installDownloadedUpdate: DESKTOP,
  listFolder: DESKTOP,
  listFolderTree: () => ({ tree: [], isCut: false, isComplete: true }),
  lookForChanges: DESKTOP,
  readFile: DESKTOP,
  saveFile: DESKTOP,
  getFileTime: DESKTOP,
  createEntry: DESKTOP,
  renameEntry: DESKTOP,
  deleteEntry: DESKTOP,
  getActiveWorkspace: () => ({ workspace: '' }),
  openWorkspace: DESKTOP,
  setWorkspace: DESKTOP,
  createNewProjectWorkspace: DESKTOP,
  getRecentWorkspaces: () => ({ items: [] }),
  clearRecentWorkspaces: () => ({}),
  pickWorkspace: DESKTOP,
  pickFolderPath: DESKTOP,
  pickSaveFile: DESKTOP,
  pickFile: DESKTOP,
  saveWorkspaceAs: DESKTOP,
  duplicateWorkspace: DESKTOP,
  newWindow: () => openTab(''),
  newEmptyWindow: DESKTOP,
  enterpriseBridgeGetInfo: DESKTOP,
  enterpriseBridgePickImportFile: DESKTOP,
  enterpriseBridgeDropFile: DESKTOP,
  enterpriseBridgeImportFile: DESKTOP,
  enterpriseBridgeExportDataset: DESKTOP,
  enterpriseBridgeDeleteDataset: DESKTOP,
  enterpriseBridgePreviewDataset: DESKTOP,
  enterpriseBridgeGenerateDemoPack: DESKTOP,
  enterpriseBridgeOpenPath: DESKTOP,
  prepareGuidedDemoWorkspace: DESKTOP,
  syncGuidedDemoTemplate: DESKTOP,
  copyGuidedDemoAssets: DESKTOP,
  runGuidedDemoShell: DESKTOP,
  startGuidedDemoServer: DESKTOP,
  stopGuidedDemoServer: DESKTOP,
  roboticsErAnalyze: DESKTOP,
  roboticsErTaskPlan: DESKTOP,
  roboticsErKpiDashboard: DESKTOP,
  roboticsErScaffold: DESKTOP,
  roboticsErLiveWatchStart: DESKTOP,
  roboticsErLiveWatchPushFrame: DESKTOP,
  roboticsErLiveWatchStop: DESKTOP,
  roboticsErEdgeCtl: DESKTOP,
  roboticsErFleetPoll: DESKTOP,
  enterpriseWhyNoExport: DESKTOP,
  enterpriseExportChart: DESKTOP,
  enterpriseShareExportFile: DESKTOP,
  enterpriseMisAiChat: DESKTOP,
  enterpriseOpenSalesDemoScript: DESKTOP,
});
