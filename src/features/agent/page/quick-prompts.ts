/**
 * Prompts that nobody has to write: ready-made requests about the file on show, and the last prompt once more. What is
 * being written in the composer stays there.
 */
import { undoTurn } from '../../chat/page/changes-card.tsx';
import { activeChat } from '../../chat/page/chats.ts';
import { dismiss, type Turn } from '../../chat/page/turn.ts';
import { dataUrlToParts } from '../../composer/images.ts';
import { promptText, sendPrompt } from '../../composer/page/composer.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { viewInPlace } from '../../editor/page/go-to.ts';
import { showStatus } from '../../status/page/status.ts';
import { buildQuickPrompt, type QuickPrompt } from '../../suggestions/suggestions.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { basename } from '../../workspace/paths.ts';
import { isRunning } from './run.ts';
import { send } from './send.ts';

function sendQuickPrompt(mode: QuickPrompt): Promise<void> {
  setAssistantPanelOpen(true);
  const name = basename(viewInPlace()?.file?.peek() ?? '') || currentDocument.peek()?.name;
  return send(buildQuickPrompt(mode, name ?? 'current file'));
}

interface Again {
  readonly turn: Turn;
  /** What it says besides this time: "Read @members.csv", "@git @docs". */
  readonly more?: string;
}

/** The last prompt, if nothing else is said. What it has changed is taken back first. */
async function regenerate(again?: Again): Promise<void> {
  const bubbles = activeChat.peek().bubbles.peek();
  const end = bubbles.findIndex((bubble) => bubble.kind === 'agent' && bubble.turn === again?.turn);
  const at = bubbles.slice(0, end < 0 ? undefined : end).findLastIndex(({ kind }) => kind === 'user');
  const [asked, answer] = bubbles.slice(at);
  if (asked?.kind !== 'user') {
    if (promptText.peek().trim()) return sendPrompt();
    return showStatus('No previous prompt to regenerate');
  }
  const turn = answer?.kind === 'agent' ? answer.turn : undefined;
  // What is shown of a prompt may be shorter than what was sent.
  const before = turn?.prompt || asked.text;
  const prompt = [before, again?.more].filter(Boolean).join('\n');
  // Else the second attempt would add to the first.
  if (turn) {
    if (!(await undoTurn(turn))) return;
    dismiss(turn);
  }
  const images = asked.images.flatMap(({ address, name }) => dataUrlToParts(address, name) ?? []);
  return send(prompt, { images, subject: turn?.subject, more: again?.more ?? '' });
}

export const addQuickPrompts = (): void =>
  addCommands(
    { id: 'ai-explain', label: 'AI Explain', run: () => sendQuickPrompt('explain') },
    { id: 'ai-refactor', label: 'AI Refactor', run: () => sendQuickPrompt('refactor') },
    { id: 'ai-generate-tests', label: 'AI Generate Tests', run: () => sendQuickPrompt('tests') },
    {
      id: 'regenerate',
      label: 'Regenerate',
      enabled: () => !isRunning.value,
      run: (again) => regenerate(again as Again),
    },
  );
