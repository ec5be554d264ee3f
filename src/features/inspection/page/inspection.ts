/**
 * What is being inspected: the pictures, what a model found in them, and the plan that it made. The panel draws this,
 * and exports take it from here.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { readText, writeText } from '../../../ui/storage.ts';
import { showStatus } from '../../status/page/status.ts';
import type { RoboticsErAnalysis } from '../analysis.ts';
import { MIN_GOAL_LENGTH } from '../limits.ts';
import type { RoboticsErTaskPlan } from '../plan.ts';
import type { Playbook } from '../words.ts';
import { showKeySource } from './own-key.ts';
import type { RoboticsErFrame } from './picture.ts';

// ---- what the person enters

const PLANT_NAME_KEY = 'kuv.roboticsEr.plantName';

export const playbook = signal<Playbook>('gauges');
export const plantName = signal(readText(PLANT_NAME_KEY)?.trim() ?? '');
export const prompt = signal('');
export const goal = signal('');

effect(() => writeText(PLANT_NAME_KEY, plantName.value.trim()));

/** The panel's last line: how things stand, and why something failed. */
export const statusLine = signal('Ready');
export const say = (text: string): void => void (statusLine.value = text || 'Ready');

// ---- the pictures

const batch = signal<readonly RoboticsErFrame[]>([]);
const position = signal(0);
/** Those that go with the next analysis, four at most. */
export const frames: ReadonlySignal<readonly RoboticsErFrame[]> = batch;
let picturesRead: Promise<void> | undefined;
/** Whoever asks about the pictures means those that are still being read. */
export function awaitPictures(pictures: Promise<void>): Promise<void> {
  picturesRead = pictures;
  return pictures;
}
/** Which of them is on show, from 0. */
export const currentIndex: ReadonlySignal<number> = position;
export const currentFrame = computed(() => batch.value[position.value]);

/** What fills the stage while the camera runs: its live view, or the picture that was taken. */
export const front = signal<'still' | 'live'>('still');

/** The camera is looked at again and again: its live view stays in front, and a result until there is a newer one. */
export const isWatching = signal(false);

/** The next picture of a watched camera; never while one is analyzed. */
export function showWatched(frame: RoboticsErFrame): void {
  batch.value = [frame];
  position.value = 0;
}

/** Other pictures: what was found in those before them is no longer true. */
export function showFrames(frames: readonly RoboticsErFrame[], current = 0): void {
  batch.value = frames;
  position.value = current;
  held.value = null;
  clearShown();
  analysis?.abort();
}

/** Brings one of the pictures forward, with what was found there. */
export function pickFrame(index: number): void {
  position.value = index;
  front.value = 'still';
}

// ---- what was found, and what is to be done

const held = signal<RoboticsErAnalysis | null>(null);
const marked = signal<RoboticsErAnalysis | null>(null);
const plan = signal<RoboticsErTaskPlan | null>(null);
const reading = signal<'result' | 'plan' | undefined>(undefined);
const problem = signal('');

/** The last result that still fits the pictures: plans and projects are made from it, on show or not. */
export const heldResult: ReadonlySignal<RoboticsErAnalysis | null> = held;
/** The last plan; it stays when the pictures change, but for those of another plant. */
export const heldPlan: ReadonlySignal<RoboticsErTaskPlan | null> = plan;
/** What the picture and the lists beside it show. */
export const shownResult: ReadonlySignal<RoboticsErAnalysis | null> = marked;
/** Why an analysis since then has failed; empty while none has. */
export const laterFailure: ReadonlySignal<string> = problem;
/** It may be so no more: there are to be newer ones. */
export const isOutdated = computed(() => problem.value !== '' || (isAnalyzing.value && !isWatching.value));
/** What stands in full above the picture: the newer of the two. */
export const shownRecord = computed(() =>
  reading.value === 'plan'
    ? plan.value && { kind: 'plan' as const, record: plan.value }
    : marked.value && { kind: 'result' as const, record: marked.value },
);

/** A plan that a result had covered comes back. */
function clearShown(): void {
  marked.value = null;
  problem.value = '';
  reading.value = plan.peek() ? 'plan' : undefined;
}

export function showResult(found: RoboticsErAnalysis): void {
  const result = { ...found, inspected_at: new Date().toISOString() };
  held.value = result;
  marked.value = result;
  problem.value = '';
  reading.value = 'result';
}

