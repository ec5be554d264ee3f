/** The camera: its picture as it moves, and stills of it. */
import { computed, signal } from '@preact/signals';
import { utcStamp } from '../../../stamp.ts';
import { readText, writeText } from '../../../ui/storage.ts';
import { analyze, frames, front, isAnalyzing, isWatching, say, showFrames } from './inspection.ts';
import { drawPicture, type RoboticsErFrame } from './picture.ts';

const stream = signal<MediaStream | undefined>(undefined);
/** What the camera sees; undefined while it is off. */
export const cameraStream = computed(() => stream.value);
export const isBursting = signal(false);
/** The camera went off without anybody asking for it. */
export let isLost = false;

/** Stills are taken from here, whether or not the panel shows the camera. */
const view = document.createElement('video');
view.muted = true;

/** All that there are, once one of them has started: before that nobody may know their names. */
export const cameras = signal<readonly MediaDeviceInfo[]>([]);
/** The one that runs, or ran last. */
export const cameraId = signal('');

const CHOSEN_KEY = 'kuv.roboticsEr.camera';

/** A laptop has one of its own beside the one that looks at the machine. */
export async function chooseCamera(id: string): Promise<void> {
  writeText(CHOSEN_KEY, id);
  stopCamera();
  await startCamera();
}

/** A start that the person has called off meanwhile counts no more. */
let lastStart = 0;

async function startCamera(): Promise<void> {
  if (stream.peek()) return;
  if (!navigator.mediaDevices?.getUserMedia) return say('Camera API is not available in this build.');
  const start = ++lastStart;
  isLost = false;
  say('Starting the camera…');
  try {
    const taken = await takeStream();
    if (start !== lastStart) return release(taken);
    for (const track of taken.getTracks()) {
      track.addEventListener('ended', () => {
        if (stream.peek() !== taken) return;
        isLost = true;
        stopCamera();
        say('The camera was disconnected. Plug it in and open it again.');
      });
    }
    view.srcObject = taken;
    view.play().catch(() => {});
    earlier = frames.peek();
    stream.value = taken;
    front.value = 'live';
    say('Camera live — Capture, Burst×3, Analyze, or Watch');
    cameraId.value = taken.getTracks()[0]?.getSettings().deviceId ?? '';
    const devices = await navigator.mediaDevices.enumerateDevices();
    cameras.value = devices.filter(({ kind }) => kind === 'videoinput');
  } catch (error) {
    if (start === lastStart) say(whyNoCamera(error as Error));
  }
}

function takeStream(chosen = readText(CHOSEN_KEY)): Promise<MediaStream> {
  const which = chosen ? { deviceId: { exact: chosen } } : { facingMode: 'environment' };
  const video = { ...which, width: { ideal: 1280 }, height: { ideal: 720 } };
  return navigator.mediaDevices.getUserMedia({ video, audio: false }).catch((error: Error) => {
    // One that is not plugged in leaves its place to another.
    if (chosen && error.name === 'OverconstrainedError') return takeStream('');
    throw error;
  });
}

/** Also calls off a start that still waits, for a permission for example. */
export function stopCamera(): void {
  lastStart++;
  const running = stream.peek();
  if (!running) return;
  stream.value = undefined;
  view.srcObject = null;
  release(running);
}

const release = (from: MediaStream): void => {
  for (const track of from.getTracks()) track.stop();
};

export async function toggleCamera(): Promise<void> {
  if (!stream.peek()) return startCamera();
  stopCamera();
  say('Camera stopped');
}

function whyNoCamera({ name, message }: Error): string {
  const kind = name || message || 'Camera failed';
  if (/NotAllowed|Permission/i.test(kind)) {
    return 'Camera permission denied. Allow camera access and try again.';
  }
  if (/NotFound|DevicesNotFound/i.test(kind)) return 'No camera found. Plug in a webcam/USB camera.';
  if (/NotReadable|TrackStart/i.test(kind)) {
    return 'The camera is in use by another program. Close it there and try again.';
  }
  return `Camera error: ${message || kind}`;
}

/** What the camera sees now; undefined before its first picture, while it is off and while it hangs. */
export async function takeStill(name: string, quality?: number): Promise<RoboticsErFrame | undefined> {
  const { videoWidth: width, videoHeight: height } = view;
  const tracks = stream.peek()?.getTracks() ?? [];
  const isHanging = tracks.some(({ muted }) => muted);
  if (tracks.length === 0 || isHanging || width < 2 || height < 2) return undefined;
  return drawPicture(view, { width, height }, name, quality);
}

/** The pictures from before the camera's start. */
let earlier = frames.peek();

/** What the person sees: while the camera alone is in view, a still of it. */
export async function analyzeView(): Promise<void> {
  const isUntaken = () => stream.peek() && front.peek() === 'live' && frames.peek() === earlier;
  if (isUntaken()) await captureStill();
  if (!isUntaken()) await analyze();
}

/** The live view stays: the person keeps watching the camera. */
export async function captureStill(): Promise<void> {
  if (!stream.peek()) return say('Open Camera first.');
  const still = await takeStill(`camera-${utcStamp()}.jpg`);
  if (!still) return say('Camera is not ready yet — wait a moment.');
  showFrames([still]);
  say('Frame captured — Analyze, Burst×3, or Watch');
}

const BURST_COUNT = 3;
/** Between two stills, in ms. */
const BURST_GAP_MS = 280;

/** A moving scene is told better by three stills. */
export async function burstAndAnalyze(): Promise<void> {
  if (isBursting.peek() || isAnalyzing.peek() || isWatching.peek()) return;
  if (!stream.peek()) return say('Open Camera first.');
  isBursting.value = true;
  try {
    const stills: RoboticsErFrame[] = [];
    while (stills.length < BURST_COUNT) {
      if (stills.length) await new Promise((resolve) => setTimeout(resolve, BURST_GAP_MS));
      const which = `${stills.length + 1}`;
      say(`Burst ${which}/${BURST_COUNT}…`);
      const still = await takeStill(`burst-${which}-of-${BURST_COUNT}-${utcStamp()}.jpg`);
      if (!still) return say('Burst failed — camera frame not ready.');
      stills.push(still);
    }
    showFrames(stills, BURST_COUNT - 1);
    await analyze();
  } finally {
    isBursting.value = false;
  }
}
