/** The command palette: runs a command by a part of its name. */
import { createList } from '../../../ui/list.ts';
import { Matched } from '../../../ui/matched.tsx';
import { resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { chordText, findCommand, isEnabled, labelOf, runCommand } from '../../workbench/page/commands.ts';
import { recentFolders } from '../../workspace/page/opening.ts';
import { filterPalette, type PaletteRow, titleOf } from '../palette.ts';
import { Picker, pick, typed } from './picker.tsx';

const nameOf = (id: string): string | undefined => {
  const command = findCommand(id);
  return command && isEnabled(command) ? labelOf(command) : undefined;
};

/** Of its makers' own tools, and of another look than the page has, nobody gets back. */
const IS_OF_EDITOR = /^Developer|Theme$/;

/** What the editor can do with the text that one works in, and no menu has. */
const ofText = (): PaletteRow[] =>
  (resolveFocusedMonacoEditor()?.getSupportedActions() ?? []).flatMap(({ id, label }) =>
    label && !IS_OF_EDITOR.test(label) ? { group: 'Text', label, command: 'edit-text', argument: id } : [],
  );

/** By their paths: many customers have a "website". */
const ofFolders = (): PaletteRow[] =>
  (recentFolders.value ?? []).map((path) => ({
    group: 'Open Recent',
    label: path,
    command: 'open-recent-first',
    argument: path,
  }));

const wanted = () => typed.value.replace(/^>/, '');
export const commands = createList({
  rows: () => filterPalette(wanted(), nameOf, [...ofText(), ...ofFolders()]),
  keyOf: titleOf,
  rowHeight: 28,
});

export async function showCommandPalette(): Promise<void> {
  typed.value = '';
  commands.goFirst();
  const chosen = await pick<PaletteRow>('commandPaletteOverlay', 'Command palette', paletteOf);
  if (chosen) await runCommand(chosen.command, chosen.argument);
}

/** Also what quick open turns into after ">". */
export const paletteOf = (choose: (row: PaletteRow) => void) => (
  <Picker
    id="commandPaletteInput"
    list={commands}
    label="Command palette"
    placeholder="Run a command..."
    onChoose={choose}
    empty="No commands"
    below={<p class="palette-keys">Enter: run · Up/Down: navigate · Esc: close</p>}
  >
    {({ group, label, hint, command }) => (
      <>
        <span>
          <span class="palette-group">{group}: </span>
          <Matched text={label} query={wanted()} />
        </span>
        <span class="palette-hint aside">{hint ?? chordText(command)}</span>
      </>
    )}
  </Picker>
);
