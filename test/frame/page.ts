/** Fills every place of the frame with something small, so that a test can drive the frame by itself. */
import '../../src/ui/base.css';
import { signal } from '@preact/signals';
import { Files, Search } from 'lucide-preact';
import { Fragment, h, render } from 'preact';
import { confirm, Dialogs, openDialog } from '../../src/features/dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../src/features/dialogs/page/remembered.tsx';
import { readKeybindings } from '../../src/features/preferences/chords.ts';
import { changeSettings } from '../../src/features/preferences/page/settings.ts';
import { DevLog, installDevLogKey } from '../../src/features/status/page/dev-log.tsx';
import { logDev } from '../../src/features/status/page/status.ts';
import { COMMAND_ROWS } from '../../src/features/workbench/menus.ts';
import { addCommands, addLiveRows } from '../../src/features/workbench/page/commands.ts';
import { EmptyState } from '../../src/features/workbench/page/empty-state.tsx';
import { createExtent } from '../../src/features/workbench/page/extent.ts';
import { installLayout } from '../../src/features/workbench/page/install.ts';
import { chordOf } from '../../src/features/workbench/page/keymap.ts';
import { installKeys } from '../../src/features/workbench/page/keys.ts';
import { hidePanel, showPanel } from '../../src/features/workbench/page/panel.ts';
import { addPanelTab, addSidebarSection, addSidePanel } from '../../src/features/workbench/page/places.ts';
import { Workbench } from '../../src/features/workbench/page/workbench.tsx';
import { adoptFolder } from '../../src/features/workspace/page/folder.ts';
import { stopBrowserHabits } from '../../src/ui/browser-habits.ts';

// These run before the page is drawn and before a test can add a listener. The test that watches
// `defaultPrevented` relies on its own listener being the last.
stopBrowserHabits();
installDevLogKey();
installLayout();
installKeys();

/** Ids of the commands that ran, in order. */
const ran: string[] = [];
/**
 * The frame carries these out itself, so they keep their real effect and are not noted until
 * `chordsShown` replaces them.
 */
const OWN = ['toggle-primary-sidebar', 'maximize-ai-panel'];
/**
 * Noted whether or not they have a menu row; an id that is in both lists is registered once,
 * thanks to the Set.
 */
const OTHERS = ['quick-open', 'new-ai-chat', 'focus-ai', 'close-chat', 'open-suggestions'];

const say = (text: string) => () => h('p', null, text);
/**
 * The id doubles as the accessible name, by which a test finds the field, as with `address`.
 */
const field = (id: string) => () => h('textarea', { id, class: 'field', 'aria-label': id });

/**
 * Registers a command that does nothing but note itself: `save` without an argument,
 * `prefs-set-theme {"theme":"vs"}` with one. `demo-iot` is disabled, so that the menus have a row
 * to pass over.
 */
function addNoted(id: string): void {
  const run = (argument: unknown) => ran.push(argument ? `${id} ${JSON.stringify(argument)}` : id);
  addCommands({ id, label: id, enabled: () => id !== 'demo-iot', run });
}
for (const id of new Set([...OTHERS, ...COMMAND_ROWS.map((row) => row.id)])) {
  if (!OWN.includes(id)) addNoted(id);
}
addLiveRows('open-recent-first', {
  loading: 'Loading',
  empty: 'None',
  // Choosing this row notes its label and not a command id, so a test can tell it from the row
  // that opens the flyout.
  load: async () => [{ label: 'garden', detail: '/home/ann/garden', run: () => ran.push('garden') }],
});
addSidebarSection({ id: 'explorer', label: 'Explorer', order: 1, icon: Files, view: say('The tree') });
addSidebarSection({ id: 'search', label: 'Search', order: 2, icon: Search, view: field('search') });
addPanelTab({ id: 'terminal', label: 'Terminal', order: 1, view: say('A shell') });
let isBroken = true;
/**
 * Throws while it is being drawn, which is the failure the frame has to contain. `isBroken` is no
 * signal, so `mend` alone draws nothing again.
 */
const fail = () => {
  if (isBroken) throw new Error('Broken on purpose');
  return h('p', null, 'No problems');
};
addPanelTab({ id: 'problems', label: 'Problems', order: 2, view: fail });
const isPreviewOpen = signal(false);
// Starts 420 wide and can be pulled from 280 to 700. `keep` does nothing, so this width is not
// stored for the next start, unlike those of the columns.
addSidePanel({
  id: 'preview',
  label: 'Preview',
  order: 1,
  isOpen: isPreviewOpen,
  width: createExtent({ start: 420, least: 280, most: () => 700, keep: () => {} }),
  view: field('address'),
});

// Set before the await and the render below, so a test that has seen the menu bar can count on
// `frame`.
Object.assign(window, {
  frame: {
    adoptFolder,
    showPanel,
    hidePanel,
    confirm,
    openDialog,
    confirmWithRemember,
    logDev,
    setKeybindings: (chords: unknown) => changeSettings({ keybindings: readKeybindings(chords) }),
    openPreview: () => (isPreviewOpen.value = true),
    // Loaded on demand, so the editor and the terminal cost time just in the test that types into
    // them.
    addTypingPlaces: async () => (await import('./typing.ts')).addTypingPlaces(),
    /** The chord of each command that shows one, all of which are only noted from now on. */
    chordsShown: () => {
      // Replaces the real commands for the rest of the page's life: the side bar must not come and
      // go while a test presses one chord after another.
      for (const id of OWN) addNoted(id);
      const ids = [...OWN, ...OTHERS, ...COMMAND_ROWS.map(({ id }) => id)];
      // Keyed by command and not by chord, so two commands with the same chord both stay; those
      // without one are dropped.
      return Object.fromEntries(ids.map((id) => [id, chordOf(id)]).filter(([, chord]) => chord));
    },
    mend: () => (isBroken = false),
    // Hands over the entries and empties the array in place, as the commands go on pushing to the
    // same one.
    ran: () => ran.splice(0),
  },
});

const workbench = { editors: EmptyState, assistant: field('prompt'), welcome: say('Welcome') };
// The folder is set before the first drawing, so the frame starts with one open.
await adoptFolder('/home/ann/bookshop');
render(h(Fragment, null, h(Workbench, workbench), h(Dialogs, null), h(DevLog, null)), document.body);
