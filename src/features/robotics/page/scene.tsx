/** The picture with what was found in it, and the same as a list: both point to each other. */
import { computed, signal } from '@preact/signals';
import { ImageDown } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Empty } from '../../../ui/controls.tsx';
import { type Findings, type FoundObject, readAnalysis } from '../../inspection/analysis.ts';
import { cameraStream } from '../../inspection/page/camera.ts';
import {
  currentFrame,
  currentIndex,
  frames,
  front,
  isOutdated,
  isWatching,
  pickFrame,
  shownResult,
} from '../../inspection/page/inspection.ts';
import type { RoboticsErFrame } from '../../inspection/page/picture.ts';
import { WatchBadge } from '../../inspection-watch/page/controls.tsx';
import { showNews } from '../../workbench/page/focus.ts';

const findings = computed(() => shownResult.value && readAnalysis(shownResult.value));
/** Which of the objects stands out in the picture; -1 for none. */
const pointed = signal(-1);

/** A frame that there is not names none: the object may be in any. */
const frameOf = ({ frame }: FoundObject) =>
  frame !== undefined && frame < frames.value.length ? frame : undefined;

const marks = computed(() =>
  (findings.value?.objects ?? []).filter(
    (object) => (frameOf(object) ?? currentIndex.value) === currentIndex.value,
  ),
);

export function Scene() {
  const stream = cameraStream.value;
  const isLive = stream !== undefined && (front.value === 'live' || !currentFrame.value);
  const found = findings.value;
  const pictures = useRef<HTMLDivElement>(null);
  // In a low window they may lie below the fields.
  const isNews = frames.value.length > 0 || stream !== undefined;
  useEffect(() => {
    // A watch brings news all the time.
    if (isNews && !isWatching.peek()) showNews(pictures.current);
  }, [frames.value, stream, isNews]);
  // The first result of a watch pushes the camera's view down.
  const isFound = found !== null;
  useEffect(() => {
    if (isFound && isWatching.value) showNews(pictures.current);
  }, [isFound, isWatching.value]);
  return (
    <section class="inspection-scene" aria-label="Picture" data-stale={isOutdated.value || undefined}>
      <div ref={pictures} class="inspection-pictures">
        {isLive ? <Live stream={stream} /> : <Still frame={currentFrame.value} />}
        <Strip />
      </div>
      {(found || (stream && !isLive)) && (
        <div class="inspection-found">
          {found && <FoundList found={found} />}
          {stream && !isLive && (
            <button
              type="button"
              class="inspection-small-live"
              aria-label="Show the camera"
              data-tip="Show the camera"
              onClick={() => (front.value = 'live')}
            >
              <Live stream={stream} />
            </button>
          )}
        </div>
      )}
    </section>
  );
}

function Live({ stream }: { stream: MediaStream }) {
  const view = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    view.current!.srcObject = stream;
  }, [stream]);
  return (
    <div class="inspection-live" id="roboticsErCameraWrap">
      <video ref={view} autoplay muted playsInline aria-label="Camera" />
      <span class="inspection-badge">LIVE</span>
      <WatchBadge />
    </div>
  );
}

function Still({ frame }: { frame: RoboticsErFrame | undefined }) {
  if (!frame) {
    return (
      <div class="inspection-empty">
        <Empty icon={ImageDown} title="Drop photo(s), or open Camera" />
      </div>
    );
  }
  const shape = frame.width / frame.height;
  // A tall picture gets a taller stage, within reason.
  const stage = { aspectRatio: Math.max(0.8, Math.min(shape, 2.2)) };
  return (
    <div class="inspection-still" id="roboticsErPreviewStage" style={stage}>
      <div class="inspection-picture" style={{ '--shape': shape }}>
        <img id="roboticsErPreviewImg" src={frame.dataUrl} alt="Frame preview" draggable={false} />
        <ul id="roboticsErOverlay">
          {marks.value.map((object, index) => (
            <Mark key={index} {...object} isPointed={object === findings.value?.objects[pointed.value]} />
          ))}
        </ul>
      </div>
    </div>
  );
}

/** Its label stands beside it, on the side where there is more room. */
function Mark({ label, at, isPointed }: FoundObject & { readonly isPointed: boolean }) {
  if (!at) return null;
  const beside = { [at.x > 0.5 ? 'right' : 'left']: '14px', [at.y < 0.1 ? 'top' : 'bottom']: '8px' };
  return (
    <li
      class="inspection-mark"
      data-pointed={isPointed || undefined}
      style={{ left: `${at.x * 100}%`, top: `${at.y * 100}%` }}
    >
      <span class="cut" style={beside}>
        {label}
      </span>
    </li>
  );
}

/** The pictures that belong together; one of them is on show. */
function Strip() {
  if (frames.value.length === 0) return null;
  return (
    <div class="inspection-strip row">
      {frames.value.map((frame, index) => (
        <button
          key={index}
          type="button"
          class="inspection-thumb"
          aria-label={`Frame ${index + 1}`}
          aria-pressed={index === currentIndex.value}
          data-tip={frame.name}
          onClick={() => pickFrame(index)}
        >
          <img src={frame.dataUrl} alt="" draggable={false} />
          <span class="inspection-badge">{index + 1}</span>
        </button>
      ))}
      <span class="inspection-name cut aside" data-selectable>
        {currentFrame.value?.name}
      </span>
    </div>
  );
}

function FoundList({ found: { readings, objects } }: { found: Findings }) {
  return (
    <>
      {readings.length > 0 && <h3 class="aside">{counted(readings.length, 'reading')}</h3>}
      {readings.map(({ type, value, confidence }, index) => (
        <Row
          key={index}
          // A label like "PG-204: 6.2 bar" tells where it was read; a tag that holds the same digit does not.
          object={objects.findIndex(({ label }) => ` ${label} `.includes(` ${value} `))}
          name={type}
          value={value}
          confidence={confidence}
        />
      ))}
      {objects.length > 0 && <h3 class="aside">{counted(objects.length, 'object')}</h3>}
      {objects.map((object, index) => (
        <Row key={index} object={index} name={object.label} confidence={object.confidence} />
      ))}
    </>
  );
}

interface RowProps {
  /** Its place in the picture is that of this object; -1 for none. */
  readonly object: number;
  readonly name: string;
  readonly value?: string;
  readonly confidence: string;
}

function Row({ object, name, value, confidence }: RowProps) {
  const point = () => (pointed.value = object);
  const leave = () => (pointed.value = -1);
  const own = findings.value?.objects[object];
  const frame = own && frameOf(own);
  return (
    <button
      type="button"
      class="inspection-row"
      onFocus={() => {
        pickFrame(frame ?? currentIndex.peek());
        point();
      }}
      onBlur={leave}
      onPointerEnter={point}
      onPointerLeave={leave}
    >
      <span>{name}</span>
      {value && <b>{value}</b>}
      <small>{confidence}</small>
    </button>
  );
}
