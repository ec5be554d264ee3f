/** Quick open: finds a file of the open folder by a part of its name or path, after ">" a command, and after "@" a name in the file at hand. */
import { computed, signal } from '@preact/signals';
import { History } from 'lucide-preact';
import { useLayoutEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { HistoryChips } from '../../../ui/history-chips.tsx';
import { createList } from '../../../ui/list.ts';
import { Matched } from '../../../ui/matched.tsx';
import { currentDocument, focusedPane } from '../../editor/page/documents.ts';
import { resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { openPicked, revealLine } from '../../editor/page/go-to.ts';
import { showStatus } from '../../status/page/status.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename } from '../../workspace/paths.ts';
import { filesWithLetters, getQuickOpenCandidates } from '../../workspace/tree.ts';
import type { PaletteRow } from '../palette.ts';
import { commands, paletteOf } from './palette.tsx';
import { Picker, pick, typed } from './picker.tsx';
import { recentFiles } from './recent-files.ts';

const files = createList({
  rows: () => filesFor(typed.value),
  keyOf: ({ fullPath }) => fullPath,
  rowHeight: 28,
});

function filesFor(text: string, isRead = !isReading.value): readonly FolderEntry[] {
  const query = text.replace(LINE, '');
  const shown = currentDocument.value;
  // ":12" is a line of the file at hand.
  if (text && !query && shown) return [{ name: shown.name, fullPath: shown.path, isDirectory: false }];
  const all = workspaceFiles.value;
  // Enter alone leads to the file that one was in before.
  const recent = recentFiles.value.filter((path) => path !== shown?.path);
  const found = getQuickOpenCandidates(all, { root: folder.value, query, recent, at: shown?.path });
  // The name may still be on its way.
  return found.length || !isRead ? found : filesWithLetters(all, query);
}

/** A line of the file, as messages name it: "cart.js:12", "cart.js:12:5". */
const LINE = /:(\d*)(?::\d*)?$/;
const isReading = signal(false);
const empty = computed(() => {
  if (typed.value.startsWith('@')) return 'The open file has no list of names';
  if (workspaceFiles.value.length) return 'No files match your query';
  return isReading.value ? 'Loading project files...' : 'There are no files in this folder yet';
});

export async function showQuickOpen(): Promise<void> {
  if (!folder.peek()) return showStatus('Open a folder first');
  typed.value = '';
  files.goFirst();
  commands.goFirst();
  // Names that are new come in while the list shows what is known.
  const read = async () => {
    isReading.value = true;
    await refreshTree();
    isReading.value = false;
  };
  void read();
  const stopListening = desktopIDE.onFilesChanged(() => void read());
  const chosen = await pick<Choice>('quickOpenOverlay', 'Quick open', (choose) => (
    <QuickOpen choose={choose} />
  ));
  stopListening();
  if (!chosen) return;
  if ('command' in chosen) return void (await runCommand(chosen.command, chosen.argument));
  const line = Number(LINE.exec(typed.peek())?.[1]);
  if (line) await revealLine(await chosen.path, line, 1, { pane: focusedPane() });
  else await openPicked(chosen.path);
}

type Choice = { readonly path: string | Promise<string> } | Pick<PaletteRow, 'command' | 'argument'>;

/** By then the field may hold the next name already. */
async function firstFound(query: string): Promise<string> {
  await refreshTree();
  const [first] = filesFor(query, true);
  if (!first) showStatus(`No files match "${query}"`);
  return first?.fullPath ?? '';
}

/** The editor's own list of the names in a file, whose field begins with "@". */
const NAMES = 'editor.action.quickOutline';

function QuickOpen({ choose }: { choose: (chosen: Choice) => void }) {
  const text = typed.value;
  useLayoutEffect(() => {
    const list = resolveFocusedMonacoEditor()?.getAction(NAMES);
    if (text === '@' && list?.isSupported()) choose({ command: 'edit-text', argument: NAMES });
  }, [text]);
  // In the same field: no key that follows is lost.
  if (text.startsWith('>')) return paletteOf(choose);
  const find = (path: string) => {
    typed.value = basename(path);
    // Other files may have the same name.
    files.go(
      Math.max(
        files.rows.value.findIndex(({ fullPath }) => fullPath === path),
        0,
      ),
    );
  };
  return (
    <Picker
      id="quickOpenInput"
      list={files}
      label="Quick open"
      placeholder="Type file name... (Esc to close)"
      onChoose={({ fullPath }) => choose({ path: fullPath })}
      onKeyDown={(event) => {
        // Who knows the name has pressed Enter before a large folder is read.
        const isEarly = isReading.peek() && typed.peek() !== '' && !files.current.peek();
        if (event.key !== 'Enter' || !isEarly) return;
        event.preventDefault();
        choose({ path: firstFound(typed.peek()) });
      }}
      empty={empty.value}
      above={recentFiles.value.length > 0 && <Recent onChoose={find} />}
    >
      {({ name, fullPath }) => (
        <>
          <FileIcon name={name} />
          <span class="quick-open-name">
            <Matched text={name} query={typed.value} />
          </span>
          <span class="quick-open-path aside">
            <bdi>
              {'-  '}
              <Matched text={fullPath} query={typed.value} from={folder.value.length} />
            </bdi>
          </span>
        </>
      )}
    </Picker>
  );
}

const MOST_CHIPS = 8;

const Recent = ({ onChoose }: { onChoose: (path: string) => void }) => (
  <div class="picker-recent row">
    <History size={16} />
    <HistoryChips
      label="Recent files"
      values={recentFiles.value.slice(0, MOST_CHIPS)}
      nameOf={basename}
      onChoose={onChoose}
    />
  </div>
);
