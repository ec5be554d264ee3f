/** Ready-made requests about the file on show, sent at once. What is being written in the composer stays there. */
import { currentDocument } from '../../editor/page/documents.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { send } from './send.ts';

type QuickPrompt = 'explain' | 'refactor' | 'tests';

function buildQuickPrompt(mode: QuickPrompt): string {
  const file = currentDocument.peek()?.name ?? 'current file';
  return {
    explain: `Explain the code in ${file}, key logic, edge cases, and possible risks.`,
    refactor: `Refactor ${file} for readability and maintainability while preserving behavior.`,
    tests: `Generate useful tests for ${file} covering happy path, edge cases, and failure scenarios.`,
  }[mode];
}

function sendQuickPrompt(mode: QuickPrompt): Promise<void> {
  setAssistantPanelOpen(true);
  return send(buildQuickPrompt(mode), { fromQueue: true });
}

export const addQuickPrompts = (): void =>
  addCommands(
    { id: 'ai-explain', label: 'AI Explain', run: () => sendQuickPrompt('explain') },
    { id: 'ai-refactor', label: 'AI Refactor', run: () => sendQuickPrompt('refactor') },
    { id: 'ai-generate-tests', label: 'AI Generate Tests', run: () => sendQuickPrompt('tests') },
  );
