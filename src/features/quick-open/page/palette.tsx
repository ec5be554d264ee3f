/** The command palette: runs a command by a part of its name. */
import { signal } from '@preact/signals';
import { createList } from '../../../ui/list.ts';
import { Matched } from '../../../ui/matched.tsx';
import { chordText, findCommand, isEnabled, labelOf, runCommand } from '../../workbench/page/commands.ts';
import { filterPalette, type PaletteRow, titleOf } from '../palette.ts';
import { Picker, pick } from './picker.tsx';

const nameOf = (id: string): string | undefined => {
  const command = findCommand(id);
  return command && isEnabled(command) ? labelOf(command) : undefined;
};

const text = signal('');
const commands = createList({
  rows: () => filterPalette(text.value, nameOf),
  keyOf: titleOf,
  rowHeight: 28,
});

export async function showCommandPalette(): Promise<void> {
  text.value = '';
  commands.go(0);
  const chosen = await pick<PaletteRow>('commandPaletteOverlay', 'Command palette', (choose) => (
    <Palette choose={choose} />
  ));
  if (chosen) await runCommand(chosen.command, chosen.argument);
}

const Palette = ({ choose }: { choose: (row: PaletteRow) => void }) => (
  <Picker
    id="commandPaletteInput"
    list={commands}
    label="Command palette"
    placeholder="Run a command..."
    text={text}
    onChoose={choose}
    empty="No commands"
    below={<p class="palette-keys">Enter: run · Up/Down: navigate · Esc: close</p>}
  >
    {({ group, label, hint, command }) => (
      <>
        <span>
          <span class="palette-group">{group}: </span>
          <Matched text={label} query={text.value} />
        </span>
        <span class="palette-hint">{hint ?? chordText(command)}</span>
      </>
    )}
  </Picker>
);
