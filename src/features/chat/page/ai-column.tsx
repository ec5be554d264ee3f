/** The AI column: the open chats, the one on show, and the composer at its foot. */
import './column.css';
import {
  Brain,
  Crosshair,
  Ellipsis,
  FileCode2,
  Files,
  Layers,
  Lightbulb,
  type LucideIcon,
  Scissors,
  X,
} from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { Composer } from '../../composer/page/composer-view.tsx';
import { currentDocument, documents } from '../../editor/page/documents.ts';
import { resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { settings } from '../../preferences/page/settings.ts';
import { applyPromptSuggestion, suggestions } from '../../suggestions/page/favorites.ts';
import { canRun, findCommand, isEnabled, labelOf, runCommand } from '../../workbench/page/commands.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { getAiStreamPhase, latestLiveNarrationText } from '../progress.ts';
import { ChatTabs, NewChatButton } from './chat-tabs.tsx';
import { activeChat, chatElsewhere, latestTurn } from './chats.ts';
import { HistoryButton } from './history-list.tsx';
import { showChat } from './keeping.ts';
import { AgentQuestion, isAsking } from './question.tsx';
import { useTurn } from './reply.tsx';
import { Transcript } from './transcript-view.tsx';
import type { Turn } from './turn.ts';

export function AiColumn() {
  useEffect(() => {
    // Who comes back from another window finds the chat, not what was opened over it.
    const close = () => document.querySelector<HTMLElement>('.assistant :popover-open')?.hidePopover();
    // The browser window loses focus here, not an element in it. Only what is open within
    // `.assistant` is hidden; popovers elsewhere on the page stay.
    window.addEventListener('blur', close);
    return () => window.removeEventListener('blur', close);
  }, []);
  return (
    <>
      <header class="column-header row">
        {settings.value.uiPreferences.showAgentTitleBarInLayout ? (
          <ChatTabs />
        ) : (
          <h2 class="cut">{activeChat.value.title}</h2>
        )}
        <NewChatButton />
        <HeaderPopover id="aiHeaderContext" icon={Crosshair} label="Current context">
          <ContextList />
        </HeaderPopover>
        <HeaderPopover id="aiHeaderSuggest" icon={Lightbulb} label="Suggestions">
          <SuggestionList />
        </HeaderPopover>
        {/* Stands for both where there is less room. */}
        <HeaderPopover id="aiHeaderMoreMenu" icon={Ellipsis} label="More">
          <SuggestionList />
          <ContextList />
          <p>
            Use <b>Explain</b>, <b>Refactor</b>, and <b>Tests</b> below the composer. <b>Apply</b> runs
            proposed file edits. History is in the clock icon.
          </p>
        </HeaderPopover>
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
      <QuickPrompts />
    </>
  );
}

/** Where the run stands, or in which other chat it goes on. */
function RunPhase() {
  // A live turn in the chat on show comes first. Failing that, a button leads to the chat that is
  // at work out of sight, and with no run at all nothing is drawn.
  const turn = latestTurn.value;
  if (turn?.isLive.value) return <Phase turn={turn} />;
  const elsewhere = chatElsewhere.value;
  if (!elsewhere) return null;
  return (
    <button
      type="button"
      class="phase row aside"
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
  // Has to stay: the log and the reply are read with `peek` below, which subscribes to nothing, so
  // a new entry would not by itself draw this again.
  useTurn(turn);
  const log = turn.log.peek();
  const hasReply = !!turn.raw.peek();
  // Comes before the phase, since the run stands still until the person has answered, whatever its
  // log says last.
  if (isAsking.value) {
    return (
      <output id="aiStreamStatusChip" class="phase row aside" data-waits>
        Waiting<span> for your answer</span>
      </output>
    );
  }
  // `Silence` counts from the newest log entry, so each new one sets it back to nothing. Without
  // an entry there is no time to count from, and it is left out.
  return (
    <output id="aiStreamStatusChip" class="phase row aside" data-tip={latestLiveNarrationText(log, hasReply)}>
      {getAiStreamPhase(log, hasReply)}
      {log.length > 0 && <Silence since={log.at(-1)!.ts} />}
    </output>
  );
}

/** In seconds. Who waits for longer wants to know whether anything still happens. */
const LONG = 15;

/** For how long nothing has come, by steps of 5 s. */
function Silence({ since }: { since: number }) {
  // `Date.now` is handed over uncalled, so it is called for the first draw alone. From then on the
  // timer below moves the time on.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 5_000);
    return () => clearInterval(timer);
  }, []);
  // Rounds down to steps of 5: after 17.4 s it gives 15 and shows `15 s`, after 14.9 s it gives 10
  // and shows nothing, and after 125 s it shows `2 min`. An entry newer than the last tick gives a
  // negative number, which is below `LONG` as well.
  const seconds = Math.floor((now - since) / 5_000) * 5;
  if (seconds < LONG) return null;
  return <time aria-hidden="true">{seconds < 60 ? `${seconds} s` : `${Math.floor(seconds / 60)} min`}</time>;
}

