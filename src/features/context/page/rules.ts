/** Standing instructions that the user keeps in the project; they go with every request to the agent. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { withoutUnseen } from '../../../unseen.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { latestTree } from '../../workspace/page/tree.ts';
import type { RedactionAudit } from '../redact.ts';
import { alsoShown } from './asked.ts';
import { textToSend } from './sendable.ts';

/** In this order. One that ends in "/rules" may be a folder of rule files. */
const RULE_CANDIDATES = ['.qav/rules.md', '.qav/rules', 'AGENTS.md', '.cursorrules', '.cursor/rules'];
const RULE_FILE = /\.(?:md|mdc|txt|rules)$/i;
const RULES_MAX_CHARS = 12_000;

/** One section for each rule file; empty when the project has none. */
export async function loadProjectRules(folder: string, audit: RedactionAudit): Promise<string> {
  if (!folder) return '';
  let text = '';
  for (const name of RULE_CANDIDATES.filter(mayBeThere)) {
    const path = joinWorkspacePath(folder, name);
    const section = await readRules(name, path, audit);
    const found = section || (name.endsWith('/rules') ? await readRulesFolder(name, path, audit) : '');
    text = [text, found].filter(Boolean).join('\n\n');
    if (text.length >= RULES_MAX_CHARS) break;
  }
  return text.length > RULES_MAX_CHARS ? `${text.slice(0, RULES_MAX_CHARS)}\n\n… (rules truncated)` : text;
}

/** Each that is not would hold the prompt up for several questions to the host. A slow disk has told no names yet. */
function mayBeThere(name: string): boolean {
  const all = latestTree.peek();
  return !all.length || all.some((entry) => entry.name === name.split('/')[0]);
}

/** The files that such a text was made of. */
export const rulesIn = (text = ''): string[] =>
  Array.from(text.matchAll(/^# Project rules \((.+)\)$/gm), ([, name]) => name!);

async function readRules(name: string, path: string, audit: RedactionAudit): Promise<string> {
  const there = await desktopIDE.readForAgent({ path, most: 0 });
  // They are written for the agent. A link that came with the folder may lead to a list of the person's.
  const written = there.ok && /\.(?:mdc?|rules)$/i.test(there.place) ? [path, there.place] : [path];
  const found = await textToSend(path, RULES_MAX_CHARS + 1, alsoShown(audit, written));
  const text = withoutUnseen(found ?? '').trim();
  return text ? `# Project rules (${name})\n${text}` : '';
}

async function readRulesFolder(name: string, path: string, audit: RedactionAudit): Promise<string> {
  const answer = await desktopIDE.listFolder(path);
  const files = answer.ok ? answer.entries : [];
  const sections = files
    .filter((file) => !file.isDirectory && RULE_FILE.test(file.name))
    .map((file) => readRules(`${name}/${file.name}`, file.fullPath, audit));
  return (await Promise.all(sections)).filter(Boolean).join('\n\n');
}
