/** Quick open: finds a file of the open folder by a part of its name or path. */
import { computed, signal } from '@preact/signals';
import { History } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { HistoryChips } from '../../../ui/history-chips.tsx';
import { createList } from '../../../ui/list.ts';
import { Matched } from '../../../ui/matched.tsx';
import { openPicked, revealLine } from '../../editor/page/go-to.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename } from '../../workspace/paths.ts';
import { getQuickOpenCandidates } from '../../workspace/tree.ts';
import { Picker, pick } from './picker.tsx';
import { recentFiles } from './recent-files.ts';

const text = signal('');
const files = createList({
  rows: () => filesFor(text.value),
  keyOf: ({ fullPath }) => fullPath,
  rowHeight: 28,
});
const filesFor = (query: string) =>
  getQuickOpenCandidates(workspaceFiles.value, {
    root: folder.value,
    query: query.replace(LINE, ''),
    recent: recentFiles.value,
  });
/** A line of the file, as messages name it: "cart.js:12", "cart.js:12:5". */
const LINE = /:(\d*)(?::\d*)?$/;
const isReading = signal(false);
const empty = computed(() => {
  if (workspaceFiles.value.length) return 'No files match your query';
  return isReading.value ? 'Loading project files...' : 'There are no files in this folder yet';
});

export async function showQuickOpen(): Promise<void> {
  if (!folder.peek()) return showStatus('Open a folder first');
  text.value = '';
  files.go(0);
  isReading.value = true;
  // Names that are new come in while the list shows what is known.
  const read = async () => {
    await refreshTree();
    isReading.value = false;
    if (files.at.peek() < 0) files.go(0);
  };
  void read();
  const stopListening = desktopIDE.onFilesChanged(() => void read());
  const chosen = await pick<Choice>('quickOpenOverlay', 'Quick open', (choose) => (
    <QuickOpen choose={(path) => choose({ path })} />
  ));
  stopListening();
  if (!chosen) return;
  const line = Number(LINE.exec(text.peek())?.[1]);
  if (line) await revealLine(await chosen.path, line);
  else await openPicked(chosen.path);
}

interface Choice {
  readonly path: string | Promise<string>;
}

/** By then the field may hold the next name already. */
async function firstFound(query: string): Promise<string> {
  await refreshTree();
  const [first] = filesFor(query);
  if (!first) showStatus(`No files match "${query}"`);
  return first?.fullPath ?? '';
}

function QuickOpen({ choose }: { choose: (path: Choice['path']) => void }) {
  const find = (path: string) => {
    text.value = basename(path);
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
      text={text}
      onChoose={({ fullPath }) => choose(fullPath)}
      onKeyDown={(event) => {
        // Who knows the name has pressed Enter before a large folder is read.
        const isEarly = isReading.peek() && text.peek() !== '' && !files.current.peek();
        if (event.key !== 'Enter' || !isEarly) return;
        event.preventDefault();
        choose(firstFound(text.peek()));
      }}
      empty={empty.value}
      above={recentFiles.value.length > 0 && <Recent onChoose={find} />}
    >
      {({ name, fullPath }) => (
        <>
          <FileIcon name={name} />
          <span class="quick-open-name">
            <Matched text={name} query={text.value} />
          </span>
          <span class="quick-open-path">
            <bdi>
              {'-  '}
              <Matched text={fullPath} query={text.value} from={folder.value.length} />
            </bdi>
          </span>
        </>
      )}
    </Picker>
  );
}

const Recent = ({ onChoose }: { onChoose: (path: string) => void }) => (
  <div class="picker-recent">
    <History size={15} strokeWidth={1.75} aria-hidden="true" />
    <HistoryChips label="Recent files" values={recentFiles.value} nameOf={basename} onChoose={onChoose} />
  </div>
);
