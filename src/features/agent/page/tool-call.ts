/** Tools of MCP servers in a turn: the person is asked before each call, whoever wants it. */
import { Plug } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { shownImage } from '../../chat/page/chats.ts';
import { askPerson } from '../../chat/page/question.tsx';
import type { ToolCall, ToolOutcome, ToolPicture } from '../../mcp/records.ts';
import { answerHere } from './local-answers.ts';
import type { Run } from './run.ts';

export function askForTool(
  run: Run,
  lead: string,
  { server, tool, arguments: args }: ToolCall,
): Promise<boolean> {
  // In one line each: a name cannot pass for what follows it.
  const names = [server || '(server)', tool || '(tool)'].map((name) => name.replace(/\s+/g, ' '));
  return askPerson({
    title: 'MCP tool permission',
    icon: Plug,
    lead,
    subject: `Server: ${names[0]}\nTool: ${names[1]}\nArguments:\n${JSON.stringify(args, null, 2)}`,
    detail: 'OK = run, Cancel = deny.',
    signal: run.ended,
  });
}

/** Calls the tool that the prompt names. The agent has no part in such a turn. */
export async function runExplicitMcpToolRequest(run: Run, call: ToolCall): Promise<void> {
  const step = { kind: 'tool', tool: 'call_mcp_tool' } as const;
  const name = `${call.server}/${call.tool}`;
  run.note(`MCP ready — calling ${name}…`, 'loading', step);
  const isAllowed = await askForTool(run, 'Allow QAV to call MCP tool?', call);
  if (!run.isActive) return;
  if (!isAllowed) {
    run.note('MCP tool declined', 'loading', { tool: step.tool });
    return answerHere(run, 'MCP tool call cancelled.');
  }
  run.note(`Running MCP ${name}…`, 'loading', step);
  run.toolsAsked.add('mcp');
  const outcome: Partial<ToolOutcome> = await desktopIDE
    .mcpCallTool(call)
    .catch(({ message }: Error) => ({ error: `MCP call error: ${message}` }));
  if (!run.isActive) return;
  if (outcome.ok) {
    run.note('MCP tool finished', 'success', step);
    showPictures(run, outcome.pictures);
    const text = (outcome.pictures?.length ? outcome.text : outcome.content)?.trim();
    const isSeen = !!outcome.pictures?.length;
    return answerHere(
      run,
      `MCP \`${name}\` result:\n\n${text ? asItIs(text) : isSeen ? '' : '(empty MCP result)'}`,
    );
  }
  const reason = (outcome.error || outcome.content || 'MCP tool failed').trim();
  run.note(reason, 'error', step);
  answerHere(run, `MCP \`${name}\` failed:\n\n${asItIs(reason)}`, 'error');
}

export function showPictures(run: Run, pictures: readonly ToolPicture[] = []): void {
  run.turn.pictures.value = [...run.turn.pictures.peek(), ...pictures.flatMap(shownImage)];
}

/** A tool's words are not the agent's: lines and signs stay as they came. Only pages with code in them read as a reply does. */
const asItIs = (text: string): string =>
  /[\n*`#[\]<{]/.test(text) && !text.includes('```') ? `\`\`\`text\n${text}\n\`\`\`` : text;
