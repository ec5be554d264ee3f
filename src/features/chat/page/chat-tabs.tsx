/** The strip of open chats, and what a person does with them. */
import { Plus, X } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { useTabStrip } from '../../../ui/tab-strip.ts';
import { focusPrompt, openComposer } from '../../composer/page/composer.ts';
import { askText, confirm } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { chordOf } from '../../workbench/page/keymap.ts';
import { hasFolder } from '../../workspace/page/folder.ts';
import { activeChat, type Chat, chats, isAtWork } from './chats.ts';
import { beginChat, closeChat, hasWaiting, isAwake, reopenLast, showChat } from './keeping.ts';

export function addChatCommands(): void {
  // Shared by two commands, which differ only in that `new-chat` also says so in the status.
  const begin = () => {
    beginChat();
    openComposer();
  };
  addCommands(
    {
      id: 'new-chat',
      label: 'New chat',
      enabled: hasFolder,
      run() {
        begin();
        showStatus('New chat');
      },
    },
    { id: 'close-chat', label: 'Close chat', run: () => mayClose(activeChat.peek()) },
    {
      id: 'reopen-chat',
      label: 'Reopen closed chat',
      // With no chat to bring back, the command goes on to the closed editors, so one command
      // serves both.
      run: async () => ((await reopenLast()) ? focusPrompt() : runCommand('reopen-editor')),
    },
    { id: 'new-ai-chat', label: 'New AI chat', enabled: hasFolder, run: begin },
  );
}

/**
 * The command, the middle button, Delete and the cross all come through here, so a rule for
 * closing belongs here. The checks that need no waiting come first, and each says what the person
 * has to do before closing.
 */
async function mayClose(chat: Chat): Promise<void> {
  if (chats.peek().length === 1) return showStatus('Keep at least one chat tab');
  if (isAtWork(chat)) return showStatus('Stop the current run before closing a tab');
  if (hasWaiting(chat)) return showStatus('Its queued prompts still wait: let them run or remove them first');
  // The history keeps the words alone.
  await isAwake(chat);
  // Asked only after `isAwake`, as the pictures of a kept chat may not be here before that.
  if (chat.images.peek().length && !(await confirm(UNSENT_PICTURES))) return;
  await closeChat(chat);
  // Read after closing, when `activeChat` is the chat that is now on show.
  showStatus(`Closed "${chat.title.peek()}": "${activeChat.peek().title.peek()}" is open`);
}

const UNSENT_PICTURES = {
  title: 'Close this chat?',
  message: 'Its attached pictures were not sent, and go with it.',
  confirmLabel: 'Close chat',
};

const LONGEST_NAME = 80;

async function rename(chat: Chat): Promise<void> {
  const name = await askText({ title: 'Rename chat', label: 'Tab name', value: chat.title.peek() });
  // A dismissed dialog or a blank name changes nothing. Spaces are cut before the length is, so
  // they do not count towards the 80 characters.
  if (name?.trim()) chat.name.value = name.trim().slice(0, LONGEST_NAME);
}

async function show(chat: Chat): Promise<void> {
  // Awaited, so that the focus goes to the prompt box once it belongs to this chat.
  await showChat(chat);
  focusPrompt();
}

export function ChatTabs() {
  const { id, title } = activeChat.value;
  // The text differs as soon as another chat is shown, the one on show gets a new title, or the
  // number of tabs changes, as from `7,New chat,3` to `7,New chat,4`.
  const strip = useTabStrip([id, title.value, chats.value.length].join());
  return (
    <div {...strip} class="chat-tabs strip" role="tablist" aria-label="Chats">
      {chats.value.map((chat) => (
        <Tab key={chat.id} chat={chat} />
      ))}
    </div>
  );
}

export const NewChatButton = () => (
  <IconButton
    icon={Plus}
    id="aiNewChatHeaderBtn"
    label="New chat"
    chord={chordOf('new-ai-chat')}
    onClick={() => runCommand('new-chat')}
  />
);

/**
 * A double click brings its single clicks along, so the chat is shown before its new name is asked
 * for. Only the active tab is in the tab order of the page; the others have -1.
 */
function Tab({ chat }: { chat: Chat }) {
  const isActive = chat === activeChat.value;
  const atWork = isAtWork(chat);
  const title = chat.title.value;
  return (
    <div
      role="tab"
      class="tab chat-tab"
      aria-selected={isActive}
      aria-label={atWork ? `${title}, at work` : title}
      aria-keyshortcuts="Enter F2 Delete"
      tabIndex={isActive ? 0 : -1}
      data-at-work={atWork || undefined}
      data-tip={title}
      onClick={() => show(chat)}
      onDblClick={() => rename(chat)}
      onAuxClick={(event) => event.button === 1 && void mayClose(chat)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' || event.key === ' ') void show(chat);
        else if (event.key === 'F2') void rename(chat);
        else if (event.key === 'Delete') void mayClose(chat);
        else return;
        // Reached only for the keys handled above. Space would else scroll, while Tab and all
        // other keys keep what they do in the browser.
        event.preventDefault();
      }}
    >
      <span class="cut" dir="auto">
        {title}
      </span>
      {chats.value.length > 1 && (
        <button
          type="button"
          class="tab-close chat-tab-close"
          tabIndex={-1}
          aria-label="Close tab"
          onClick={(event) => {
            // The cross lies inside the tab, whose own click handler would else show the chat that
            // is being closed.
            event.stopPropagation();
            void mayClose(chat);
          }}
          onDblClick={(event) => event.stopPropagation()}
        >
          <X size={14} />
        </button>
      )}
    </div>
  );
}
