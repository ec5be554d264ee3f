/** Ready-made requests about the file on show, sent at once. What is being written in the composer stays there. */
import { currentDocument } from '../../editor/page/documents.ts';
import { buildQuickPrompt, type QuickPrompt } from '../../suggestions/suggestions.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { send } from './send.ts';

function sendQuickPrompt(mode: QuickPrompt): Promise<void> {
  setAssistantPanelOpen(true);
  return send(buildQuickPrompt(mode, currentDocument.peek()?.name ?? 'current file'), { fromQueue: true });
}

export const addQuickPrompts = (): void =>
  addCommands(
    { id: 'ai-explain', label: 'AI Explain', run: () => sendQuickPrompt('explain') },
    { id: 'ai-refactor', label: 'AI Refactor', run: () => sendQuickPrompt('refactor') },
    { id: 'ai-generate-tests', label: 'AI Generate Tests', run: () => sendQuickPrompt('tests') },
  );
