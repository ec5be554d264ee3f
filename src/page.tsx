/**
 * The page's start, top to bottom. Each feature installs itself; one that fails leaves the rest usable and
 * says so.
 */
import './bridge/page/connect.ts';
import './ui/base.css';
import { render } from 'preact';
import { desktopIDE } from './bridge/page/bridge.ts';
import { installAccount } from './features/account/page/install.ts';
import { installAgent } from './features/agent/page/install.tsx';
import { installUndo } from './features/changes/page/apply.ts';
import { AiColumn } from './features/chat/page/ai-column.tsx';
import { installChat } from './features/chat/page/install.ts';
import { installCompletion } from './features/completion/page/install.ts';
import { installComposer } from './features/composer/page/install.tsx';
import { installDebug } from './features/debug/page/install.tsx';
import { Dialogs } from './features/dialogs/page/dialogs.tsx';
import { installEditor } from './features/editor/page/install.tsx';
import { Panes } from './features/editor/page/panes.tsx';
import { installExplorer } from './features/explorer/page/install.tsx';
import { installGit } from './features/git/page/install.tsx';
import { installHandoff } from './features/handoff/page/install.ts';
import { installHealth } from './features/health/page/health-footer.tsx';
import { installInlineEdit } from './features/inline-edit/page/install.ts';
import { installMarkdown } from './features/markdown/page/install.tsx';
import { installMcp } from './features/mcp/page/install.ts';
import { installMemories } from './features/memories/page/install.ts';
import { installPreview } from './features/preview/page/install.tsx';
import { installProblems } from './features/problems/page/install.ts';
import { installQuickOpen } from './features/quick-open/page/install.ts';
import { watchPageFailures } from './features/reports/page/failures.ts';
import { installRetrieval } from './features/retrieval/page/install.ts';
import { installRun } from './features/run/page/install.tsx';
import { installSearch } from './features/search/page/install.ts';
import { installSecrets } from './features/secrets/page/install.ts';
import { installSerial } from './features/serial-help/page/install.tsx';
import { installSettings } from './features/settings/page/install.ts';
import { DevLog, installDevLogKey } from './features/status/page/dev-log.tsx';
import { showFailure, showStatus } from './features/status/page/status.ts';
import { installTerminals } from './features/terminal/page/install.ts';
import { installTerminalHelp } from './features/terminal-help/page/install.tsx';
import { installWorkspace } from './features/welcome/page/install.tsx';
import { WelcomeScreen } from './features/welcome/page/welcome.tsx';
import { installLayout } from './features/workbench/page/install.ts';
import { installKeys } from './features/workbench/page/keys.ts';
import { Places } from './features/workbench/page/part.tsx';
import { overlays } from './features/workbench/page/places.ts';
import { Workbench } from './features/workbench/page/workbench.tsx';
import { installShellDialogs } from './shell/page/dialogs.tsx';
import { installWindow } from './shell/page/window.ts';
import { stopBrowserHabits } from './ui/browser-habits.ts';
import { installTips } from './ui/tips.ts';
import { watchTyping } from './ui/typing.ts';

installWindow();
installShellDialogs();
watchPageFailures({ showStatus, report: desktopIDE.reportRendererError });

/** In this order; what one gives back is waited for before the first paint. */
const features: readonly (() => unknown)[] = [
  stopBrowserHabits,
  watchTyping,
  installSettings,
  installDevLogKey,
  installTips,
  installLayout,
  installAccount,
  installSecrets,
  installHealth,
  installUndo,
  installKeys,
  // Before the editors: those let go of what they keep once they have agreed that the window closes.
  installTerminals,
  installEditor,
  installProblems,
  installCompletion,
  installExplorer,
  installQuickOpen,
  installSearch,
  installGit,
  installMarkdown,
  installPreview,
  installRun,
  installSerial,
  installDebug,
  installInlineEdit,
  installTerminalHelp,
  installComposer,
  installRetrieval,
  installHandoff,
  installWorkspace,
  installMcp,
  installMemories,
  installAgent,
  // After the agent: its work in a folder ends before the folder's chats are put away.
  installChat,
];

/** A feature that takes longer than this, in ms, comes in when it is ready. */
const PATIENCE = 3000;

const installed = features.map(async (install) => {
  try {
    await install();
  } catch (error) {
    console.error(error);
    showFailure(error);
  }
});
await Promise.race([Promise.all(installed), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);

function Page() {
  return (
    <>
      <Workbench editors={Panes} assistant={AiColumn} welcome={WelcomeScreen} />
      <Places of={overlays.value} />
      <Dialogs />
      <DevLog />
    </>
  );
}

render(<Page />, document.body);
