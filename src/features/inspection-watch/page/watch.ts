/**
 * Keeps looking at the camera, in one of three ways: "classic" has a picture analyzed every few seconds, "live" streams
 * frames to a model with the person's own key, and "lite" does without that key and has a picture analyzed each second.
 * Tells of every change in safety. Whatever ends the camera ends the watch, in the host too.
 */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { utcStamp } from '../../../stamp.ts';
import { pause } from '../../../ui/pause.ts';
import { onSignedOut } from '../../account/page/account.ts';
import type { RoboticsErAnalysis } from '../../inspection/analysis.ts';
import { cameraStream, isBursting, isLost, takeStill } from '../../inspection/page/camera.ts';
import {
  analyze,
  failAnalysis,
  front,
  heldResult,
  isAnalyzing,
  isWatching,
  plantName,
  playbook,
  prompt,
  say,
  showResult,
  showWatched,
  statusLine,
} from '../../inspection/page/inspection.ts';
import { keySource, refreshKeyState, showKeySource } from '../../inspection/page/own-key.ts';
import type { RoboticsErFrame } from '../../inspection/page/picture.ts';
import { showStatus } from '../../status/page/status.ts';
import { NO_SESSION, type RoboticsErLiveWatchEvent } from '../channels.ts';
import { alertOf, parseLiveWatchText, type SafetyAlert } from '../verdict.ts';

/** Read when a watch starts. */
export const watchMode = signal<'classic' | 'live'>('classic');
/** Between two pictures of a classic watch, in s; a change holds from the next one on. */
export const watchInterval = signal(15);

const kind = signal<'classic' | 'connecting' | 'live' | 'lite' | undefined>(undefined);
/** How the camera is being watched; undefined while it is not. */
export const watchKind: ReadonlySignal<typeof kind.value> = kind;

/** Ends with the watch. */
let run = new AbortController();

/** Smaller pictures for a model that gets one each second. */
const LIVE_QUALITY = 0.72;
const LIVE_FRAME_MS = 1000;
/** A session that takes longer to get ready is given up, in ms. */
const PATIENCE_MS = 20_000;
/** So is an answer to one picture: a connection that has died without a word would leave the camera unwatched. */
const ANSWER_MS = 60_000;

export async function toggleWatch(): Promise<void> {
  if (kind.peek()) {
    stopWatch();
    return say('Watch stopped');
  }
  if (!cameraStream.peek()) return say('Open Camera before starting Watch.');
  if (isBursting.peek() || isAnalyzing.peek()) return;
  if (globalThis.Notification?.permission === 'default') void Notification.requestPermission();
  run = new AbortController();
  const { signal } = run;
  seen = heldResult.peek();
  clearAlert();
  isWatching.value = true;
  front.value = 'live';
  lookedAt = performance.now();
  try {
    await (watchMode.peek() === 'classic' ? startClassic(signal) : startLive(signal));
  } catch (error) {
    // Nobody shall believe that the camera is still watched.
    if (!signal.aborted) giveUp(`${(error as Error).message} Watch stopped.`);
  }
}

/** The person may be at work elsewhere, and count on it. */
function giveUp(why: string): void {
  stopWatch();
  say(why);
  notify(why);
}

function stopWatch(): void {
  if (!kind.peek()) return;
  run.abort();
  if (kind.peek() === 'live' || kind.peek() === 'connecting') void desktopIDE.roboticsErLiveWatchStop();
  kind.value = undefined;
  isWatching.value = false;
}

effect(() => {
  if (cameraStream.value) return;
  if (isLost && kind.peek()) giveUp('Watch stopped — camera offline.');
  stopWatch();
});
onSignedOut(() => {
  if (kind.peek()) giveUp('Watch stopped — you have signed out.');
});

/** In ms: without a look that has worked for so long, the person who counts on it is told, once. */
const BLIND_MS = 60_000;
let lookedAt = 0;

function warnIfBlind(reason: string): void {
  if (performance.now() - lookedAt < BLIND_MS) return;
  lookedAt = Number.POSITIVE_INFINITY;
  const news = ['Nothing seen for a minute', reason].filter(Boolean).join(' — ');
  failAnalysis(news, true);
  if (alert.peek()?.level === 'compliant') clearAlert();
  notify(news);
}

// ---- one picture after another

interface Names {
  readonly label: string;
  /** Of the pictures. */
  readonly name: string;
  readonly quality?: number;
}

function startClassic(signal: AbortSignal): Promise<void> {
  kind.value = 'classic';
  say(`Watch on — every ${watchInterval.peek()}s (use BYOK for heavy use)`);
  return watchPictures(signal, { label: 'Watch', name: 'watch' }, () => watchInterval.peek() * 1000);
}

/** `rest` gives how long to wait for the next one, in ms, by how long the last one has taken. */
async function watchPictures(
  signal: AbortSignal,
  names: Names,
  rest: (took: number) => number,
): Promise<void> {
  for (let tick = 1; !signal.aborted; ) {
    const begun = performance.now();
    // While the person has a picture looked at, the camera's next one waits.
    const isFound = isAnalyzing.peek() || (await lookAgain(signal, names, tick++));
    if (signal.aborted) return;
    if (isFound) lookedAt = performance.now();
    else warnIfBlind(statusLine.peek());
    const ms = rest(performance.now() - begun);
    if (ms) await pause(ms, signal);
  }
}

