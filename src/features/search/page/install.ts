/** Puts search and replace into the sidebar. */
import { Search } from 'lucide-preact';
import { selectedText } from '../../editor/page/editors.ts';
import { addLineMarks } from '../../editor/page/marks.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addSidebarSection } from '../../workbench/page/places.ts';
import { hasFolder } from '../../workspace/page/folder.ts';
import { followRenames } from './old-name.tsx';
import { followProgress } from './replace.ts';
import { followSearch, marksIn, searchText } from './search.ts';
import { goToSearch, SearchSection } from './search-section.tsx';

export function installSearch(): void {
  const command = 'focus-search';
  addSidebarSection({ id: 'search', label: 'Search', order: 20, icon: Search, view: SearchSection, command });
  addCommands({ id: command, label: 'Find in Files', enabled: hasFolder, run: focusSearch });
  addLineMarks(marksIn);
  followSearch();
  followProgress();
  followRenames();
}

function focusSearch(isReplace: unknown): void {
  const selected = document.activeElement?.closest('.monaco-editor') ? selectedText() : '';
  // As a field takes what is pasted there.
  if (selected.trim()) searchText.value = selected.replace(/[\r\n]+$/, '').replace(/\r?\n/g, ' ');
  // To what replaces the words it leads only once there are some, as in a file.
  goToSearch('', isReplace && searchText.peek().trim() ? '#projectReplaceInput' : undefined);
}
