/**
 * The sidebar's section for debugging: what is debugged, the steps, and what the program knows where it stands. What it says
 * has a tab in the bottom panel.
 */
import './debug.css';
import {
  ArrowDownToLine,
  ArrowUpFromLine,
  FileCode2,
  type LucideIcon,
  Pause,
  Play,
  Redo,
  Sparkles,
  Square,
  StepForward,
  X,
} from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Empty, Fold, IconButton, LabelButton } from '../../../ui/controls.tsx';
import { FolderName } from '../../../ui/file-name.tsx';
import { revealLine } from '../../editor/page/go-to.ts';
import { LastLines, SessionBadge } from '../../run/page/last-lines.tsx';
import { SessionActions, SessionPanel } from '../../run/page/output-panel.tsx';
import { ProgramFields } from '../../run/page/program-fields.tsx';
import { chordText } from '../../workbench/page/commands.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import type { StackFrame, Value } from '../channels.ts';
import { DEBUGGERS } from '../debuggers.ts';
import { readStack } from '../stack.ts';
import { allBreakpoints } from './breakpoints.ts';
import {
  act,
  addWatch,
  askAboutDebugging,
  canPause,
  isActive,
  lineNow,
  profile,
  removeWatch,
  STEPS,
  shown,
  startDebugging,
  stop,
  stopDebugging,
  takeCurrentFile,
  watches,
} from './session.ts';

export const DebugState = () => (
  <>
    <SessionBadge of={shown} />
    <span class="debug-count cut aside">Breakpoints: {allBreakpoints().length}</span>
  </>
);

/**
 * Reading `lastLines.value` while rendering subscribes to it, so the hint gives way to the panel
 * as soon as there is output.
 */
export const DebugConsole = () =>
  shown.output.lastLines.value ? (
    <SessionPanel of={shown} />
  ) : (
    <Empty title="No debug output yet.">
      <p>
        {chordText('toggle-breakpoint')} sets a breakpoint, {chordText('run-current-file')} runs up to it.
      </p>
    </Empty>
  );

export const DebugConsoleActions = () => <SessionActions of={shown} />;

/**
 * One storage key serves all five folds of the section. Their `name` tells them apart under it, so
 * two folds must not share a name.
 */
const FOLDS = 'kuv_ide_debug_fold_state';

/**
 * The profile fold starts closed, which is why its heading carries the base name of the target:
 * what would be debugged can be read without opening it.
 */
export function DebugSection() {
  const { targetPath } = profile.now.value;
  return (
    <div class="folds">
      <Fold
        title="Profile"
        storageKey={FOLDS}
        name="profile"
        open={false}
        state={<span class="debug-about cut">{basename(targetPath)}</span>}
      >
        <Profile />
      </Fold>
      <Fold title="Session controls" storageKey={FOLDS} name="session">
        <Controls />
      </Fold>
      <Fold title="Watch" storageKey={FOLDS} name="watch">
        <Watches />
      </Fold>
      <Fold title="Stack & variables" storageKey={FOLDS} name="inspect">
        <Standing />
      </Fold>
      <Fold title="Debug console" storageKey={FOLDS} name="console">
        <LastLines of={shown} empty="No debug session output yet." />
      </Fold>
    </div>
  );
}

const Profile = () => (
  <ProgramFields
    of={profile}
    label="Debug profile"
    none="No debug profiles"
    placeholders={['Debug profile name', 'Debug args (optional)']}
    runtimes={DEBUGGERS}
    ids={['debugProfileSelect', 'debugNewBtn', 'debugSaveBtn', 'debugDeleteBtn']}
    part="debug"
    onStart={() => isActive.peek() || void startDebugging()}
  >
    <LabelButton
      icon={FileCode2}
      label="Current"
      id="debugUseCurrentBtn"
      data-tip="The file in the editor"
      onClick={takeCurrentFile}
    />
  </ProgramFields>
);

/**
 * `action` does three jobs in `Step`: it finds the label and the command id in `STEPS`, the id
 * gives the key chord for the tip, and a click passes the action itself to `act`. A new step
 * therefore needs its entry in `STEPS` first.
 */
interface StepProps {
  readonly id: string;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly action: keyof typeof STEPS;
}

/** Tinted while it would move the program on. */
const Step = ({ action, ...props }: StepProps) => (
  <LabelButton
    {...props}
    class={stop.value ? 'button debug-step' : ''}
    disabled={!isActive.value}
    data-repeats
    data-tip={`${STEPS[action].label} (${chordText(STEPS[action].id)})`}
    onClick={() => act(action)}
  />
);

/**
 * The tint marks the button that gets things moving. Without a session that is Start; while the
 * program stands, it is the steps. While it runs, neither is tinted: the steps stay enabled, since
 * they depend on `isActive` and not on `stop`, and Pause depends on `canPause`.
 */
