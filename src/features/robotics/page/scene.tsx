/** The picture with what was found in it, and the same as a list: both point to each other. */
import { computed, signal } from '@preact/signals';
import { ImageDown } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { Empty } from '../../../ui/controls.tsx';
import { themeColors } from '../../../ui/theme.ts';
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
import { cutLabel, placeLabel, placeMark } from '../overlay.ts';

/**
 * Read once for each result and shared. The same object instances reach the marks, the rows and
 * the drawing, which finds the one in focus by identity; a second reading elsewhere would yield
 * objects that do not match.
 */
const findings = computed(() => shownResult.value && readAnalysis(shownResult.value));
/** Which of the objects stands out in the picture; -1 for none. */
const pointed = signal(-1);

/** A frame that there is not names none: the object may be in any. */
const frameOf = ({ frame }: FoundObject) =>
  frame !== undefined && frame < frames.value.length ? frame : undefined;

/**
 * An object without a usable frame counts as being in the current one, whichever that is. With 3
 * frames and index 1 on show, objects with frame 1, with none and with 7 pass, while one with
 * frame 0 is left out.
 */
const marks = computed(() =>
  (findings.value?.objects ?? []).filter(
    (object) => (frameOf(object) ?? currentIndex.value) === currentIndex.value,
  ),
);

/**
 * Shows either the camera or a still at full size. While a still is in front and the camera runs,
 * the camera shrinks to a small button beside the list, which brings it back.
 */
export function Scene() {
  const stream = cameraStream.value;
  // A running camera also takes the large place when there is no frame yet, whatever front says.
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
  // The counterpart of the effect above, for watches. isFound stays true from one result to the
  // next, so later results of the same watch do not move the view again.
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
    // A stream can be given to a video through this property alone, not through an attribute,
    // hence the ref and the effect. It is set again when another camera supplies a new stream.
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
  // A tall picture gets a taller stage, within reason.
  const shape = Math.max(0.8, Math.min(frame.width / frame.height, 2.2));
  // A picture of 900 by 1200 has a shape of 0.75 and gets 0.8; one of 3000 by 1000 has 3 and gets
  // 2.2. The bars this leaves around the picture are what placeMark allows for.
  return (
    <div class="inspection-still" id="roboticsErPreviewStage" style={{ aspectRatio: shape }}>
      <img id="roboticsErPreviewImg" src={frame.dataUrl} alt="Frame preview" draggable={false} />
      <Overlay frame={frame} />
    </div>
  );
}

/**
 * Draws again after each render and each change of the canvas's size. Reading marks, findings and
 * pointed here makes pointing at a row in the list redraw the picture.
 */
function Overlay({ frame }: { frame: RoboticsErFrame }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Holds the latest drawing function, so that the observer, set up once, does not go on drawing
  // with the marks of the first render.
  const draw = useRef(() => {});
  // When nothing is pointed at, the index -1 gives undefined, and no mark stands out.
  const [shown, inFocus] = [marks.value, findings.value?.objects[pointed.value]];
  const density = useDensity();
  useEffect(() => {
    // It may be told of its size after it has gone.
    const drawn = canvas.current!;
    draw.current = () => drawMarks(drawn, density, frame, shown, inFocus);
    draw.current();
  });
  // Has no dependencies on purpose: it goes through draw.current, so there is no need to observe
  // anew at each render.
  useEffect(() => {
    const observer = new ResizeObserver(() => draw.current());
    observer.observe(canvas.current!);
    return () => observer.disconnect();
  }, []);
  return <canvas ref={canvas} id="roboticsErOverlay" />;
}

/** Points of the screen for each px: another screen may have finer ones. */
function useDensity(): number {
  const [density, setDensity] = useState(devicePixelRatio);
  useEffect(() => {
    // The query matches the present density alone, so it changes as soon as the window gets
    // another one. Going from 1 to 2, the 1dppx query stops matching, the state becomes 2, and the
    // effect listens to a 2dppx query next.
    const same = matchMedia(`(resolution: ${density}dppx)`);
    const hear = () => setDensity(devicePixelRatio);
    same.addEventListener('change', hear);
    return () => same.removeEventListener('change', hear);
  }, [density]);
  return density;
}

