/** The projects opened last, and the field that finds one among them. */
import { computed, signal } from '@preact/signals';
import { Search } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { createList } from '../../../ui/list.ts';
import { fieldOf, ListView } from '../../../ui/list-view.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { report } from '../../status/page/status.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import { folderSettled } from '../../workspace/page/folder.ts';
import { loadRecentWorkspaces, openRecent, recentFolders } from '../../workspace/page/opening.ts';
import { basename } from '../../workspace/paths.ts';

/** Projects listed at first. */
const LISTED = 8;

/**
 * These two live outside the component and so outlast it; `RecentProjects` resets them each time
 * it is mounted.
 */
const text = signal('');
const showsAll = signal(false);
/** What one presses until it shows is meant for it, not for the search. */
let isOpening = false;
/**
 * The flag stays up until the folder has settled, not just until `openRecent` returns, and
 * `finally` takes it down after a failure too, or Enter would stay dead in the field.
 */
async function open(path: string): Promise<void> {
  isOpening = true;
  await openRecent(path)
    .then(folderSettled)
    .finally(() => (isOpening = false));
}
/**
 * Searches the whole path, not just the name, without regard to case or outer blanks: ' Web '
 * finds '/work/web/site'. A blank text matches everything, and a list not loaded yet counts as
 * empty.
 */
const matching = computed(() => {
  const wanted = text.value.trim().toLowerCase();
  return recentFolders.value?.filter((path) => path.toLowerCase().includes(wanted)) ?? [];
});
const projects = createList({
  // The limit holds for search results too: of 12 matches 8 are listed until `showsAll` is set.
  rows: () => (showsAll.value ? matching.value : matching.value.slice(0, LISTED)),
  // The path identifies a row, so the list must not hold the same path twice.
  keyOf: (path) => path,
  rowHeight: 30,
});

export function RecentProjects() {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    text.value = '';
    showsAll.value = false;
    // Starts with no row chosen, so that Enter in the untouched field leads to the command
    // palette.
    projects.go(-1);
    // The newest project is two keys away, unless somebody types elsewhere.
    if (document.activeElement === document.body) field.current!.focus();
  }, []);
  const openPalette = (event: KeyboardEvent) => {
    // With a row chosen, Enter is left to the list, which opens it. While a project is opening,
    // Enter is caught even then and does nothing.
    if (event.key !== 'Enter' || (projects.current.peek() && !isOpening)) return;
    event.preventDefault();
    // Who looks for a project by its name has no command in mind.
    if (!isOpening && !text.peek().trim()) void runCommand('open-command-palette');
  };
  return (
    <>
      <label class="icon-field welcome-search">
        <Search size={14} />
        <input
          {...fieldOf(projects, { onKeyDown: openPalette, onChoose: open })}
          ref={field}
          type="search"
          placeholder="Search"
          aria-label="Search recent projects"
          value={text.value}
          onInput={(event) => {
            // The text must change first, so that `go(0)` picks the first row of the new matches
            // and not of the old ones. An emptied field has no row chosen again.
            text.value = event.currentTarget.value;
            // Enter opens what it finds.
            projects.go(text.value.trim() ? 0 : -1);
          }}
        />
      </label>
      {recentFolders.value && <Listed recent={recentFolders.value} />}
    </>
  );
}

function Listed({ recent }: { recent: readonly string[] }) {
  const section = useRef<HTMLElement>(null);
  // Reading the value subscribes this component, so moving through the rows renders it again and
  // runs the effect below.
  const found = projects.current.value;
  // In a low or enlarged window what the search finds lies below the edge.
  useEffect(() => {
    // With neither a text nor a chosen row nothing scrolls, so the page stays put when it first
    // shows. Otherwise the target is the current row or, if nothing matches, the paragraph that
    // says so.
    const row = text.value.trim() || found ? '[data-current], p' : null;
    // With 'nearest' a row already in view does not move.
    if (row) section.current!.querySelector(row)?.scrollIntoView({ block: 'nearest' });
  }, [text.value, found]);
  return (
    <section ref={section} class="welcome-recent" aria-label="Recent projects">
      <header class="row">
        <h2 class="aside">Recent projects</h2>
        {projects.rows.value.length < matching.value.length && (
          <button type="button" class="quiet" onClick={() => (showsAll.value = true)}>
            View all ({recent.length})
          </button>
        )}
        {recent.length > 0 && (
          <button type="button" id="clearRecentWorkspacesBtn" class="quiet" onClick={clearRecent}>
            Clear
          </button>
        )}
      </header>
      {matching.value.length === 0 && (
        <p>{text.value.trim() ? 'No matching projects' : 'No recent projects'}</p>
      )}
      <ListView list={projects} label="Recent projects" hasField onChoose={open}>
        {(path) => (
          <>
            <span>{basename(path)}</span>
            <small>{path}</small>
          </>
        )}
      </ListView>
    </section>
  );
}

/**
 * Nothing happens until the question is answered with yes. The list is loaded again only after the
 * host reports success; after a failure the old rows stay, since they are still kept there.
 */
async function clearRecent(): Promise<void> {
  const isMeant = await confirmWithRemember(
    'Clear recent workspaces',
    'Clear all recent workspaces?',
    'clear_recent_workspaces',
  );
  if (!isMeant) return;
  const answer = await desktopIDE.clearRecentWorkspaces();
  if (report(answer, { done: 'Recent workspaces cleared', failed: 'Unable to clear recent workspaces' })) {
    await loadRecentWorkspaces();
  }
}
