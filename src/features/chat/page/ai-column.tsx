/** The AI column: the open chats, the one on show, and the composer at its foot. */
import './chat.css';
import { Brain, Crosshair, FileCode2, Files, type LucideIcon, Scissors, X } from 'lucide-preact';
import { useLayoutEffect, useState } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { running } from '../../composer/page/composer.ts';
import { Composer } from '../../composer/page/composer-view.tsx';
import { currentDocument, documents } from '../../editor/page/documents.ts';
import { editors } from '../../editor/page/editors.ts';
import { settings } from '../../preferences/page/settings.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { formatAiStreamPhaseLabel, formatAiStreamStatusDetail, getAiStreamPhase } from '../progress.ts';
import { ChatTabs } from './chat-tabs.tsx';
import { activeChat, chats, isAtWork, latestTurn } from './chats.ts';
import { HistoryButton } from './history-list.tsx';
import { showChat } from './keeping.ts';
import { AgentQuestion, isAsking } from './question.tsx';
import { Transcript } from './transcript-view.tsx';
import { followTurn, type Turn } from './turn.ts';

export function AiColumn() {
  return (
    <>
      <header class="column-header">
        {settings.value.uiPreferences.showAgentTitleBarInLayout ? (
          <ChatTabs />
        ) : (
          <h2>{activeChat.value.title}</h2>
        )}
        <CurrentContext />
        <HistoryButton />
        <IconButton
          icon={X}
          id="aiPanelCloseBtn"
          label="Close AI panel"
          onClick={() => setAssistantPanelOpen(false)}
        />
      </header>
      <Transcript />
      <AgentQuestion />
      <Composer phase={<RunPhase />} />
    </>
  );
}

/** Where the run stands, or in which other chat it goes on. */
function RunPhase() {
  const turn = latestTurn.value;
  if (turn?.isLive.value) return <Phase turn={turn} />;
  const elsewhere = running.value && chats.value.find(isAtWork);
  if (!elsewhere) return null;
  return (
    <button
      type="button"
      class="phase"
      data-waits={isAsking.value || undefined}
      data-tip={`Show “${elsewhere.title.value}”`}
      onClick={() => showChat(elsewhere)}
    >
      Other chat
    </button>
  );
}

/** Where the run stands, in one word. */
function Phase({ turn }: { turn: Turn }) {
  const [log, setLog] = useState(turn.log.peek());
  useLayoutEffect(() => followTurn(turn, () => setLog(turn.log.peek())), [turn]);
  const state = { running: true, hasReply: !!turn.reply.peek() };
  const phase = getAiStreamPhase(log, state);
  const label = formatAiStreamPhaseLabel(phase);
  if (isAsking.value) {
    return (
      <output id="aiStreamStatusChip" class="phase" data-waits>
        Waiting<span> for your answer</span>
      </output>
    );
  }
  return (
    <output
      id="aiStreamStatusChip"
      class="phase"
      data-phase={phase}
      data-tip={`${label}: ${formatAiStreamStatusDetail(log, state)}`}
    >
      {label}
    </output>
  );
}

/** What the next request takes along from the editor. */
function CurrentContext() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        icon={Crosshair}
        id="aiHeaderContextBtn"
        label="Current context"
        aria-expanded={isOpen}
        popovertarget="aiCurrentContext"
      />
      <div
        id="aiCurrentContext"
        class="menu context-popover"
        popover="auto"
        onToggle={(event) => setOpen(event.newState === 'open')}
      >
        <h3>Current context</h3>
        {isOpen && <ContextList />}
      </div>
    </>
  );
}

function ContextList() {
  const count = Math.max(1, documents.value.length);
  const rows: [icon: LucideIcon, text: string][] = [
    [Files, `${count} files`],
    [Brain, 'context on'],
    [Scissors, `${selectedLength()} chars`],
    [FileCode2, currentDocument.value?.name || 'No file'],
  ];
  return (
    <ul>
      {rows.map(([Icon, text]) => (
        <li key={text}>
          <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
          {text}
        </li>
      ))}
    </ul>
  );
}

function selectedLength(): number {
  const editor = editors.peek()?.primary;
  const selection = editor?.getSelection();
  return (selection && editor?.getModel()?.getValueLengthInRange(selection)) || 0;
}