function drawMarks(
  canvas: HTMLCanvasElement,
  density: number,
  picture: RoboticsErFrame,
  objects: readonly FoundObject[],
  inFocus: FoundObject | undefined,
): void {
  // The laid-out size in CSS px. Marks, labels and line widths below are reckoned in it; the
  // scaling turns them into points of the screen.
  const size = { width: canvas.clientWidth, height: canvas.clientHeight };
  const context = canvas.getContext('2d');
  // A canvas that is hidden or not laid out yet has no room to draw in; the observer calls again
  // when it gets its size.
  if (!context || size.width < 2 || size.height < 2) return;
  // Setting the size clears the canvas and resets its scale and font, so this has to come before
  // both.
  canvas.width = Math.round(size.width * density);
  canvas.height = Math.round(size.height * density);
  // Uses the rounded size, not the density: 301 px at 1.5 become 452 points, a scale of about
  // 1.502, so the drawing fills the canvas to its edge.
  context.scale(canvas.width / size.width, canvas.height / size.height);

  const colours = themeColors('mark', 'on-mark', 'mark-label', 'on-mark-label', 'font');
  context.font = `500 11px ${colours.font}`;
  // The one in focus lies over the others.
  const inOrder = [...objects].sort((a, b) => Number(a === inFocus) - Number(b === inFocus));
  for (const object of inOrder) {
    // An object without a place still has its row in the list.
    if (!object.at) continue;
    const stands = object === inFocus;
    const mark = placeMark(object.at, size, picture);
    context.beginPath();
    context.arc(mark.x, mark.y, stands ? 8 : 6, 0, 2 * Math.PI);
    context.fillStyle = stands ? colours['on-mark-label'] : colours.mark;
    context.strokeStyle = stands ? colours.mark : colours['on-mark'];
    context.lineWidth = stands ? 5 : 2;
    context.fill();
    context.stroke();

    const label = cutLabel(object.label);
    // The width depends on the font set above, and has to be that of the shortened label.
    const { width } = context.measureText(label);
    const at = placeLabel(mark, width, size);
    context.fillStyle = stands ? colours.mark : colours['mark-label'];
    context.beginPath();
    // The box reaches 4 px past the text on either side, 12 above the baseline and 5 below. The
    // limits in placeLabel leave room for that: a baseline at 14 puts the top at 2, and one at
    // height - 6 puts the bottom at height - 1.
    context.roundRect(at.x - 4, at.y - 12, width + 8, 17, 3);
    context.fill();
    context.fillStyle = stands ? colours['on-mark'] : colours['on-mark-label'];
    context.fillText(label, at.x, at.y);
  }
}

/** The pictures that belong together; one of them is on show. */
function Strip() {
  // A single picture gets a strip too, as its name is shown there. Labels count from 1, while
  // pickFrame takes the index from 0.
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

/**
 * A reading has no place of its own here, so it borrows that of the first object whose label holds
 * its value between spaces. Two readings with equal values therefore point to the same object;
 * without a match the row points to nothing.
 */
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
  /**
   * Given for readings; an object has its label alone.
   */
  readonly value?: string;
  readonly confidence: string;
}

/**
 * Focus and hover both make the object stand out, but focus alone also turns to its frame.
 * Hovering over an object of another frame highlights nothing, because its mark is not among those
 * drawn.
 */
function Row({ object, name, value, confidence }: RowProps) {
  const point = () => (pointed.value = object);
  const leave = () => (pointed.value = -1);
  // For -1 this is undefined, and so is the frame below.
  const own = findings.value?.objects[object];
  const frame = own && frameOf(own);
  return (
    <button
      type="button"
      class="inspection-row"
      onFocus={() => {
        // Without a frame of its own the row picks the current one again, so the index stays as it
        // is.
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
