/**
 * The page's start, top to bottom. Each feature installs itself; one that fails leaves the rest usable and
 * says so.
 */
import './bridge/page/connect.ts';
import './features/web/page/connect.ts';
import './ui/base.css';
import { render } from 'preact';
import { desktopIDE, hasDesktop } from './bridge/page/bridge.ts';
import { installAccount } from './features/account/page/install.ts';
import { installAgent } from './features/agent/page/install.tsx';
import { installUndo } from './features/changes/page/apply.ts';
import { AiColumn } from './features/chat/page/ai-column.tsx';
import { installChat } from './features/chat/page/install.ts';
import { installCompletion } from './features/completion/page/install.ts';
import { installComposer } from './features/composer/page/install.tsx';
import { installDatasets } from './features/datasets/page/install.ts';
import { installDebug } from './features/debug/page/install.tsx';
import { installDemos } from './features/demos/page/install.ts';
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
import { installMis } from './features/mis/page/install.ts';
import { installPlans } from './features/plans/page/install.ts';
import { installPreview } from './features/preview/page/install.tsx';
import { installProblems } from './features/problems/page/install.ts';
import { installQuickOpen } from './features/quick-open/page/install.ts';
import { watchPageFailures } from './features/reports/page/failures.ts';
import { installRetrieval } from './features/retrieval/page/install.ts';
import { installRobotics } from './features/robotics/page/install.tsx';
import { installRun } from './features/run/page/install.tsx';
import { installSearch } from './features/search/page/install.ts';
import { installSecrets } from './features/secrets/page/install.ts';
import { installSerial } from './features/serial-help/page/install.tsx';
import { installSettings } from './features/settings/page/install.ts';
import { installSolutions } from './features/solutions/page/install.tsx';
import { DevLog, installDevLogKey } from './features/status/page/dev-log.tsx';
import { showFailure, showStatus } from './features/status/page/status.ts';
import { installSuggestions } from './features/suggestions/page/install.tsx';
import { installTerminals } from './features/terminal/page/install.ts';
import { installTerminalHelp } from './features/terminal-help/page/install.tsx';
import { installUpdates } from './features/updates/page/install.ts';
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
watchPageFailures({ showStatus, showFailure, report: desktopIDE.reportRendererError });

/** What works on the person's machine is not there in a tab of the platform's website. */
const onDesktop = (install: () => unknown) => (hasDesktop ? install : () => {});

/** In this order; what one gives back is waited for before the first paint. */
const features: readonly (() => unknown)[] = [
  stopBrowserHabits,
  watchTyping,
  installSettings,
  installDevLogKey,
  installTips,
  installLayout,
  installAccount,
  onDesktop(installSecrets),
  installHealth,
  onDesktop(installUndo),
  installKeys,
  // Before the editors: those let go of what they keep once they have agreed that the window closes.
  onDesktop(installTerminals),
  installEditor,
  onDesktop(installProblems),
  installCompletion,
  onDesktop(installExplorer),
  installQuickOpen,
  onDesktop(installSearch),
  installSuggestions,
  onDesktop(installSolutions),
  onDesktop(installDatasets),
  onDesktop(installMis),
  onDesktop(installGit),
  onDesktop(installMarkdown),
  onDesktop(installPreview),
  onDesktop(installRobotics),
  onDesktop(installRun),
  onDesktop(installSerial),
  onDesktop(installDebug),
  installInlineEdit,
  onDesktop(installTerminalHelp),
  installComposer,
  onDesktop(installRetrieval),
  onDesktop(installHandoff),
  installWorkspace,
  onDesktop(installMcp),
  onDesktop(installMemories),
  onDesktop(installUpdates),
  installAgent,
  onDesktop(installDemos),
  // After the agent: its work in a folder ends before the folder's chats are put away.
  installChat,
  // After the chats: a plan is a turn of one.
  onDesktop(installPlans),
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
