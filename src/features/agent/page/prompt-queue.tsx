/** The prompts that wait, above the one being written: they can be put in another order and removed. */
import './agent.css';
import { GripVertical, Image as ImageIcon, Undo2, X } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { isAsking } from '../../chat/page/question.tsx';
import { focusPrompt } from '../../composer/page/composer.ts';
import { titleOf } from '../../prompt/subject.ts';
import { hold } from './attempts.ts';
import { clearQueue, moveAiPromptQueueItem, queuedPrompts, removeQueuedPrompt, takeBack } from './queue.ts';
import { isRunning } from './run.ts';
import { sendNext } from './send.ts';

/**
 * Shows the signal `queuedPrompts` and hands each change back to queue.ts, so the list is drawn
 * again from the signal and keeps no copy of its own. Its own state is just the two positions of a
 * drag: the handle sets the first, the item under the pointer the second, and a drop passes both
 * on as a move. Arrow keys on the handle take the same way without a drag.
 */
export function PromptQueue() {
  // Positions in the list, with -1 while nothing is dragged.
  const [dragged, setDragged] = useState(-1);
  const [target, setTarget] = useState(-1);
  // A button's prompt shows the title of its subject and gets no way back into the composer:
  // `takeBack` would take it off the list without giving its text to any chat.
  const prompts = queuedPrompts.value.map(({ id, text, images, subject }) => ({
    id,
    pictures: images.length,
    text: subject ? titleOf(subject) : text,
    isWritten: !subject,
  }));
  // Stands after the hooks, which have to run in the same order at each drawing.
  if (!prompts.length) return null;
  const endDrag = () => {
    setDragged(-1);
    setTarget(-1);
  };
  return (
    <section id="aiPromptQueuePanel" class="prompt-queue" aria-labelledby="aiPromptQueueTitle">
      <header>
        <h3 id="aiPromptQueueTitle">Queued prompts ({prompts.length})</h3>
        {!isRunning.value && !hold.value && (
          <button type="button" class="quiet" onClick={sendNext}>
            Run next
          </button>
        )}
        <button id="aiPromptQueueClearBtn" type="button" class="quiet" onClick={clearQueue}>
          Clear all
        </button>
      </header>
      {/* Who answers it here, as in a chat, would wait for long. */}
      {isAsking.value && <p>The agent first needs your answer above.</p>}
      <ol id="aiPromptQueueList">
        {prompts.map(({ id, text, pictures, isWritten }, at) => (
          <li
            key={id}
            data-dragged={at === dragged || undefined}
            data-target={(at === target && at !== dragged) || undefined}
            onDragOver={(event) => {
              // Something else is dragged here, such as a file: without `preventDefault` the
              // browser takes no drop.
              if (dragged < 0) return;
              event.preventDefault();
              setTarget(at);
            }}
            onDrop={(event) => {
              event.preventDefault();
              // The item ends at the place it was dropped on: of A, B, C, dragging 0 onto 2 gives
              // B, C, A, and 2 onto 0 gives C, A, B.
              moveAiPromptQueueItem(dragged, at);
              endDrag();
            }}
          >
            <button
              type="button"
              class="prompt-queue-handle"
              draggable
              aria-label="Drag to reorder"
              aria-keyshortcuts="ArrowUp ArrowDown"
              data-tip="Drag to reorder"
              onDragStart={(event) => {
                // Some browsers begin no drag that carries no data.
                event.dataTransfer?.setData('text/plain', text);
                setDragged(at);
              }}
              onDragEnd={endDrag}
              onKeyDown={(event) => {
                const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0;
                // At either end nothing moves and the answer is false, so the key keeps its usual
                // effect, as other keys do with step 0.
                if (step && moveAiPromptQueueItem(at, at + step)) event.preventDefault();
              }}
            >
              <GripVertical size={14} />
            </button>
            <span class="cut" title={text.length > 120 ? `${text.slice(0, 117)}...` : text}>
              {at + 1}. {text}
            </span>
            {pictures > 0 && <ImageIcon size={14} aria-label={counted(pictures, 'picture')} />}
            <IconButton
              icon={Undo2}
              size={12}
              label="Back into the prompt"
              hidden={!isWritten}
              onClick={() => {
                // First, since it also brings the chat to the front in which the prompt was
                // written.
                takeBack(id);
                focusPrompt();
              }}
            />
            <IconButton
              icon={X}
              size={12}
              label="Remove queued prompt"
              onClick={() => removeQueuedPrompt(id)}
            />
          </li>
        ))}
      </ol>
    </section>
  );
}
