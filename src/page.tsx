/**
 * The page's start, top to bottom. Each feature installs itself; one that fails leaves the rest usable and
 * says so.
 */
import './ui/base.css';
import { render } from 'preact';
import { desktopIDE } from './bridge/page/bridge.ts';
import { Dialogs } from './features/dialogs/page/dialogs.tsx';
import { watchPageFailures } from './features/reports/page/failures.ts';
import { showStatus, statusText } from './features/status/page/status.ts';
import { installShellDialogs } from './shell/page/dialogs.tsx';
import { installWindow } from './shell/page/window.ts';

installWindow();
installShellDialogs();
watchPageFailures({ showStatus, report: desktopIDE.reportRendererError });

function Page() {
  return (
    <>
      <main>{statusText}</main>
      <Dialogs />
    </>
  );
}

render(<Page />, document.body);
