/**
 * The page's start, top to bottom: what the welcome screen needs, the first paint, then `rest-of-page.tsx`. Each feature
 * installs itself; one that fails leaves the rest usable and says so.
 */
import './bridge/page/connect.ts';
import './features/web/page/connect.ts';
import './ui/base.css';
import { render } from 'preact';
import { awaitMore, desktopIDE } from './bridge/page/bridge.ts';
import { installAccount } from './features/account/page/install.ts';
import { confirm, Dialogs } from './features/dialogs/page/dialogs.tsx';
import { installHealth } from './features/health/page/health-footer.tsx';
import { installPreferences } from './features/preferences/page/install.ts';
import { DevLog, installDevLogKey } from './features/status/page/dev-log.tsx';
import { showFailure, showStatus } from './features/status/page/status.ts';
import { watchPageFailures } from './features/telemetry/page/failures.ts';
import { installWelcome } from './features/welcome/page/install.tsx';
import { WelcomeScreen } from './features/welcome/page/welcome.tsx';
import { installLayout } from './features/workbench/page/install.ts';
import { installKeys } from './features/workbench/page/keys.ts';
import { Places } from './features/workbench/page/part.tsx';
import { overlays } from './features/workbench/page/places.ts';
import { Workbench } from './features/workbench/page/workbench.tsx';
import { installShellDialogs } from './shell/page/dialogs.tsx';
import { installWindow } from './shell/page/window.ts';
import { stopBrowserHabits } from './ui/browser-habits.ts';
import { leadThroughButtons } from './ui/button-rows.ts';
import { heedDoubleClicks } from './ui/double-click.ts';
import { heedEscapes } from './ui/escape.ts';
import { afterFirstPaint } from './ui/first-paint.ts';
import { installTips } from './ui/tips.ts';
import { watchTyping } from './ui/typing.ts';
import { bringLater, isWhole, wholePage } from './ui/whole-page.ts';

let rest: typeof import('./rest-of-page.tsx');
bringLater(
  async () => {
    rest = await import('./rest-of-page.tsx');
    for (const install of rest.features) void begin(install);
  },
  () => begun,
);
awaitMore(new Promise<void>((resolve) => void isWhole.subscribe((is) => is && resolve())));

installWindow();
installShellDialogs();
watchPageFailures({ showStatus, showFailure, report: desktopIDE.reportRendererError });

/** In this order; what one gives back is waited for before the first paint. */
const features: readonly (() => unknown)[] = [
  stopBrowserHabits,
  leadThroughButtons,
  heedDoubleClicks,
  heedEscapes,
  watchTyping,
  installPreferences,
  installDevLogKey,
  installTips,
  installLayout,
  installAccount,
  installHealth,
  installKeys,
  installWelcome,
];

/** A feature that takes longer than this, in ms, comes in when it is ready. */
const PATIENCE = 3000;

async function begin(install: () => unknown): Promise<void> {
  try {
    await install();
  } catch (error) {
    console.error(error);
    showFailure(error);
  }
}

/** These draw an open folder, and none opens before they are there. */
const Editors = () => <rest.Panes />;
const Assistant = () => <rest.AiColumn />;

function Page() {
  return (
    <>
      <Workbench editors={Editors} assistant={Assistant} welcome={WelcomeScreen} />
      <Places of={overlays.value} />
      <Dialogs />
      <DevLog />
    </>
  );
}

const patience = () => new Promise<void>((resolve) => setTimeout(resolve, PATIENCE));

let begun: Promise<unknown> = Promise.resolve();

/** Not awaited by this file: the rest needs parts of it, so it loads only once this has run to its end. */
async function start(): Promise<void> {
  begun = Promise.race([Promise.all(features.map(begin)), patience()]);
  await begun;
  render(<Page />, document.body);
  // A window that nobody sees is never painted.
  await Promise.race([new Promise<void>((resolve) => afterFirstPaint(resolve)), patience()]);
  await wholePage().catch(offerToLoadAgain);
}

async function offerToLoadAgain(): Promise<void> {
  const isWanted = await confirm({
    title: 'Part of this window could not be loaded.',
    message: 'What you have typed is kept.',
    confirmLabel: 'Load again',
    unasked: true,
  });
  if (isWanted) location.reload();
}

void start();
