/** What the search index adds to a prompt: the parts of the project that speak of the same thing, and their files. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { mentionsOf } from '../../composer/page/mentions.ts';
import { addContextSource, type ContextAddition, type ContextQuestion } from '../../context/page/sources.ts';
import type { RedactionAudit } from '../../context/redact.ts';
import { unsavedUnder } from '../../editor/page/documents.ts';
import { addSettingsPane } from '../../workbench/page/places.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { isInFolderOf } from '../../workspace/asked.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { RagHit } from '../channels.ts';
import { ShownCard } from './shown-card.tsx';

const MOST_OF_MAP = 180_000;
const MOST_SYMBOLS = 4;
/** Those that a person names have to find room too. */
const MOST_FILES = 12;

export function installRetrieval(): void {
  addSettingsPane({ panel: 'agent', id: 'shown', label: 'This card', order: 30, view: ShownCard });
  addContextSource('retrieval', (question) => search(question, 12));
  addContextSource('project index', async ({ run }) => {
    const { text = '' } = await desktopIDE.getProjectIndex();
    // In a folder that somebody keeps here, names may say as much: letters and patients' files are called after people.
    const isKept = (name: string) => isInFolderOf(run.audit.ruledOut, joinWorkspacePath(folder.peek(), name));
    const names = text.split('\n').filter((line) => !isKept(line));
    return text ? { fields: { project_index: names.join('\n') } } : undefined;
  });
  addContextSource('@codebase', (question) => search(question, 20));
  addContextSource('@symbol', async ({ order, signal, run }) => {
    const names = mentionsOf(order).symbols.slice(0, MOST_SYMBOLS);
    const found = await Promise.all(names.map((name) => findSymbol(name, signal, run.audit)));
    return {
      chunks: found.flatMap(({ named }) => named.map(chunkOf)),
      files: found.flatMap(({ hits }) => filesOf(hits)),
    };
  });
}

/**
 * Also where the prompt waits no longer, it is told what was sent. Of one that somebody stops before it has left, nothing is
 * sent any more.
 */
async function search({ prompt, run, signal }: ContextQuestion, topK: number): Promise<ContextAddition> {
  const stop = new AbortController();
  signal.addEventListener('abort', () => run.signal.aborted && stop.abort());
  const answer = await searchIndex({ query: prompt, topK }, stop.signal, run.audit);
  const { hits = [], symbolMap = '', begun = [] } = answer;
  if (begun.length) run.noteSent('Sent for search, as later changes will be', begun);
  const fields = {
    ...(symbolMap && { codebase_symbol_map: symbolMap.slice(0, MOST_OF_MAP) }),
    ...(hits.length && {
      rag_hits: hits.map((hit) => ({ ...placeOf(hit), score: hit.score, preview: hit.preview })),
    }),
  };
  return { fields, chunks: hits.map(chunkOf), files: filesOf(hits.slice(0, MOST_FILES)) };
}

/** It reads the disk. Texts that nobody has saved go along as they stand in the editors, and some the prompt rules out. */
const searchIndex = async (
  asked: { query: string; topK: number },
  signal: AbortSignal,
  { ruledOut }: RedactionAudit,
) =>
  desktopIDE.ragSearch({ ...asked, unsaved: [...(await unsavedUnder(folder.peek())), ...ruledOut] }, signal);

/** `named` are those that are called so or speak of it: what lies near a name need not. */
async function findSymbol(name: string, signal: AbortSignal, audit: RedactionAudit) {
  const { hits = [] } = await searchIndex({ query: name, topK: 8 }, signal, audit);
  const isNamed = (hit: RagHit) =>
    hit.name.toLowerCase() === name.toLowerCase() || hit.preview.includes(name);
  return { hits, named: hits.filter(isNamed) };
}

const placeOf = ({ path, kind, name, start_line, end_line }: RagHit) => ({
  path,
  kind,
  name,
  start_line,
  end_line,
});

const chunkOf = (hit: RagHit) => ({ ...placeOf(hit), content: hit.content });

const filesOf = (hits: readonly RagHit[]): string[] =>
  hits.map(({ path }) => joinWorkspacePath(folder.peek(), path));