/** What was found before stays, beside the reason; by hand it also comes before a plan again. */
export function failAnalysis(reason: string, isWatched: boolean): void {
  say(reason);
  if (!marked.peek()) return;
  problem.value = reason;
  if (!isWatched) reading.value = 'result';
}

/** For which plant the plan was made, and beside which pictures. */
let planned = { plant: '', pictures: batch.peek() };

// ---- asking the models

let analysis: AbortController | undefined;
export const isAnalyzing = signal(false);
export const isPlanning = signal(false);

const DROPPED = 'Answer dropped: the pictures were replaced. Analyze again.';

/**
 * Has the pictures looked at, and tells whether that has brought a result. With `watch` nobody has asked for it just now:
 * the answer is dropped without a word once the watch has ended.
 */
export async function analyze({ watch }: { watch?: AbortSignal } = {}): Promise<boolean> {
  if (!watch) await picturesRead;
  if (isAnalyzing.peek()) return false;
  const sent = batch.peek();
  const [first] = sent;
  if (!first) {
    say('Choose an image or capture a camera frame first.');
    return false;
  }
  const call = new AbortController();
  analysis = call;
  const callOff = () => call.abort();
  watch?.addEventListener('abort', callOff);
  isAnalyzing.value = true;
  if (!watch) say(sent.length > 1 ? `Analyzing ${sent.length} frames…` : 'Analyzing with Gemini…');
  try {
    const request = {
      ...asSent(first),
      playbook: playbook.peek(),
      prompt: prompt.peek(),
      plant_name: plantName.peek().trim(),
      ...(sent.length > 1 && { images: sent.map(asSent) }),
    };
    const answer = await desktopIDE.roboticsErAnalyze(request, call.signal);
    call.signal.throwIfAborted();
    if (!answer.ok) {
      failAnalysis(answer.message || 'Analyze failed.', watch !== undefined);
      return false;
    }
    front.value = isWatching.peek() ? 'live' : 'still';
    // Else it would stand in the project of this plant.
    const isOfAnother = planned.plant !== '' && planned.plant !== request.plant_name;
    if (isOfAnother && planned.pictures !== sent) plan.value = null;
    showResult(answer.result);
    showKeySource(answer.key_source);
    const paidBy = answer.key_source === 'user' ? 'your key' : 'platform key';
    say(['Done', answer.model, paidBy, request.plant_name].filter(Boolean).join(' · '));
    if (!watch) showStatus('Dadazere-ZI analysis complete.');
    return true;
  } catch (error) {
    if (watch?.aborted) return false;
    if (call.signal.aborted) say(DROPPED);
    else failAnalysis((error as Error).message || 'Analyze failed.', watch !== undefined);
    return false;
  } finally {
    watch?.removeEventListener('abort', callOff);
    isAnalyzing.value = false;
  }
}

const asSent = ({ image_base64, image_mime_type }: RoboticsErFrame) => ({ image_base64, image_mime_type });

/** Has a plan made for the goal, from what was found and the picture on show. */
export async function planTasks(): Promise<void> {
  await picturesRead;
  if (isPlanning.peek() || isAnalyzing.peek()) return;
  const wanted = goal.peek().trim();
  if (wanted.length < MIN_GOAL_LENGTH) {
    return say('Enter a task goal (e.g. inspect bay 3 and alert if blocked).');
  }
  isPlanning.value = true;
  say('Planning tasks (software only — no motor control)…');
  try {
    const scene = currentFrame.peek();
    const madeFor = { plant: plantName.peek().trim(), pictures: batch.peek() };
    const answer = await desktopIDE.roboticsErTaskPlan({
      goal: wanted,
      plant_name: madeFor.plant,
      inspection_context: held.peek(),
      ...(scene ? asSent(scene) : { image_base64: '', image_mime_type: 'image/jpeg' }),
    });
    if (!answer.ok) return say(answer.message || 'Task planning failed.');
    planned = madeFor;
    plan.value = answer.plan;
    reading.value = 'plan';
    showKeySource(answer.key_source);
    const steps = Array.isArray(answer.plan.steps) ? answer.plan.steps.length : 0;
    const ready = ['Plan ready', counted(steps, 'step'), answer.model, 'execution not included'];
    say(ready.filter(Boolean).join(' · '));
    showStatus('Dadazere-ZI software task plan ready.');
  } catch (error) {
    say((error as Error).message || 'Task planning failed.');
  } finally {
    isPlanning.value = false;
  }
}
