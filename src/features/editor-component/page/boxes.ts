/** The boxes that the component opens over the text: for a search, for what is marked, for references and corrections. */
import { isShortcutPressed } from '../../preferences/chords.ts';
import { holdKeysForText, play, typeInto, withoutKeys } from './early-moves.ts';
import { type CodeEditor, partOf, searchOf } from './parts.ts';

/**
 * Whether the keyboard is in one of these, the component learns a moment late: the first keys after "Go to Line" would go
 * nowhere, and Enter after a search would choose the next match, for the next letter to overwrite.
 */
const BOXES = {
  inQuickInput: '.quick-input-widget',
  findInputFocussed: '.find-part .input',
  replaceInputFocussed: '.replace-part .input',
};

/** Of the search. */
const BUTTON = '.find-widget :is([role="button"], [role="checkbox"])';

export function mendBoxes(editor: CodeEditor): void {
  const isIn = Object.entries(BOXES).map(
    ([name, box]) => [editor.createContextKey<boolean>(name, false), box] as const,
  );
  const pane = editor.getContainerDomNode();
  /** Of the search; undefined for who has come from the text. */
  let field: HTMLTextAreaElement | undefined;
  pane.addEventListener('focusin', ({ target, relatedTarget }) => {
    for (const [key, box] of isIn) key.set((target as Element).closest(box) !== null);
    if (!(target as Element).matches(BUTTON))
      field = (target as Element).matches('.find-widget textarea')
        ? (target as HTMLTextAreaElement)
        : undefined;
    // As in every form: what one writes there takes the place of what stood there.
    const isNext = (relatedTarget as Element | null)?.matches(BOXES.findInputFocussed);
    if (isNext && (target as Element).matches(BOXES.replaceInputFocussed))
      (target as HTMLTextAreaElement).select();
  });
  // The list of references itself would only show what is chosen beside it.
  const choose = (event: KeyboardEvent) => {
    const target = event.target as Element;
    if (event.key !== 'Enter' || !target.closest('.ref-tree')) return;
    editor.trigger('keyboard', 'openReference', null);
    // On the name of a file it stays, and folds.
    if (target.isConnected) return;
    event.preventDefault();
    event.stopPropagation();
  };
  pane.addEventListener('keydown', choose, { capture: true });
  pane.addEventListener('keydown', (event) => {
    if (!(event.target as Element).matches(BUTTON)) return;
    // Whoever has pressed "Replace All" means the text, and who writes there the next word to look for.
    if (isShortcutPressed(event, 'Ctrl+Z')) editor.trigger('keyboard', 'undo', null);
    if (!/^\S$/.test(event.key) || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = field?.checkVisibility()
      ? field
      : pane.querySelector<HTMLTextAreaElement>('.find-part textarea')!;
    next.focus();
    next.select();
  });
  // Where nothing is marked the component waits for an Escape all the same, and the next search would stay open.
  const marks = partOf(editor, 'markerController')!;
  const goOn = marks.navigate.bind(marks);
  marks.navigate = async (...how) => {
    await goOn(...how);
    if (!pane.querySelector('.marker-widget')) marks.close(false);
  };
  // In the first field Ctrl+H leads on to the second one, but not before there is something to replace.
  const search = searchOf(editor);
  const isInFirst = search.isFindInputFocused.bind(search);
  search.isFindInputFocused = () => isInFirst() && search.getState().searchString !== '';
  holdKeysForOffers(editor);
}

/** For a line or a name. They close once the keyboard is elsewhere: who looks one up in another window comes back, and types on. */
const ONE_LINE = '.quick-input-widget input, .rename-box input';

export function keepBoxes(): void {
  const stay = (event: FocusEvent) => {
    const isLeft = event.target instanceof Element && event.target.matches(ONE_LINE);
    if (isLeft && !document.hasFocus()) event.stopPropagation();
  };
  for (const name of ['blur', 'focusout'] as const) addEventListener(name, stay, { capture: true });
}

/** Who knows the correction takes it with Enter before the list is there. Where there is none, the keys for it go nowhere. */
function holdKeysForOffers(editor: CodeEditor): void {
  const offers = partOf(editor, 'codeActionController')!;
  const update = offers.update.bind(offers);
  offers.update = async (state) => {
    // Both are 1 where the person has asked.
    if (state.type !== 1 || state.trigger?.type !== 1) return update(state);
    const release = holdKeysForText();
    await update(state);
    const held = release();
    if (document.activeElement?.closest('.action-widget')) await play(held);
    else await typeInto(editor, withoutKeys(held));
  };
}
