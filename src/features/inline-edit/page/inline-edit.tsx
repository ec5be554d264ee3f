/** The bar of the inline edit, over the editor beside the text that it is about. */
import './inline-edit.css';
import { render } from 'preact';
import { onFreeEscape } from '../../../ui/escape.ts';
import { AskBar } from '../../ask/page/ask-bar.tsx';
import type { KeptBack } from '../../context/redact.ts';
import { editors } from '../../editor/page/editors.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { showStatus } from '../../status/page/status.ts';
import { createInlineEdit, type InlineEdit } from './edit.ts';
import { AT_ONCE, standBehind } from './place.ts';

/** Whether the bar shows, for the editors' own keys. */
const SHOWS = 'inlineEditShows';
/** In an editor Escape first closes what else lies over the text. */
const NOTHING_ELSE_OPEN = [
  'suggestWidgetVisible',
  'inlineSuggestionVisible',
  'parameterHintsVisible',
  'editorHoverVisible',
  'findWidgetVisible',
  'renameInputVisible',
]
  .map((open) => `!${open}`)
  .join(' && ');

/** Ends the edit that is open. */
let endLast = () => {};

/** `typed` is what the person has written while this loaded; `keptBack` says why the text may not be sent. */
export function openInlineEdit(editor: CodeEditor | null, typed: string, keptBack?: KeptBack): void {
  const wish = typed.replace(/\n$/, '').replaceAll('\n', ' ');
  const edit = createInlineEdit(editor, wish, keptBack);
  if (!edit) return editor?.focus();
  endLast();

  const top = edit.editor.getScrollTop();
  const element = document.createElement('div');
  element.className = 'inline-edit';
  const { monaco, primary, secondary } = editors.peek()!;
  const shows = [primary, secondary].map((each) => each.createContextKey<boolean>(SHOWS, true));
  const leave = standBehind(edit.editor, element, {
    line: edit.lineBefore,
    onShown: (isShown) => {
      for (const key of shows) key.set(isShown);
    },
  });
  const end = () => {
    endLast = () => {};
    endEscape();
    for (const each of [gone, ...inEditors]) each.dispose();
    edit.end();
    leave();
    render(null, element);
  };
  const close = () => {
    edit.editor.focus();
    end();
    // The text has made way for it.
    edit.editor.setScrollTop(top, AT_ONCE);
    edit.editor.revealPosition(edit.editor.getPosition()!, AT_ONCE);
  };
  const endEscape = onFreeEscape(() => element.checkVisibility() && close());
  const inEditors = [primary, secondary].map((each) =>
    each.addAction({
      id: 'leave-inline-edit',
      label: 'Leave Inline Edit',
      keybindings: [monaco.KeyCode.Escape],
      keybindingContext: `${SHOWS} && ${NOTHING_ELSE_OPEN}`,
      run: close,
    }),
  );
  const gone = edit.onGone(end);
  endLast = end;
  render(<InlineEditBar edit={edit} onClose={close} />, element);
  // Enter was there before the field.
  if (typed.endsWith('\n')) void edit.accept();
}

function InlineEditBar({ edit, onClose }: { edit: InlineEdit; onClose: () => void }) {
  const lines = edit.preview.value;
  const cancel = () => {
    onClose();
    showStatus('Inline edit cancelled');
  };
  return (
    <AskBar
      ask={edit.ask}
      label="Inline edit"
      inputId="inlineEditInput"
      placeholder={`${edit.isInsert ? 'Describe what to insert…' : 'Describe the edit…'} (Enter to run, Esc to cancel)`}
      onAccept={async () => {
        if (await edit.accept()) onClose();
      }}
      onEscape={cancel}
      onCancel={cancel}
    >
      {lines.length > 0 && (
        <pre
          ref={(pre) => void (pre && edit.editor.applyFontInfo(pre))}
          class="inline-edit-preview"
          role="alert"
        >
          {lines.map(({ html, isNew }, index) => (
            <div key={index} data-new={isNew || undefined} dangerouslySetInnerHTML={{ __html: html }} />
          ))}
        </pre>
      )}
    </AskBar>
  );
}
