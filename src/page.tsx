/**
 * The page's start, top to bottom. Each feature installs itself; one that fails leaves the rest usable and
 * says so.
 */
import './ui/base.css';
import { render } from 'preact';
import { desktopIDE } from './bridge/page/bridge.ts';
import { installChat } from './features/chat/page/install.ts';
import { installKeys } from './features/commands/page/keys.ts';
import { installComposer } from './features/composer/page/install.tsx';
import { Dialogs } from './features/dialogs/page/dialogs.tsx';
import { installEditor } from './features/editor/page/install.ts';
import { installExplorer } from './features/explorer/page/install.tsx';
import { installHealth } from './features/health/page/health-footer.tsx';
import { installLayout } from './features/layout/page/install.ts';
import { overlays } from './features/layout/page/places.ts';
import { Workbench } from './features/layout/page/workbench.tsx';
import { watchPageFailures } from './features/reports/page/failures.ts';
import { DevLog, installDevLogKey } from './features/status/page/dev-log.tsx';
import { showFailure, showStatus } from './features/status/page/status.ts';
import { installWorkspace } from './features/workspace/page/install.tsx';
import { installShellDialogs } from './shell/page/dialogs.tsx';
import { installWindow } from './shell/page/window.ts';
import { installTips } from './ui/tips.ts';

installWindow();
installShellDialogs();
watchPageFailures({ showStatus, report: desktopIDE.reportRendererError });

/** In this order; what one gives back is waited for before the first paint. */
const features: readonly (() => unknown)[] = [
  installDevLogKey,
  installTips,
  installLayout,
  installHealth,
  installKeys,
  installEditor,
  installExplorer,
  installComposer,
  installWorkspace,
  installChat,
];

for (const install of features) {
  try {
    await install();
  } catch (error) {
    console.error(error);
    showFailure(error);
  }
}

function Page() {
  return (
    <>
      <Workbench />
      {overlays.value.map((overlay) => (
        <overlay.view key={overlay.id} />
      ))}
      <Dialogs />
      <DevLog />
    </>
  );
}

render(<Page />, document.body);
