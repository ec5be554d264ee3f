/** What kind of work a prompt asks for, in the words of the service. */
import { pathsMentionedIn } from '../prompt/mentions.ts';
import type { ComposerMode } from '../prompt/modes.ts';
import { filesNamedIn, readWish } from '../prompt/wish.ts';

export type AiTaskType =
  'search' | 'architect' | 'refactor' | 'general' | 'edit' | 'image_analysis' | 'hardware_debug';

/** A table of words and phrases, parted by commas, as a pattern that finds any of them whole. */
export const anyOf = (table: string): RegExp => new RegExp(`\\b(?:${table.split(/,\s*/).join('|')})\\b`, 'i');

const HARDWARE = anyOf(
  'firmware, microcontroller, mcu, esp32, esp8266, arduino, sensor, serial, iot, baud, uart, gpio, boot, panic, watchdog, heap, stack overflow, device, hardware, pico, stm32, telemetry, edge device',
);

/** Whether the prompt is about a device, its firmware or its serial line. */
export const looksLikeHardwareDebugPrompt = (prompt: string): boolean => HARDWARE.test(prompt);

export function determineAiTaskType(prompt: string, mode: ComposerMode, hasImages = false): AiTaskType {
  const { isQuestion } = readWish(prompt);
  const asked = hasImages && isQuestion ? 'image_analysis' : 'general';
  if (mode === 'ask') return asked;
  if (looksLikeHardwareDebugPrompt(prompt)) return 'hardware_debug';
  if (mode === 'debug') return 'edit';
  const namesFile = [...pathsMentionedIn(prompt), ...(isQuestion ? [] : filesNamedIn(prompt))].length > 0;
  const refactors = /refactor/i.test(prompt);
  if (mode === 'plan' || (refactors && !namesFile)) return refactors ? 'refactor' : 'architect';
  if (namesFile) return 'edit';
  return /\b(?:where is|grep|locate)\b/i.test(prompt) ? 'search' : asked;
}
