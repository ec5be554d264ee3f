/** What kind of work a prompt asks for, in the words of the service. */

import { promptHasFileAtMention } from '../prompt/mentions.ts';
import type { ComposerMode } from '../prompt/modes.ts';
import { oneOf, oneOfExactly, phrase } from '../prompt/phrases.ts';

const TASK_TYPES = [
  'search',
  'architect',
  'refactor',
  'general',
  'edit',
  'image_analysis',
  'hardware_debug',
] as const;

export type AiTaskType = (typeof TASK_TYPES)[number];

/** Brings any value into the list that the service accepts. */
export function normalizeAiContextTaskTypeForApi(value: unknown): AiTaskType {
  const type = String(value ?? '')
    .trim()
    .toLowerCase();
  if (type === 'debug') return 'edit';
  return TASK_TYPES.find((accepted) => accepted === type) ?? 'general';
}

const EDIT_VERBS =
  'change, replace, update, modify, edit, fix, refactor, add, remove, delete, rewrite, rename, insert, patch, tweak, adjust, implement';
const BUILD_VERBS =
  'build, create, generate, scaffold, make, move, align, center, resize, reposition, style, restyle, reorder, wire, connect, hook, enable, disable, apply';
const PLACEMENTS =
  'should be, must be, need to be, needs to be, has to be, same place, line up, lined up, in line';

const EDIT_WORD = phrase(oneOf(EDIT_VERBS));
/** Words for something changed or made, not only looked at. */
const EDIT_INTENT = phrase(oneOfExactly(`${EDIT_VERBS}, ${BUILD_VERBS}, ${PLACEMENTS}`));
const BUILD_WORD = phrase(oneOf('fix, implement, build, scaffold, deploy'));
const IMAGE = phrase(
  oneOfExactly(
    'attached image, this image, the image, screenshot, see attached, explain what, what is this, what is it, what is in the image',
  ),
);
const HARDWARE = phrase(
  oneOfExactly(
    'firmware, microcontroller, mcu, esp32, esp8266, arduino, sensor, serial, iot, baud, uart, gpio, boot, panic, watchdog, heap, stack overflow, device, hardware, pico, stm32, telemetry, edge device, usb serial, iot monitor',
  ),
);
const FILE_EXTENSION = /\.[a-z0-9]{1,8}\b/i;
const YEAR_TO_YEAR = /\b(?:19|20)\d\d\b\s*(?:\bto\b|→|->)\s*\b(?:19|20)\d\d\b/i;
const FIND_AND_REPLACE = phrase(oneOf('find and replace'));
const DEBUG_TAG = '[qav_debug_mode]';

/** Whether the prompt only asks what a picture shows. */
const isImageAnalysisPrompt = (prompt: string, hasImages: boolean): boolean =>
  !EDIT_INTENT.test(prompt) && (hasImages || IMAGE.test(prompt));

/** Whether the prompt is about a device, its firmware or its serial line. */
export const looksLikeHardwareDebugPrompt = (prompt: string): boolean => HARDWARE.test(prompt);

const looksLikeCodeEdit = (prompt: string): boolean =>
  promptHasFileAtMention(prompt) ||
  YEAR_TO_YEAR.test(prompt) ||
  (EDIT_WORD.test(prompt) && FILE_EXTENSION.test(prompt)) ||
  FIND_AND_REPLACE.test(prompt);

const looksLikeSearch = (prompt: string): boolean =>
  /\bsearch\s|\bwhere\s+is\b|grep|locate/i.test(prompt) ||
  (/\bfind\b/i.test(prompt) && !EDIT_WORD.test(prompt));

export function determineAiTaskType(prompt: string, mode: ComposerMode, hasImages = false): AiTaskType {
  const text = prompt.toLowerCase();
  const asksAboutImage = hasImages && isImageAnalysisPrompt(prompt, hasImages);
  if (mode === 'ask') return asksAboutImage ? 'image_analysis' : 'general';
  if (looksLikeHardwareDebugPrompt(prompt)) return 'hardware_debug';
  if (mode === 'debug' || text.includes(DEBUG_TAG)) return 'edit';

  const isEdit = looksLikeCodeEdit(prompt);
  const refactors = text.includes('refactor');
  if (mode === 'plan' || /architect|restructure|redesign/.test(text) || (refactors && !isEdit)) {
    return refactors ? 'refactor' : 'architect';
  }
  if (isEdit) return 'edit';
  if (looksLikeSearch(prompt)) return 'search';
  if (asksAboutImage) return 'image_analysis';
  return hasImages && !EDIT_WORD.test(prompt) && !BUILD_WORD.test(prompt) ? 'image_analysis' : 'general';
}
