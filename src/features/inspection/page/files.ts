/** Takes in pictures that the person chose or dropped. */
import { counted } from '../../../text.ts';
import { MAX_FRAMES } from '../limits.ts';
import { stopCamera } from './camera.ts';
import { awaitPictures, front, say, showFrames } from './inspection.ts';
import { type RoboticsErFrame, readPicture } from './picture.ts';

const ASK = 'Please choose PNG, JPEG, GIF, or WebP image(s).';

/** Of two choices the newer counts, though the older may take longer to read. */
let lastChoice = 0;

/**
 * Handing the promise over lets an analysis or a plan that is asked for meanwhile wait for these
 * pictures.
 */
export const loadFiles = (files: readonly File[]): Promise<void> => awaitPictures(load(files));

async function load(files: readonly File[]): Promise<void> {
  const pictures = files.filter(({ type }) => type.startsWith('image/'));
  if (pictures.length === 0) return say(ASK);
  // Counted only once there are pictures, so a choice without one does not call off a reading
  // under way.
  const choice = ++lastChoice;
  say(`Reading ${counted(pictures.length, 'image')}…`);
  const frames: RoboticsErFrame[] = [];
  const unreadable: string[] = [];
  for (const file of pictures.slice(0, MAX_FRAMES)) {
    const frame = await readPicture(file).catch(() => undefined);
    // Checked after each wait: an older choice leaves here before it touches camera, pictures or
    // status.
    if (choice !== lastChoice) return;
    if (frame) frames.push(frame);
    else unreadable.push(file.name);
  }
  if (frames.length === 0) return say(`Could not read ${unreadable.join(', ')}. ${ASK}`);
  // Only now, with at least one picture read, does the camera stop; a choice that fails entirely
  // leaves it and the earlier pictures alone.
  stopCamera();
  front.value = 'still';
  showFrames(frames);
  const ready =
    frames.length > 1
      ? `${frames.length} images ready — Analyze sends all frames`
      : 'Image ready — click Analyze';
  // Six pictures leave 2 out; with fewer than four this is negative and nothing is said.
  const left = pictures.length - MAX_FRAMES;
  const rest = left > 0 ? ` (max ${MAX_FRAMES}) · ${counted(left, 'image')} left out` : '';
  say(ready + rest + (unreadable.length ? ` · could not read ${unreadable.join(', ')}` : ''));
}
