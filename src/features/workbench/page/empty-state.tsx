/** What the editor area shows while no document is open: the product's mark and what can be done from here. */
import './empty-state.css';
import { editorEmptyStateFormatChord } from '../../preferences/chords.ts';
import { showStatus } from '../../status/page/status.ts';
import { BrandLogo } from './brand.tsx';
import { chordText, findCommand, runCommand } from './commands.ts';
import { hasBinding } from './keymap.ts';

interface Shortcut {
  readonly command: string;
  readonly label: string;
  /** Shown as it stands, in place of the command's chord. */
  readonly chord?: string;
  /**
   * Told in the status once the command has gone well; without it a success is not mentioned from
   * here.
   */
  readonly says?: string;
}

/**
 * Listed in this order. A command may stand here once only, since its id is the key of its list
 * item.
 */
const SHORTCUTS: readonly Shortcut[] = [
  { command: 'new-ai-chat', label: 'New AI chat', says: 'New AI chat' },
  { command: 'focus-ai', label: 'Focus AI composer', says: 'AI composer focused' },
  { command: 'toggle-terminal', label: 'Toggle terminal panel' },
  { command: 'new-terminal', label: 'New terminal' },
  { command: 'toggle-primary-sidebar', label: 'Toggle side bar' },
  { command: 'quick-open', label: 'Quick open file' },
  { command: 'open-command-palette', label: 'Command palette' },
  { command: 'maximize-ai-panel', label: 'Maximize / restore AI panel' },
  { command: 'new-text-file', label: 'New untitled file', chord: 'Double-click tab bar' },
];

/**
 * Only a command with a binding has its chord reformatted for this list; otherwise the text of
 * `chordText` is used as it comes, which is empty for a command without a chord.
 */
const chordShown = (command: string): string =>
  hasBinding(command) ? editorEmptyStateFormatChord(chordText(command)) : chordText(command);

/**
 * `runCommand` gives false when the command cannot run or has failed, so the message never claims
 * something that did not happen.
 */
async function run({ command, says }: Shortcut): Promise<void> {
  if ((await runCommand(command)) && says) showStatus(says);
}

/**
 * Shortcuts whose command is not there are left out, though while the page loads all of them show.
 * The section can be focused by script but not with Tab, and preventing the default of a mouse
 * press keeps the focus where it was, while clicks still work. `focus.ts` looks for the class
 * `empty-state` to lead typed letters elsewhere, so the two must agree.
 */
export function EmptyState() {
  return (
    // It has the keyboard once the last text has closed, but takes it by no press.
    <section
      id="editorEmptyState"
      class="empty-state"
      aria-label="Editor shortcuts"
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
    >
      <BrandLogo id="editorEmptyLogo" size={52} />
      <ul id="editorEmptyStateShortcuts">
        {SHORTCUTS.filter(({ command }) => findCommand(command)).map((shortcut) => (
          <li key={shortcut.command}>
            <button
              type="button"
              class="empty-state-shortcut row"
              data-tip={`Click to run: ${shortcut.label}`}
              onClick={() => void run(shortcut)}
            >
              <span>{shortcut.label}</span>
              <kbd class={shortcut.chord ? 'key' : 'key empty-state-chord'}>
                {shortcut.chord ?? chordShown(shortcut.command)}
              </kbd>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}
