/** What the page needs once a folder is open, and the welcome screen does without: it loads after the first paint. */
import { hasDesktop } from './bridge/page/bridge.ts';
import { installAgent } from './features/agent/page/install.tsx';
import { installUndo } from './features/changes/page/apply.ts';
import { installChat } from './features/chat/page/install.ts';
import { installCompletion } from './features/completion/page/install.ts';
import { installComposer } from './features/composer/page/install.tsx';
import { installDatasets } from './features/datasets/page/install.ts';
import { installDebug } from './features/debug/page/install.tsx';
import { installDemos } from './features/demos/page/install.ts';
import { installEditor } from './features/editor/page/install.tsx';
import { installExplorer } from './features/explorer/page/install.tsx';
import { installGit } from './features/git/page/install.tsx';
import { installHandoff } from './features/handoff/page/install.ts';
import { installInlineEdit } from './features/inline-edit/page/install.ts';
import { installMarkdown } from './features/markdown/page/install.tsx';
import { installMcp } from './features/mcp/page/install.ts';
import { installMemories } from './features/memories/page/install.ts';
import { installMis } from './features/mis/page/install.ts';
import { installPlans } from './features/plans/page/install.ts';
import { installPreview } from './features/preview/page/install.tsx';
import { installProblems } from './features/problems/page/install.ts';
import { installQuickOpen } from './features/quick-open/page/install.ts';
import { installRetrieval } from './features/retrieval/page/install.ts';
import { installRobotics } from './features/robotics/page/install.tsx';
import { installRun } from './features/run/page/install.tsx';
import { installSearch } from './features/search/page/install.ts';
import { installSecrets } from './features/secrets/page/install.ts';
import { installSerialHelp } from './features/serial-help/page/install.tsx';
import { installSettings } from './features/settings/page/install.ts';
import { installSolutions } from './features/solutions/page/install.tsx';
import { installSuggestions } from './features/suggestions/page/install.tsx';
import { installTerminals } from './features/terminal/page/install.ts';
import { installTerminalHelp } from './features/terminal-help/page/install.tsx';
import { installUpdates } from './features/updates/page/install.ts';

export { AiColumn } from './features/chat/page/ai-column.tsx';
export { Panes } from './features/editor/page/panes.tsx';

/** What works on the person's machine is not there in a tab of the platform's website. */
const onDesktop = (install: () => void) => (hasDesktop ? install : () => {});

/** In this order. */
export const features: readonly (() => void)[] = [
  installSettings,
  onDesktop(installSecrets),
  onDesktop(installUndo),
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
  onDesktop(installSerialHelp),
  onDesktop(installDebug),
  installInlineEdit,
  onDesktop(installTerminalHelp),
  installComposer,
  onDesktop(installRetrieval),
  onDesktop(installHandoff),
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
