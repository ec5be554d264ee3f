/** The prompt that asks the agent to fix an error in a terminal, with the files that the output names. */
import { sectionOf } from '../../context/page/sendable.ts';
import { namedIn } from '../../context/page/targets.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { linesOnScreen } from '../../processes/output.ts';
import { scrubText } from '../../secrets/texts.ts';
import { refreshTree } from '../../workspace/page/tree.ts';

const MOST_OUTPUT = 4000;
const MOST_LINES = 40;
const MOST_FILES = 4;
const MOST_OF_FILE = 3000;
/** How a shell leads a long command on to the next row: no line ends there, and no program begins it anew. */
const WRAPPED = / \r(?=[^\r\n])/g;

interface Failed {
  readonly terminal: { readonly id: string };
  /** Without escape sequences. */
  readonly output: string;
}

export async function buildTerminalErrorAgentPrompt({ terminal, output }: Failed): Promise<string> {
  const said = scrubText(linesOnScreen(output.replace(WRAPPED, '')).filter(Boolean).join('\n'));
  const lines = said.split('\n').slice(-MOST_LINES).join('\n').slice(-MOST_OUTPUT);
  const section = (path: string) => sectionOf(path, MOST_OF_FILE);
  await refreshTree();
  const named = await Promise.all([...namedIn(lines)].slice(0, MOST_FILES).map(section));
  const sections = named.filter(Boolean);
  const active = currentDocument.peek();
  if (!sections.length && active) sections.push(await section(active.path));
  return [
    'Fix this terminal error in my project.',
    `Terminal session: ${terminal.id}`,
    'Exit code: 1',
    '',
    '## Terminal output tail',
    '```',
    lines || '(no output captured)',
    '```',
    '',
    '## Relevant file context',
    sections.filter(Boolean).join('\n\n') || '(No file context detected)',
    '',
    'Please provide:',
    '1) root cause',
    '2) exact file/code changes',
    '3) commands to verify the fix',
  ].join('\n');
}
