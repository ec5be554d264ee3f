/** What programs say may hold lines of a text that is to stay here: `cat members.csv` in a terminal, or an error that quotes it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isRuledOut } from '../../workspace/asked.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { noteKeptBack, type RedactionAudit } from '../redact.ts';
import { nameOf } from './sendable.ts';
import type { ContextPlace } from './sources.ts';

export const SAID_BY_PROGRAMS: ReadonlySet<ContextPlace> = new Set([
  'debug session',
  'failed run',
  'failed command',
]);

/** In characters: shorter lines stand in many texts. */
const SHORTEST = 8;
const MOST_READ = 500_000;
const MOST_FILES = 200;

export async function withoutRuledOut<T extends object>(said: T, audit: RedactionAudit): Promise<T> {
  const inFolders = workspaceFiles.peek().filter(({ fullPath }) => isRuledOut(fullPath, audit));
  const paths = new Set([...audit.ruledOut, ...inFolders.map(({ fullPath }) => fullPath)]);
  const kept = await Promise.all([...paths].slice(0, MOST_FILES).map(linesOf));
  const hide = (text: string): string => {
    let shown = text;
    for (const { path, lines } of kept) {
      for (const line of lines.filter((each) => shown.includes(each))) {
        noteKeptBack(audit, nameOf(path), 'ruled out');
        shown = shown.replaceAll(line, '[KEPT HERE]');
      }
    }
    return shown;
  };
  return JSON.parse(JSON.stringify(said), (_, value) => (typeof value === 'string' ? hide(value) : value));
}

async function linesOf(path: string) {
  const file = await desktopIDE.readForAgent({ path, most: MOST_READ });
  const lines = file.ok ? file.content.split('\n').map((line) => line.trim()) : [];
  return { path, lines: lines.filter((line) => line.length >= SHORTEST) };
}
