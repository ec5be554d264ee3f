/**
 * The model's idea of how the text at the cursor goes on, in grey behind it. A pause in typing asks the platform, or a
 * chord; the component itself asks at every key and is answered with what is known already.
 */
import type * as Monaco from 'monaco-editor/editor.js';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { account } from '../../account/page/account.ts';
import { isRunning } from '../../agent/page/run.ts';
import { fateWhileTyping, whyNotAbout } from '../../context/page/sendable.ts';
import { fitted } from '../../editor/fit.ts';
import type { OpenDocument } from '../../editor/page/documents.ts';
import { type Editors, resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { documentOf } from '../../editor/page/models.ts';
import { stepIn } from '../../editor-component/page/indentation.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { scrubPieces } from '../../secrets/texts.ts';
import { remark, showStatus } from '../../status/page/status.ts';
import { isCode } from '../../workspace/language.ts';
import {
  beginsLine,
  buildNextSuggestPrompt,
  closedAlready,
  extractCodeBlock,
  isPlausibleInlineCompletion,
  withoutClosing,
} from '../ghost.ts';
import { geminiNextSuggestEnabled } from './ghost-switch.tsx';
import { PACKS } from './packs.ts';

type Model = Monaco.editor.ITextModel;

const PAUSE_MS = 700;
const LEAST_BEFORE = 6;
/** Characters on each side of the cursor: more than are sent, so that no secret is cut before it is seen. */
const AROUND = 20_000;

export function installGhostText({ monaco, primary, secondary }: Editors): void {
  monaco.languages.registerInlineCompletionsProvider([...PACKS.keys()], {
    provideInlineCompletions(model, position) {
      const suggestion = maySuggest() && known(model, model.getOffsetAt(position));
      if (!suggestion) return { items: [] };
      const { lineNumber, column } = position;
      const behind = model.getLineContent(lineNumber).slice(column - 1);
      const below =
        !behind.trim() && lineNumber < model.getLineCount() ? model.getLineContent(lineNumber + 1) : '';
      const insertText = withoutClosing(suggestion, below);
      const range = new monaco.Range(
        lineNumber,
        column,
        lineNumber,
        column + closedAlready(insertText, behind),
      );
      // At the foot of the editor most of it was out of view, and would stay there. This one counts from 0.
      const last = { lineNumber: lineNumber - 2 + insertText.split('\n').length };
      return {
        items: [{ insertText, range, command: { id: 'revealLine', title: '', arguments: [last] } }],
      };
    },
    disposeInlineCompletions() {},
  });
  let pause: ReturnType<typeof setTimeout> | undefined;
  for (const editor of [primary, secondary]) {
    editor.onDidChangeModelContent(() => {
      // both may show the file: it is for the one in which somebody types
      if (!editor.hasTextFocus()) return;
      const document = documentOf(editor.getModel());
      queueMicrotask(() => {
        clearTimeout(pause);
        // What another program has written into the file is saved by now, and nobody has typed it.
        if (document?.isDirty) pause = setTimeout(() => void askUnasked(editor, document), PAUSE_MS);
      });
    });
    editor.onKeyDown(({ keyCode }) => {
      if (keyCode === monaco.KeyCode.Tab && performance.now() < readAt) hide(editor);
    });
  }
}

/** Sooner nobody has read it, in ms: who presses Tab then indents a line. */
const UNREAD_MS = 300;
let readAt = 0;
const hide = (editor: CodeEditor | null | undefined) =>
  editor?.trigger('qav-ghost', 'editor.action.inlineSuggest.hide', {});

/** Of notes and lists nothing leaves before the person asks, and nothing at all before they have signed in. */
async function askUnasked(editor: CodeEditor, document: OpenDocument): Promise<void> {
  // In the file where they have gone meanwhile they have typed nothing.
  const isHere = () => editor.hasTextFocus() && documentOf(editor.getModel()) === document;
  const mayAsk = isCode(document.name) && account.peek().authenticated;
  if (isHere() && mayAsk && (await goesUnasked(document)) && isHere()) await runAgentNextSuggest(editor);
}

/** What git leaves out does not, nor what somebody keeps from the agent. */
async function goesUnasked({ path }: OpenDocument): Promise<boolean> {
  if (!hasDesktop) return true;
  const { why, isNote } = await fateWhileTyping(path);
  return !why && !isNote;
}

/** Asks anew, also where nothing came the last time. */
export async function suggestNow(): Promise<void> {
  const editor = resolveFocusedMonacoEditor();
  suggestions.clear();
  // The component keeps what shows, whatever comes in its place.
  hide(editor);
  if (editor && !(await runAgentNextSuggest(editor))) showStatus('No ghost suggestion here');
}

const maySuggest = () => geminiNextSuggestEnabled.peek() && !isRunning.peek();

const ask = newest((signal, prompt: string) => desktopIDE.aiPrompt({ prompt }, signal));

/** False where it is not to be asked. */
async function runAgentNextSuggest(editor: CodeEditor): Promise<boolean> {
  const model = editor.getModel();
  const position = editor.getPosition();
  if (!maySuggest() || !model || !position) return false;
  const offset = model.getOffsetAt(position);
  if (known(model, offset) === undefined) {
    const prompt = promptAt(model, offset);
    const place = keyOf(model, offset);
    const document = documentOf(model);
    if (!prompt || !document || (await whyNotAbout(document.path))) return false;
    remark('Ghost suggest…');
    const answer = await ask(prompt).catch(() => ({ ok: false, text: '' }));
    if (!answer) return true;
    const before = textAt(model, offset - AROUND, offset)
      .split('\n')
      .at(-1)!;
    const spot = { before, there: '', after: textAt(model, offset, offset + AROUND) };
    const { text: reply = '' } = answer;
    const code = (beginsLine(reply, before) ? '\n' : '') + extractCodeBlock(reply);
    const text = fitted(code, spot, stepIn(model));
    const isFit = isPlausibleInlineCompletion(text, model.getLanguageId()) && !text.includes('[REDACTED');
    if (answer.ok) remember(place, { model, offset, text: isFit ? text : '' });
    readAt = performance.now() + UNREAD_MS;
  }
  const now = editor.getModel() === model && editor.getPosition();
  if (!now || !maySuggest()) return true;
  if (known(model, model.getOffsetAt(now))) {
    editor.trigger('qav-ghost', 'editor.action.inlineSuggest.trigger', {});
    // while something is chosen in the completion list, Tab takes that
    const isChosen = document.querySelector('.suggest-widget.visible .monaco-list-row.focused') !== null;
    remark(isChosen ? 'Ready' : 'Tab → accept ghost text');
  } else remark('No ghost suggestion — keep typing or try Ctrl+Alt+.');
  return true;
}

/** Undefined where there is too little to go by. */
function promptAt(model: Model, offset: number): string | undefined {
  const language = model.getLanguageId();
  const document = documentOf(model);
  if (!document || !PACKS.has(language)) return undefined;
  const [before, after] = [textAt(model, offset - AROUND, offset), textAt(model, offset, offset + AROUND)];
  if (before.trim().length < LEAST_BEFORE) return undefined;
  const clean = scrubPieces(before + after, before.length);
  return (
    clean &&
    buildNextSuggestPrompt({ language, fileName: document.name, before: clean[0]!, after: clean[1]! })
  );
}

// ---- what is known already

interface Suggestion {
  readonly model: Model;
  readonly offset: number;
  /** Empty where the model had no idea. */
  readonly text: string;
}

const MOST_KNOWN = 50;
const suggestions = new Map<string, Suggestion>();

function remember(place: string, suggestion: Suggestion): void {
  suggestions.set(place, suggestion);
  if (suggestions.size > MOST_KNOWN) suggestions.delete(suggestions.keys().next().value!);
}

/** Undefined where nobody has asked yet. Whoever types what was suggested keeps the rest of it. */
function known(model: Model, offset: number): string | undefined {
  const here = suggestions.get(keyOf(model, offset));
  if (here) return here.text;
  const last = [...suggestions.values()].at(-1);
  const typed = last?.model === model && offset > last.offset ? textAt(model, last.offset, offset) : '';
  const isAlong = typed && last!.text.startsWith(typed) && suggestions.has(keyOf(model, last!.offset));
  return isAlong ? last!.text.slice(typed.length) : undefined;
}

const keyOf = (model: Model, offset: number): string =>
  `${model.uri}:${offset}:${textAt(model, offset - 200, offset)}`;

function textAt(model: Model, from: number, to: number): string {
  const start = model.getPositionAt(Math.max(0, from));
  const end = model.getPositionAt(to);
  return model.getValueInRange({
    startLineNumber: start.lineNumber,
    startColumn: start.column,
    endLineNumber: end.lineNumber,
    endColumn: end.column,
  });
}