interface HeaderPopoverProps {
  /**
   * Has to be unique on the page. The popover has this id, its button the same with `Btn` behind
   * it, and the CSS anchor that places one below the other is named `--` and the id.
   */
  readonly id: string;
  readonly icon: LucideIcon;
  readonly label: string;
  /**
   * Drawn only while the popover is open, so a closed one neither reads the editor nor follows any
   * signal.
   */
  readonly children: ComponentChildren;
}

/** A button of the header with what it shows below it. */
function HeaderPopover({ id, icon, label, children }: HeaderPopoverProps) {
  // Follows the browser and does not lead it: `popovertarget` opens and closes the popover, also
  // at a click outside or Escape, and the toggle event then reports here. Setting this alone would
  // open nothing.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        icon={icon}
        id={`${id}Btn`}
        label={label}
        aria-expanded={isOpen}
        popovertarget={id}
        style={{ anchorName: `--${id}` }}
      />
      <div
        id={id}
        class="menu column-popover"
        popover="auto"
        style={{ positionAnchor: `--${id}` }}
        onToggle={(event) => setOpen(event.newState === 'open')}
      >
        {isOpen && children}
      </div>
    </>
  );
}

/** What the next request takes along from the editor. */
function ContextList() {
  const count = Math.max(1, documents.value.length);
  // The text is also the key of its row, so no two rows may read the same.
  const rows: [icon: LucideIcon, text: string][] = [
    [Files, counted(count, 'file')],
    [Brain, 'context on'],
    [Scissors, `${counted(selectedLength(), 'char')} selected`],
    [FileCode2, currentDocument.value?.name || 'No file'],
  ];
  return (
    <>
      <h3 class="aside">Current context</h3>
      <ul>
        {rows.map(([Icon, text]) => (
          <li key={text} class="row">
            <Icon size={14} />
            {text}
          </li>
        ))}
      </ul>
    </>
  );
}

/** So many fit without reading. */
const MOST_SUGGESTED = 4;

/**
 * Stands in two popovers, its own and the one for narrow columns, and has to be inside one: its
 * buttons look for the popover around them.
 */
const SuggestionList = () => (
  <>
    <h3 class="aside">Suggestions</h3>
    <ul>
      {suggestions.value.slice(0, MOST_SUGGESTED).map(({ id, title, description, prompt }) => (
        <li key={id} class="row">
          <button
            type="button"
            class="menu-row"
            data-tip={description}
            data-tip-place="beside"
            onClick={({ currentTarget }) => {
              // Closed before the prompt is applied, because a popover that closes may give the
              // focus back to where it was. Done afterwards, that could take the focus from the
              // prompt box.
              currentTarget.closest<HTMLElement>('[popover]')!.hidePopover();
              applyPromptSuggestion(prompt);
            }}
          >
            {title}
          </button>
        </li>
      ))}
    </ul>
  </>
);

/**
 * The command to run, the label, and the id of the button. The label also begins the tip, as in
 * `Explain main.ts`.
 */
const QUICK = [
  ['ai-explain', 'Explain', 'aiExplainBtn'],
  ['ai-refactor', 'Refactor', 'aiRefactorBtn'],
  ['ai-generate-tests', 'Tests', 'aiTestsBtn'],
] as const;

/** Asked at once about the file on show, and the way to a plan for the whole folder. */
function QuickPrompts() {
  // Without a file on show the three quick prompts are left out, as they would have nothing to ask
  // about. The two buttons for the composer agent do not depend on it.
  const file = currentDocument.value?.name;
  // Undefined where no such command is known, and then there is no button. A command that exists
  // but cannot run now gives a disabled one.
  const composerAgent = findCommand('composer-agent');
  return (
    <div class="quick-prompts">
      {file &&
        QUICK.map(([command, label, id]) => (
          <button
            key={command}
            id={id}
            type="button"
            class="quick-prompt aside"
            data-tip={`${label} ${file}`}
            onClick={() => runCommand(command)}
          >
            {label}
          </button>
        ))}
      {composerAgent && (
        <button
          id="aiComposerAgentBtn"
          type="button"
          class="quick-prompt aside composer-agent row"
          data-tip="Full-repo Composer (Gemini 1.5 Pro + JSON plan)"
          disabled={!isEnabled(composerAgent)}
          onClick={() => runCommand(composerAgent.id)}
        >
          <Layers size={14} />
          {labelOf(composerAgent)}
        </button>
      )}
      {canRun('stop-composer-agent') && (
        <button
          type="button"
          class="quick-prompt aside"
          aria-label="Stop Composer Agent"
          onClick={() => runCommand('stop-composer-agent')}
        >
          Stop
        </button>
      )}
    </div>
  );
}

/**
 * Counts line breaks within the selection too. No editor, no selection and no model all give 0.
 * The editor is asked while the list is drawn, which happens when its popover opens.
 */
function selectedLength(): number {
  const editor = resolveFocusedMonacoEditor();
  const selection = editor?.getSelection();
  return (selection && editor?.getModel()?.getValueLengthInRange(selection)) || 0;
}