/** Gives whether the picture was looked at. */
async function lookAgain(
  signal: AbortSignal,
  { label, name, quality }: Names,
  tick: number,
): Promise<boolean> {
  const still = await takeWatched(`${name}-${tick}-${utcStamp()}.jpg`, quality);
  if (signal.aborted || isAnalyzing.peek()) return false;
  if (!still) {
    say(`${label} #${tick}: camera not ready — retrying…`);
    return false;
  }
  showWatched(still);
  say(`${label} #${tick} — analyzing…`);
  const late = AbortSignal.timeout(ANSWER_MS);
  const isFound = await analyze({ watch: AbortSignal.any([signal, late]) });
  if (isFound) tell(heldResult.peek()!);
  else if (late.aborted && !signal.aborted) say(`${label} #${tick}: no answer within a minute — retrying…`);
  return isFound;
}

let lastTaken = '';

/** One that cannot be drawn is no reason to stop watching. A camera that hangs gives the last one again: that shows nothing. */
async function takeWatched(name: string, quality?: number): Promise<RoboticsErFrame | undefined> {
  const still = await takeStill(name, quality).catch(() => undefined);
  if (!still || still.image_base64 === lastTaken) return undefined;
  lastTaken = still.image_base64;
  return still;
}

// ---- a stream of frames

async function startLive(signal: AbortSignal): Promise<void> {
  kind.value = 'connecting';
  live = { turn: 0, problem: '' };
  await refreshKeyState();
  if (signal.aborted) return;
  const request = {
    playbook: playbook.peek(),
    prompt: prompt.peek(),
    plant_name: plantName.peek().trim(),
  };
  const answer = await desktopIDE.roboticsErLiveWatchStart(request);
  if (signal.aborted) return;
  if (!answer.ok && (answer.needsByok || !keySource.peek().isOwn)) {
    kind.value = 'lite';
    say('Live ER 2 needs BYOK — using Live Watch Lite (~1 FPS via platform analyze).');
    const names = { label: 'Live lite', name: 'live-lite', quality: LIVE_QUALITY };
    return watchPictures(signal, names, (took) => Math.max(0, LIVE_FRAME_MS - took));
  }
  if (!answer.ok) {
    stopWatch();
    return say(answer.message || 'Could not start Live ER 2 Watch.');
  }
  showKeySource(answer.key_source);
  say(`Connecting Live ER 2 (${answer.model || 'streaming'})…`);
  const deadline = performance.now() + PATIENCE_MS;
  for (; !signal.aborted; await pause(LIVE_FRAME_MS, signal)) {
    if (kind.peek() === 'live') {
      await pushFrame(signal);
      if (!signal.aborted) warnIfBlind(live.problem);
    } else if (performance.now() >= deadline)
      giveUp('Live ER 2 was not ready after 20 seconds — watch stopped.');
  }
}

interface Live {
  /** How often the model has spoken. */
  turn: number;
  /** What has gone wrong since then. */
  problem: string;
  /** What the model has seen last. */
  frame?: RoboticsErFrame;
}
let live: Live = { turn: 0, problem: '' };

async function pushFrame(signal: AbortSignal): Promise<void> {
  const frame = await takeWatched(`live-${live.turn + 1}-${utcStamp()}.jpg`, LIVE_QUALITY);
  if (!frame || signal.aborted) return;
  const { image_base64: dataBase64, image_mime_type: mimeType } = frame;
  const answer = await desktopIDE.roboticsErLiveWatchPushFrame({ dataBase64, mimeType });
  if (signal.aborted) return;
  if (answer.ok) live.frame = frame;
  // Another window has taken the session over.
  else if (answer.message === NO_SESSION) giveUp(`${NO_SESSION} Watch stopped.`);
  else if (!answer.skipped && !answer.message.includes('not ready')) say(answer.message);
}

desktopIDE.onRoboticsErLiveWatchEvent((event: RoboticsErLiveWatchEvent) => {
  if (kind.peek() !== 'live' && kind.peek() !== 'connecting') return;
  switch (event.type) {
    case 'ready':
      kind.value = 'live';
      return say(event.message);
    case 'text':
      return hear(event.text, event.model);
    case 'error':
      live.problem = event.message;
      say(event.message);
      return showStatus(`Dadazere-ZI Live Watch: ${event.message}`);
    case 'closed':
      return giveUp([event.message, live.problem].filter(Boolean).join(' '));
  }
});

function hear(text: string, model: string): void {
  const about = { playbook: playbook.peek(), plant_name: plantName.peek().trim() };
  const result = parseLiveWatchText(text, about);
  if (!result) return;
  live.turn++;
  lookedAt = performance.now();
  live.problem = '';
  if (live.frame && !isAnalyzing.peek()) showWatched(live.frame);
  front.value = 'live';
  showResult(result);
  tell(result);
  say([`Live watch #${live.turn}`, model].filter(Boolean).join(' · '));
}

// ---- alerts

const alert = signal<SafetyAlert | undefined>(undefined);
/** The last change in safety; it stays until the person has seen it. */
export const safetyAlert: ReadonlySignal<SafetyAlert | undefined> = alert;
export const clearAlert = (): void => void (alert.value = undefined);

/** The last result that the watch has seen. */
let seen: RoboticsErAnalysis | null = null;

function tell(result: RoboticsErAnalysis): void {
  const news = alertOf(seen, result, plantName.peek().trim());
  seen = result;
  if (!news) return;
  alert.value = news;
  notify(news.message);
}

function notify(message: string): void {
  showStatus(`Dadazere-ZI alert: ${message}`, READING_MS);
  if (globalThis.Notification?.permission === 'granted') {
    new Notification('QAV Dadazere-ZI', { body: message });
  }
}

const READING_MS = 8000;

// What was found by hand, or other pictures, leave an alert behind.
heldResult.subscribe(() => {
  if (!isWatching.peek()) clearAlert();
});
