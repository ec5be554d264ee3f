/** The editor without a folder: untitled texts are written in the welcome screen's place. */
import { effect, signal } from '@preact/signals';
import { House } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { addFullPage, addWelcomeNote } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { documents, openTabInPane } from './documents.ts';
import { holdsUntitledText } from './drafts.ts';
import { focusEditor } from './go-to.ts';
import { Panes } from './panes.tsx';

const isOpen = signal(false);
const leave = () => {
  isOpen.value = false;
};

function TextsPage() {
  return (
    <div class="texts-page">
      <Panes>
        <IconButton icon={House} label="Back to the start" onClick={leave} />
      </Panes>
    </div>
  );
}

/** Shows the untitled texts where no folder is open; they show by themselves where one is. */
export function showTexts(): void {
  isOpen.value = !folder.peek();
}

export function installTextsPage(): void {
  effect(() => {
    if (folder.value || !documents.value.length) leave();
  });
  // Also over the business pages: who begins a text there writes it.
  addFullPage({ id: 'texts', label: 'Unsaved texts', order: 1, view: TextsPage, isOpen });
  addWelcomeNote({ id: 'texts', label: 'Unsaved texts', order: 20, view: WaitingTexts });
}

/** Untitled texts outlive their folder and the last session. */
function WaitingTexts() {
  // The text itself is no signal, the number of its edits is: reading it keeps this line true.
  const texts = documents.value.filter(
    (document) => document.edits.value >= 0 && holdsUntitledText(document),
  );
  if (!texts.length) return null;
  const show = () => {
    openTabInPane(texts.at(-1)!);
    showTexts();
    focusEditor('primary');
  };
  return (
    <p class="welcome-note">
      {texts.length === 1 ? 'An unsaved text is' : `${texts.length} unsaved texts are`} kept.{' '}
      <button type="button" class="quiet" onClick={show}>
        Show {texts.length === 1 ? 'it' : 'them'}
      </button>
    </p>
  );
}
