/** The inspection panel: pictures in, findings and a plan out. */
import './panel.css';
import type { Signal } from '@preact/signals';
import { Copy, ImagePlus, X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import { copyText } from '../../../ui/clipboard.ts';
import { Field, IconButton, LabelButton } from '../../../ui/controls.tsx';
import { useFileDrop } from '../../../ui/file-drop.ts';
import { EdgeRow } from '../../edge/page/row.tsx';
import {
  analyzeView,
  burstAndAnalyze,
  cameraId,
  cameraStream,
  cameras,
  captureStill,
  chooseCamera,
  isBursting,
  stopCamera,
  toggleCamera,
} from '../../inspection/page/camera.ts';
import { loadFiles } from '../../inspection/page/files.ts';
import {
  goal,
  isAnalyzing,
  isPlanning,
  isWatching,
  planTasks,
  plantName,
  playbook,
  prompt,
  say,
  shownRecord,
  statusLine,
} from '../../inspection/page/inspection.ts';
import { refreshKeyState } from '../../inspection/page/own-key.ts';
import { PLAYBOOKS, type Playbook } from '../../inspection/words.ts';
import { ExportButtons } from '../../inspection-projects/page/export.tsx';
import { AlertStrip, WatchControls } from '../../inspection-watch/page/controls.tsx';
import { Details, StructuredResult } from './details.tsx';
import { OwnKey } from './key.tsx';
import { closePanel, isPanelOpen } from './open.ts';
import { Scene } from './scene.tsx';

// Set up once as the module loads: it is called right away with the present state and again on
// each change. As it stands outside the component, it hears of a close by the header button, by
// the command or by the loss of the folder alike.
isPanelOpen.subscribe((isOpen) => {
  // closePanel does not touch the camera itself; without this line it would run on out of sight.
  if (!isOpen) return stopCamera();
  void refreshKeyState();
  // Reopening the panel in the middle of an analysis or a plan must not replace its status with
  // "Ready".
  if (!isAnalyzing.peek() && !isPlanning.peek())
    say('Ready — image(s) / Camera → Analyze · Plan tasks · Watch · Export');
});

/**
 * The parts get no data from here. Inputs writes to shared signals, the buttons start the work
 * without arguments, and Details and Scene read the outcome from signals again.
 */
export function RoboticsPanel() {
  // The handlers are spread over the root element, so files can be dropped anywhere on the panel.
  // They go through the same loadFiles as chosen ones.
  const { isOver, ...drop } = useFileDrop((files) => void loadFiles(files));
  return (
    <div class="inspection" data-over={isOver || undefined} {...drop}>
      <header class="side-title row">
        <h2 class="cut">Dadazere-ZI</h2>
        <span class="cut aside">Inspect · Plan · Watch · Export</span>
        <IconButton
          id="roboticsErCloseBtn"
          icon={X}
          label="Close Dadazere-ZI"
          tip="Close"
          onClick={closePanel}
        />
      </header>
      <div class="inspection-body">
        <Inputs />
        <OwnKey />
        <Capture />
        <div class="beside inspection-tools">
          <Step class="primary" isBusy={isAnalyzing.value} onClick={analyzeView}>
            Analyze
          </Step>
          <Step
            isBusy={isPlanning.value || isAnalyzing.value}
            tip="Software task plan from goal (+ optional scene/inspection). No motor control."
            onClick={planTasks}
          >
            Plan tasks
          </Step>
          <WatchControls />
        </div>
        <div class="beside inspection-exports">
          <ExportButtons />
          <LabelButton
            id="roboticsErCopyBtn"
            class="quiet"
            icon={Copy}
            label="Copy JSON"
            disabled={!shownRecord.value}
            onClick={copyRecord}
          />
        </div>
        <EdgeRow />
        <AlertStrip />
        <Details />
        <Scene />
        <StructuredResult />
      </div>
      <footer class="inspection-foot aside">
        <output>{statusLine.value}</output>
      </footer>
    </div>
  );
}

async function copyRecord(): Promise<void> {
  // Takes the record as it is at the click, so the text copied stays that one even if a newer
  // result arrives while the clipboard is being written.
  const shown = shownRecord.peek();
  if (shown) say((await copyText(JSON.stringify(shown.record, null, 2))) ? 'JSON copied' : 'Could not copy');
}

/**
 * What is typed lives in signals outside the component, so it outlives the closing of the panel,
 * and the actions can read it without being handed it. The cast to Playbook holds because the
 * options are made from the keys of PLAYBOOKS.
 */
function Inputs() {
  return (
    <div class="inspection-inputs">
      <Field label="Playbook">
        {(ids) => (
          <select
            {...ids}
            value={playbook.value}
            onChange={(event) => (playbook.value = event.currentTarget.value as Playbook)}
          >
            {Object.entries(PLAYBOOKS).map(([word, { label }]) => (
              <option key={word} value={word}>
                {label}
              </option>
            ))}
          </select>
        )}
      </Field>
      <Field label="Plant name">
        {(ids) => (
          <input
            {...ids}
            maxLength={80}
            placeholder="e.g. Volt Energy Bangalore Plant"
            value={plantName.value}
            onInput={(event) => (plantName.value = event.currentTarget.value)}
          />
        )}
      </Field>
      <Words
        label="Prompt (optional)"
        text={prompt}
        placeholder="e.g. Read all PSI gauges and flag anything above 150"
      />
      <Words
        label="Task goal (software planner)"
        text={goal}
        placeholder="e.g. Inspect dock bay 3, verify labels, alert supervisor if blocked — plan only, no motor commands"
      />
    </div>
  );
}

const Words = ({
  label,
  text,
  placeholder,
}: {
  label: string;
  /**
   * The signal itself, not its text: the field can write back to it, and Inputs, which does not
   * read it, need not render again for each key pressed.
   */
  text: Signal<string>;
  placeholder: string;
}) => (
  <Field label={label}>
    {(ids) => (
      <textarea
        {...ids}
        rows={2}
        placeholder={placeholder}
        value={text.value}
        onInput={(event) => (text.value = event.currentTarget.value)}
      />
    )}
  </Field>
);

/**
 * Keeps two kinds of "not now" apart. During a burst or an analysis the capture buttons are busy:
 * they can still be focused, but ignore clicks. With no camera, or during a watch, they are truly
 * disabled.
 */
function Capture() {
  const chooser = useRef<HTMLInputElement>(null);
  const isOn = cameraStream.value !== undefined;
  const isBusy = isBursting.value || isAnalyzing.value;
  // A watch takes the camera for itself: single captures and bursts are shut off until it ends.
  const isFree = isOn && !isWatching.value;
  return (
    <div class="beside inspection-tools">
      <input
        ref={chooser}
        id="roboticsErFileInput"
        type="file"
        accept="image/png,image/jpeg,image/gif,image/webp"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // Copied into an array first, because clearing the value below also empties the input's
          // own file list.
          const files = [...(currentTarget.files ?? [])];
          // The same file can be chosen again.
          currentTarget.value = '';
          // A dialog that ends with nothing chosen must not start a load.
          if (files.length) void loadFiles(files);
        }}
      />
      <button
        type="button"
        data-tip="One image or up to 4 for batch"
        onClick={() => chooser.current!.click()}
      >
        <ImagePlus size={16} />
        Choose image(s)
      </button>
      <button
        type="button"
        data-live={isOn || undefined}
        data-tip="Use webcam / USB camera"
        onClick={toggleCamera}
      >
        {isOn ? 'Stop camera' : 'Camera'}
      </button>
      {cameras.value.length > 1 && (
        <select
          aria-label="Which camera"
          disabled={isBusy || isWatching.value}
          value={cameraId.value}
          onChange={({ currentTarget }) => void chooseCamera(currentTarget.value)}
        >
          {cameras.value.map(({ deviceId, label }, at) => (
            <option key={deviceId} value={deviceId}>
              {label || `Camera ${at + 1}`}
            </option>
          ))}
        </select>
      )}
      <Step isBusy={isBusy} disabled={!isFree} tip="Capture one frame" onClick={captureStill}>
        Capture
      </Step>
      <Step
        isBusy={isBusy}
        disabled={!isFree}
        tip="Capture 3 frames and analyze all"
        onClick={burstAndAnalyze}
      >
        Burst×3
      </Step>
    </div>
  );
}

/**
 * The remaining props, such as class and children, go to the button as they are.
 */
interface StepProps {
  readonly class?: string;
  /** It does nothing for now, and keeps the keyboard. */
  readonly isBusy: boolean;
  /**
   * The real attribute, unlike isBusy: a button disabled in this way cannot hold the focus.
   */
  readonly disabled?: boolean;
  readonly tip?: string;
  /**
   * May return a promise. Nobody waits for it or catches its failure, so an async action has to
   * report its own problems.
   */
  readonly onClick: () => unknown;
  readonly children: ComponentChildren;
}

/**
 * onClick is taken out of the spread props so that it can be wrapped: aria-disabled merely
 * announces the state and does not stop clicks, so the handler has to check isBusy itself. The
 * action is called without the click event.
 */
const Step = ({ isBusy, tip, onClick, ...props }: StepProps) => (
  <button
    type="button"
    {...props}
    aria-disabled={isBusy || undefined}
    data-tip={tip}
    onClick={() => isBusy || void onClick()}
  />
);
