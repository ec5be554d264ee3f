/**
 * What the composer holds: the prompt, its mode and its model. The agent's turn reads them here, takes the
 * prompt over with `onSend` and says with `running` that it is at work. Each window has its own.
 */
import { computed, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { onceDrawn } from '../../../ui/drawn.ts';
import { readText, writeText } from '../../../ui/storage.ts';
import { type ComposerMode, isComposerMode, nextComposerMode } from '../../prompt/modes.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen, showSection } from '../../workbench/page/layout.ts';
import { showPanel } from '../../workbench/page/panel.ts';
import { panelTabs } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { AUTO_MODEL, canonicalizeAiModelId, MODEL_OPTIONS, readModel } from '../models.ts';
import { imagesBeingRead } from './images.ts';

// ---- the prompt

/** The draft of the chat on show. */
const draft = signal(signal(''));
export const shownDraft: ReadonlySignal<Signal<string>> = draft;
/** Brings another chat's draft into the prompt box. */
export const showDraft = (shown: Signal<string>): void => void (draft.value = shown);

/** The text in the prompt box. Whoever has dealt with a prompt empties it. */
export const promptText = {
  get value(): string {
    return draft.value.value;
  },
  set value(text: string) {
    draft.peek().value = text;
  },
  peek: (): string => draft.peek().peek(),
};
export const hasWords = computed(() => promptText.value.trim() !== '');

let gone = '';
let back = '';
/** In another project nobody wants to see it, or to send it by mistake. */
folder.subscribe(() => rememberGone(''));
/** Of what was sent or thrown away, Undo and the arrow up bring the last back into the empty box. */
export function rememberGone(text: string): void {
  gone = text;
  back = '';
}

/** Whether what stands in the box has begun as that prompt, and says it better. */
export const isInPlaceOf = (prompt: string): boolean => back === prompt;

export function bringBack(): boolean {
  if (promptText.peek() || !gone) return false;
  promptText.value = back = gone;
  gone = '';
  return true;
}

let promptBox: HTMLTextAreaElement | undefined;
/** The prompt box says that it is there. */
export const holdPromptBox = (box: HTMLTextAreaElement): void => void (promptBox = box);

/** Puts the caret behind the prompt's text, or selects it. */
export function focusPrompt({ isSelected = false } = {}): void {
  onceDrawn(() => {
    // First: the browser leads to the caret, and of what is selected as a whole the beginning stays in view.
    promptBox?.setSelectionRange(isSelected ? 0 : promptBox.value.length, promptBox.value.length);
    promptBox?.focus();
  });
}

/** Like somebody who types it: their Undo takes it back. */
export function rewritePrompt(change: (text: string) => string): void {
  if (!promptBox) return;
  const text = change(promptBox.value);
  promptBox.focus();
  promptBox.select();
  document.execCommand('insertText', false, text);
}

/** Takes what is selected in the terminal that has the keyboard. Set by the terminals. */
let takeOutput = (): string => '';
export const knowOutput = (take: typeof takeOutput): void => void (takeOutput = take);

/** Opens the AI column with the caret in its prompt, behind what somebody has selected in a terminal to ask about it. */
export function openComposer(options: Parameters<typeof focusPrompt>[0] = {}): void {
  const output = takeOutput();
  if (output && !promptText.peek().includes(output)) {
    promptText.value = [promptText.peek().trimEnd(), `${output}\n`].filter(Boolean).join('\n\n');
  }
  setAssistantPanelOpen(true);
  focusPrompt(options);
}

// ---- sending

/** The agent works on a prompt: the Send button stops it. Set by the agent's turn. */
export const running = signal(false);
/** Whether it does so in a chat that does not show. Set by the chats. */
export let isElsewhere = (): boolean => false;
export const knowElsewhere = (ask: typeof isElsewhere): void => void (isElsewhere = ask);
/** A guided demo types and sends by itself: nobody else can. Set by the demos. */
export const demoRunning = signal(false);

let send: (prompt: string) => unknown = () => {};
let stop: (status: string) => unknown = () => {};

/** Takes each prompt that the user sends, also one without text and one sent while the agent is at work. */
export const onSend = (handler: typeof send): void => void (send = handler);
/** Stops the run when the user says so; `status` is what the status line then reads. */
export const onStop = (handler: typeof stop): void => void (stop = handler);

/** In ms. */
const TO_READ = 1000;
let unreadUntil = 0;
/** Somebody else's prompt has come to the front with the window: the key or click that was meant for another one does not send it. */
export const holdUnread = (): void => void (unreadUntil = performance.now() + TO_READ);

let isWaiting = false;
/** An image that was chosen for it goes along, also where that is still being read. */
export async function sendPrompt(): Promise<void> {
  if (performance.now() < unreadUntil || isWaiting) return;
  const from = draft.peek();
  if (imagesBeingRead()) {
    isWaiting = true;
    showStatus('Reading the image…');
    await imagesBeingRead();
    isWaiting = false;
  }
  if (draft.peek() === from) send(promptText.peek());
}

export const stopRun = (status: string): void => void stop(status);

/** The agent may search the web without asking each time. */
export const webSearch = signal(false);
// What is public of one project need not be of the next.
folder.subscribe(() => {
  webSearch.value = false;
});

// ---- the mode

/** Without a desktop there are no files to change or to look at: one can only ask. */
const chosenMode = signal<ComposerMode>(hasDesktop ? 'agent' : 'ask');
export const mode: ReadonlySignal<ComposerMode> = chosenMode;

/** Anything but the id of a mode changes nothing. */
export function setMode(id: string): void {
  if (!isComposerMode(id) || !hasDesktop) return;
  chosenMode.value = id;
  writeText('kuv_ide_composer_mode', id);
  if (id === 'debug') showDebugSide();
}

function showDebugSide(): void {
  showSection('debug');
  if (panelTabs.peek().some((tab) => tab.id === 'debug')) showPanel('debug');
  showStatus(
    'Debug mode — use Debug panel Start / Ask QAV, or describe the bug. Targeted fixes use Review & Apply.',
  );
}

export function cycleMode(step: 1 | -1): void {
  setMode(nextComposerMode(mode.peek(), step));
  showStatus(`Composer mode: ${mode.peek()}`);
}

// ---- the model

const MODEL_KEY = 'kuv_ide_ai_model';
const chosenModel = signal(readModel(readText(MODEL_KEY)));
/** The model's id as a request names it. */
export const model: ReadonlySignal<string> = chosenModel;

const labelOf = (id: string) => MODEL_OPTIONS.find((option) => option.id === id)?.label ?? id;

export function setModel(id: string): void {
  chosenModel.value = canonicalizeAiModelId(id) || AUTO_MODEL;
  writeText(MODEL_KEY, chosenModel.peek());
  showStatus(`AI model: ${labelOf(chosenModel.peek())}`);
}