function Controls() {
  return (
    <div class="debug-controls">
      <LabelButton
        icon={Play}
        label="Start"
        id="debugStartBtn"
        class={isActive.value ? '' : 'button debug-step'}
        disabled={isActive.value}
        onClick={() => void startDebugging()}
      />
      <Step id="debugContinueBtn" icon={StepForward} label="Cont" action="cont" />
      <LabelButton
        icon={Pause}
        label="Pause"
        id="debugPauseBtn"
        disabled={!canPause.value}
        onClick={() => act('pause')}
      />
      {/* What another window has started can be stopped here too. */}
      <LabelButton
        icon={Square}
        label="Stop"
        id="debugStopBtn"
        data-tip={`Stop (${chordText('stop-debugging')})`}
        onClick={stopDebugging}
      />
      <Step id="debugStepOverBtn" icon={Redo} label="Over" action="over" />
      <Step id="debugStepIntoBtn" icon={ArrowDownToLine} label="Into" action="into" />
      <Step id="debugStepOutBtn" icon={ArrowUpFromLine} label="Out" action="out" />
      <LabelButton
        icon={Sparkles}
        label="Ask"
        id="debugAskQavBtn"
        aria-label="Ask QAV"
        data-tip="Send debug console to QAV Agent"
        onClick={askAboutDebugging}
      />
    </div>
  );
}

/**
 * Joins two lists by name: `watches` says which expressions there are, the present stop says what
 * they came to. While the program runs, or before a new expression has a result, the row falls
 * back to an empty value, for which `Shown` writes the bare name. Names are the row keys too, so
 * they have to be unique.
 */
function Watches() {
  const field = useRef<HTMLInputElement>(null);
  const known = stop.value?.watches ?? [];
  return (
    <>
      <form
        class="beside"
        onSubmit={() => {
          // The field is uncontrolled: its text lives in the DOM element alone, so it has to be
          // read before the next line empties it.
          addWatch(field.current!.value);
          field.current!.value = '';
          // Who has pressed the button first types the expression next.
          field.current!.focus();
        }}
      >
        <input
          ref={field}
          class="wide"
          aria-label="Expression"
          placeholder="e.g. user.id"
          spellcheck={false}
        />
        <button type="submit" id="debugWatchAddBtn">
          Add
        </button>
      </form>
      {watches.value.length === 0 && <p class="run-hint run-about">No watch expressions</p>}
      {watches.value.map((name) => (
        <div key={name} class="debug-row">
          <Shown of={known.find((watch) => watch.name === name) ?? { name, value: '' }} />
          <IconButton icon={X} size={14} label="Remove" onClick={() => removeWatch(name)} />
        </div>
      ))}
    </>
  );
}

function Standing() {
  // Has to come before the early return below, because hooks must run in the same order on every
  // render. The choice is thereby kept while the program runs, but it is compared by identity, so
  // it counts only if the very same frame object is in `frames` again.
  const [chosen, setChosen] = useState<StackFrame>();
  if (!stop.value) {
    return (
      <p class="run-hint run-about">
        {isActive.value ? 'The program runs' : 'Shows here when the program stops at a breakpoint'}
      </p>
    );
  }
  const { frames } = stop.value;
  // After each step it is the innermost again.
  const shown = frames.find((frame) => frame === chosen) ?? frames[0];
  // Falls back to the variables of the stop itself if there are no frames or the frame brings
  // none. Choosing a frame without variables stores `undefined`, which leads back to the innermost
  // frame: its line is revealed in the editor, but the variables of another call are never shown
  // as its own.
  const { variables = stop.value.variables } = shown ?? {};
  return (
    <>
      <div class="debug-frames">
        {readStack(frames, folder.value).map(({ frames: calls, isFolded }, at) => {
          const rows = calls.map((frame, row) => (
            <Frame
              key={row}
              of={frame}
              isShown={frame === shown}
              onChoose={() => setChosen(frame.variables && frame)}
            />
          ));
          // Rows that are not folded become direct children of the list, beside the folded groups,
          // so the order of the stack stays readable from top to bottom.
          if (!isFolded) return rows;
          // Has no `open` attribute, so the browser shows it closed at first and keeps track
          // itself of whether somebody has opened it.
          return (
            <details key={at} class="fold-line debug-libraries">
              <summary>{counted(calls.length, 'call')} within libraries</summary>
              {rows}
            </details>
          );
        })}
      </div>
      <div class="debug-variables">
        {variables.length === 0 && <p class="run-hint run-about">No variables here</p>}
        {variables.map((variable) => (
          <div key={variable.name} class="debug-row">
            <Shown of={variable} />
          </div>
        ))}
      </div>
    </>
  );
}

interface FrameProps {
  readonly of: StackFrame;
  /** The variables are its own. */
  readonly isShown: boolean;
  readonly onChoose: () => void;
}

function Frame({ of: { name, path, ...of }, isShown, onChoose }: FrameProps) {
  const line = lineNow(path, of.line);
  return (
    <button
      type="button"
      class="debug-row debug-frame"
      aria-current={isShown}
      disabled={!path}
      data-tip={path && `${path}:${line}`}
      onClick={() => {
        onChoose();
        void revealLine(path, line);
      }}
    >
      <span>{name}</span>
      <FolderName path={path ? `${relativePath(folder.value, path)}:${line}` : 'within Node.js'} />
    </button>
  );
}

/**
 * Values longer than 24 characters also get a tip, cut at 600 so that a huge one cannot fill the
 * screen. An empty value leaves out the equals sign as well, as for a watch without a result.
 */
const Shown = ({ of: { name, value, isError } }: { of: Value }) => (
  <code class="debug-value" data-tip={value.length > 24 ? value.slice(0, 600) : undefined}>
    {name}
    {value && (
      <>
        {' = '}
        <span data-error={isError}>{value}</span>
      </>
    )}
  </code>
);
