/** The card at the foot of the AI column in which prompts are written and sent. */
import './composer.css';
import { computed } from '@preact/signals';
import { ArrowUp, ChevronDown, Globe, Image as ImageIcon, Square, X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { ifFreeEscape, isEscapeOfBefore } from '../../../ui/escape.ts';
import { controlsOf } from '../../../ui/list-view.tsx';
import { showStatus } from '../../status/page/status.ts';
import { Places } from '../../workbench/page/part.tsx';
import { composerItems } from '../../workbench/page/places.ts';
import { ALLOWED_MIME_TYPES, aiAttachedImageDataUrl } from '../images.ts';
import { MODEL_OPTIONS } from '../models.ts';
import {
  bringBack,
  demoRunning,
  hasWords,
  holdPromptBox,
  isElsewhere,
  model,
  running,
  sendPrompt,
  setModel,
  shownDraft,
  stopRun,
  webSearch,
} from './composer.ts';
import { acceptDroppedImages } from './drop.ts';
import { ImageThumb } from './image-preview.tsx';
import { attachedImages, attachImages, removeAiAttachedImage } from './images.ts';
import { MentionMenu } from './mention-menu.tsx';
import { hideMentionMenu, mentionList, mentionMenu, takeMentionKey, updateMentionMenu } from './mentions.ts';
import { closeModeMenu, ModePicker } from './mode-picker.tsx';
import { notePasted } from './pasted.ts';
import { IndexChip } from './search-index.tsx';
import { SecretsNote } from './secrets-note.tsx';

/** `phase` says beside the Stop button where the run stands. */
export function Composer({ phase }: { phase: ComponentChildren }) {
  const card = useRef<HTMLElement>(null);
  useEffect(() => acceptDroppedImages(card.current!.closest<HTMLElement>('.assistant') ?? card.current!), []);
  return (
    <section
      ref={card}
      id="aiComposer"
      class="composer"
      aria-label="Composer"
      data-running={running.value || undefined}
      data-locked={demoRunning.value || undefined}
    >
      <Places of={composerItems.value} isSmall />
      <Images />
      <Prompt />
      <SecretsNote />
      <div class="composer-footer row">
        {hasDesktop && <ModePicker />}
        <ModelPicker />
        <AttachButton />
        <WebSwitch />
        {hasDesktop && <IndexChip />}
        <span class="gap" />
        {mayQueue.value ? <QueueButton /> : phase}
        <SendButton />
      </div>
    </section>
  );
}

function Images() {
  if (attachedImages.value.length === 0) return null;
  return (
    <ul class="composer-images" aria-label="Attached images" aria-live="polite">
      {attachedImages.value.map((image, at) => (
        <li key={at}>
          <ImageThumb address={aiAttachedImageDataUrl(image)} name={image.name} />
          <IconButton icon={X} size={12} label="Remove image" onClick={() => removeAiAttachedImage(image)} />
        </li>
      ))}
    </ul>
  );
}

/**
 * A new field for each text that was not typed into the one there is. The browser's undo knows nothing of such a change:
 * it would mix the words of two prompts, or of two chats.
 */
function Prompt() {
  const draft = shownDraft.value;
  const text = draft.value;
  const field = useRef({ number: 0, draft, text, hasFocus: false });
  if (field.current.draft !== draft || field.current.text !== text) {
    const hasFocus = document.activeElement?.id === PROMPT_ID;
    field.current = { number: field.current.number + 1, draft, text, hasFocus };
  }
  const { number, hasFocus } = field.current;
  const onType = (typed: string) => {
    field.current.text = typed;
    draft.value = typed;
  };
  return <PromptField key={number} text={text} hasFocus={hasFocus} onType={onType} />;
}

const PROMPT_ID = 'aiPromptInput';

/** In characters. With more the field would stand still at each key, and the whole window with it. */
const MOST_PASTED = 200_000;

interface PromptFieldProps {
  readonly text: string;
  /** The field before it had the focus. */
  readonly hasFocus: boolean;
  readonly onType: (text: string) => void;
}

function PromptField({ text, hasFocus, onType }: PromptFieldProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  /** Then the browser has something to undo. */
  const isTyped = useRef(false);
  useLayoutEffect(() => {
    const field = box.current!;
    holdPromptBox(field);
    if (hasFocus) {
      field.focus();
      field.setSelectionRange(text.length, text.length);
    }
    return hideMentionMenu;
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (takeMentionKey(event, box.current!) || mentionMenu.peek()) return;
    const isUndo = event.key === 'z' && (event.ctrlKey || event.metaKey) && !isTyped.current;
    // As in a shell.
    if ((isUndo || event.key === 'ArrowUp') && bringBack()) event.preventDefault();
    else if (event.key === 'Escape' && running.peek() && !isElsewhere() && !isEscapeOfBefore())
      ifFreeEscape(event, () => stopRun('AI stream stopped (Esc)'));
    else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault();
      // In a sheet's cell it begins a new line.
      if (event.altKey) document.execCommand('insertText', false, '\n');
      else sendPrompt();
    }
  };
  const followCaret = () => {
    if (mentionMenu.peek()) updateMentionMenu(box.current!);
  };
  /** Gives back what comes along, which others may have written. */
  const takeText = (event: Event, brought: DataTransfer | null) => {
    const text = brought?.getData('text/plain') ?? '';
    if (text.length > MOST_PASTED) {
      event.preventDefault();
      showStatus('Too long to paste here: save it as a file and name that with "@"', 8_000);
    }
    // What is dragged to another place of the prompt is known already.
    if (!box.current!.value.includes(text)) notePasted(text);
    return text;
  };
  const onPaste = (event: ClipboardEvent) => {
    const { clipboardData } = event;
    // Cells of a sheet come with a picture of them.
    if (takeText(event, clipboardData)) return;
    const image = [...(clipboardData?.items ?? [])]
      .find(({ type }) => type.startsWith('image/'))
      ?.getAsFile();
    if (!image) return;
    event.preventDefault();
    void attachImages([image]);
  };

  return (
    <>
      <textarea
        ref={box}
        id={PROMPT_ID}
        class="composer-prompt"
        aria-label="Prompt"
        aria-autocomplete="list"
        aria-haspopup="listbox"
        {...(mentionMenu.value && controlsOf(mentionList))}
        placeholder={
          demoRunning.value ? 'Guided demo running — wait for it to finish…' : 'Plan, search, build anything…'
        }
        readOnly={demoRunning.value}
        value={text}
        onInput={({ currentTarget }) => {
          isTyped.current = true;
          onType(currentTarget.value);
          updateMentionMenu(currentTarget);
        }}
        onKeyUp={followCaret}
        onClick={followCaret}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onDrop={(event) => takeText(event, event.dataTransfer)}
        onFocus={closeModeMenu}
        onBlur={hideMentionMenu}
      />
      <MentionMenu box={box} />
    </>
  );
}

/** The select lies unseen over its own label, which can be cut short and the select's cannot. */
function ModelPicker() {
  return (
    <div class="composer-choice composer-model" data-tip="Model">
      <span class="cut" aria-hidden="true">
        {MODEL_OPTIONS.find(({ id }) => id === model.value)?.label}
      </span>
      <ChevronDown size={12} />
      <select
        id="aiModelSelect"
        aria-label="Model"
        value={model.value}
        onChange={(event) => setModel(event.currentTarget.value)}
      >
        {MODEL_OPTIONS.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
    </div>
  );
}

function AttachButton() {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton icon={ImageIcon} label="Attach photo" onClick={() => chooser.current!.click()} />
      <input
        ref={chooser}
        type="file"
        accept={ALLOWED_MIME_TYPES.join()}
        multiple
        hidden
        onChange={({ currentTarget }) => {
          const files = [...(currentTarget.files ?? [])];
          // The same file can be chosen again.
          currentTarget.value = '';
          void attachImages(files);
        }}
      />
    </>
  );
}

const WebSwitch = () => (
  <IconButton
    icon={Globe}
    label="Web search without asking"
    aria-pressed={webSearch.value}
    onClick={() => (webSearch.value = !webSearch.peek())}
  />
);

/** Who sends with the mouse has no Enter for what the agent is to do next. There is no room for the phase as well. */
const mayQueue = computed(() => running.value && !demoRunning.value && hasWords.value);
const QueueButton = () => <IconButton icon={ArrowUp} label="Queue prompt" onClick={sendPrompt} />;

function SendButton() {
  const isLocked = demoRunning.value;
  const isStop = running.value && !isLocked;
  const label = isLocked ? 'Send is disabled while a guided demo is running' : isStop ? 'Stop agent' : 'Send';
  return (
    <button
      id="aiSendBtn"
      type="button"
      class="composer-send"
      data-stop={isStop ? '' : undefined}
      aria-label={label}
      data-tip={label}
      disabled={isLocked}
      onClick={() => (isStop ? stopRun('AI stream stopped') : sendPrompt())}
    >
      {isStop ? <Square size={12} fill="currentcolor" /> : <ArrowUp size={16} />}
    </button>
  );
}
