/** The settings' panel about memories. What is done here holds at once. */
import './pane.css';
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { Card } from '../../settings/page/card.tsx';
import { showInSettings } from '../../settings/page/message.ts';
import { folder } from '../../workspace/page/folder.ts';
import { type Memory, QAV_MEMORY_TEXT_MAX, withoutRemember } from '../memory.ts';
import { known, loadMemories, savedWords, take } from './memories.ts';

/**
 * Draws from two states: `known`, which answers passed through `take` replace, and `problem`,
 * which is the pane's own. Reading `known.value` during rendering subscribes the pane, so a memory
 * saved from a prompt or by the command can appear without Refresh.
 */
export function MemoriesPane() {
  const problem = useSignal('');
  const load = async () => {
    // A rejected call becomes an answer with `ok: false`, so the next line handles both kinds of
    // failure and `void load()` leaves no unhandled rejection.
    const answer = await loadMemories().catch(({ message }: Error) => ({ ok: false, message }));
    problem.value = answer.ok ? '' : answer.message || 'Could not load memories';
  };
  // Another window may open another folder: "Clear all" means what is on show.
  useEffect(() => void load(), [folder.value]);
  // While `problem` is set, its text stands in place of the list, even if `known` still holds
  // older memories. After it come the host's message, then the standing words.
  const { memories, message } = known.value;
  return (
    <Card
      title="Memories"
      about="Short facts QAV remembers across chats in this project (stored in .qav/memories.json). Say remember that… in chat, use @memories, or add one below."
    >
      <NewMemory />
      {memories.length > 0 && !problem.value ? (
        <ul class="memories-list">
          {memories.map((memory) => (
            <Row key={memory.id} memory={memory} />
          ))}
        </ul>
      ) : (
        <p class="memories-none">{problem.value || message || 'No memories yet.'}</p>
      )}
      <div class="settings-buttons">
        <button type="button" onClick={() => void load()}>
          Refresh
        </button>
        <button type="button" hidden={!memories.length} onClick={() => void clear()}>
          Clear all
        </button>
      </div>
    </Card>
  );
}

function NewMemory() {
  const text = useSignal('');
  const add = async () => {
    // What `withoutRemember` leaves is both checked and sent, so a text of which nothing remains
    // does not reach the host.
    const fact = withoutRemember(text.peek());
    if (!fact) return showInSettings('Enter a memory first');
    const answer = take(await desktopIDE.memoriesAdd({ text: fact, source: 'settings' }));
    if (!answer.ok) return showInSettings(answer.message || 'Could not save memory');
    // Emptied only after success, so a refused text stays in the field. A duplicate counts as
    // success too.
    text.value = '';
    showInSettings(savedWords(answer));
  };
  return (
    <form class="memories-new" onSubmit={() => void add()}>
      <input
        type="text"
        aria-label="New memory"
        placeholder="e.g. Prefer yarn over npm in this project"
        maxLength={QAV_MEMORY_TEXT_MAX}
        value={text.value}
        onInput={(event) => (text.value = event.currentTarget.value)}
      />
      <button type="submit">Add</button>
    </form>
  );
}

function Row({ memory: { id, text, source, created_at } }: { memory: Memory }) {
  const remove = async () => {
    // A single row goes without a question. It disappears when `take` publishes the list from the
    // answer; nothing is removed here.
    const answer = take(await desktopIDE.memoriesDelete({ id }));
    showInSettings(answer.ok ? 'Memory deleted' : answer.message || 'Could not delete memory');
  };
  return (
    <li class="row">
      <p>
        {text}
        <small>
          {source} · {new Date(created_at).toLocaleString()}
        </small>
      </p>
      <button type="button" class="quiet" data-tip="Delete memory" onClick={() => void remove()}>
        Delete
      </button>
    </li>
  );
}

async function clear(): Promise<void> {
  const isSure = await confirm({
    title: 'Clear memories?',
    message: 'Delete all saved memories for this project?',
    danger: true,
  });
  if (!isSure) return;
  // Reached only after consent. The list in the answer, once published, empties the pane and hides
  // "Clear all".
  const answer = take(await desktopIDE.memoriesClear());
  showInSettings(answer.ok ? 'All memories cleared' : answer.message || 'Could not clear memories');
}
