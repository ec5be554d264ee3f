/**
 * Keeps the folder's memories in `.qav/memories.json`, where they travel with the project. People edit it by hand: a
 * file that cannot be read is set aside before another takes its place.
 */
import { existsSync, renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, type JsonObject, parseJson, wordsOf } from '../../../json.ts';
import { readForAgent, requireForAgent } from '../../context/host/agent-files.ts';
import { holdsSecret, scrubText } from '../../secrets/texts.ts';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import { requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { freePath } from '../../workspace/host/projects.ts';
import { memoriesChannels } from '../channels.ts';
import { type Memory, QAV_MEMORY_TEXT_MAX } from '../memory.ts';

const PATH = '.qav/memories.json';
const QAV_MEMORIES_MAX = 80;
const LONGEST_SOURCE = 40;
/**
 * Handed to `readForAgent` as its limit. Whatever that call throws is caught and counts as a
 * damaged file.
 */
const LONGEST_FILE = 5_000_000;

/**
 * No list is held between calls: each handler works from the file as it is now, so edits by hand
 * count at once. Those that change something answer with the list as written.
 */
export function registerMemories({ bridge }: { readonly bridge: Bridge }): void {
  const { handle } = bridge;

  // A damaged file is no failure here: the answer is `ok` with an empty list and a message.
  // Listing moves nothing; only a write sets the file aside.
  handle(memoriesChannels.memoriesList, () => {
    const { memories, isDamaged } = readQavMemoriesDoc();
    const message = `${PATH} cannot be read. It is set aside as memories.json.damaged once something is saved.`;
    return { ok: true, memories, path: PATH, ...(isDamaged && { message }) };
  });

  // Secrets are taken out before the cut, since a secret cut in half might no longer be
  // recognised. Length and duplicates are judged on the text that would be stored, so "fact 7"
  // finds "Fact 7" and nothing is written. A new memory goes to the front, which makes the oldest
  // fall out beyond 80.
  handle(memoriesChannels.memoriesAdd, (request) => {
    const { memories } = readQavMemoriesDoc();
    const told = wordsOf(request.text);
    const hadSecret = holdsSecret(told);
    const text = (hadSecret ? scrubText(told) : told).slice(0, QAV_MEMORY_TEXT_MAX);
    if (text.length < 3) throw new Refusal('Memory text is too short');
    const known = memories.find((memory) => memory.text.toLowerCase() === text.toLowerCase());
    if (known) return { memory: known, memories, duplicate: true, hadSecret };
    const created_at = Date.now();
    const memory = { id: newId(created_at), text, created_at, source: sourceOf(request.source) };
    return { memory, memories: writeQavMemoriesDoc([memory, ...memories]), hadSecret };
  });

  // An id that is not in the list is no error: the same memories are written back.
  handle(memoriesChannels.memoriesDelete, (request) => {
    const { memories } = readQavMemoriesDoc();
    const id = wordsOf(request.id);
    if (!id) throw new Refusal('Memory id required');
    return { memories: writeQavMemoriesDoc(memories.filter((memory) => memory.id !== id)) };
  });

  handle(memoriesChannels.memoriesClear, () => ({ memories: writeQavMemoriesDoc([]) }));
}

const openFile = (): string => join(requireFolder('Open a folder first', { memories: [] }), PATH);

/**
 * A missing file means no memories, not damage. Entries that are no objects or have no text are
 * skipped one by one, without making the file count as damaged.
 */
function readQavMemoriesDoc(): { memories: readonly Memory[]; isDamaged: boolean } {
  const path = openFile();
  if (!existsSync(path)) return { memories: [], isDamaged: false };
  const name = basename(requireForAgent(path));
  let file: unknown;
  try {
    file = parseJson(readForAgent(path, LONGEST_FILE).replace(/^\uFEFF/, ''));
  } catch {
    // Set aside like any other that cannot be read.
  }
  // A link may lead to any file of the project, and what is remembered would take its place.
  if (name !== basename(PATH) && !(isJsonObject(file) && file.memories)) {
    throw new Refusal(`${PATH} leads to ${name}, which holds no memories.`);
  }
  // `{}` passes as an empty list, while `{"memories": 5}` or text that did not parse, which leaves
  // `file` undefined, is damaged.
  if (!isJsonObject(file) || !Array.isArray(file.memories ?? [])) return { memories: [], isDamaged: true };
  const entries = ((file.memories ?? []) as unknown[]).filter(isJsonObject);
  const memories = entries.map((entry, at) => readMemory(entry, `${path}\n${at}`)).filter(({ text }) => text);
  return { memories: memories.slice(0, QAV_MEMORIES_MAX), isDamaged: false };
}

/** Gives what the file then holds. */
function writeQavMemoriesDoc(memories: readonly Memory[]): readonly Memory[] {
  // The path is checked before anything is moved. Reading again here lets a link to a foreign file
  // refuse the write, also for clearing, which has not read before.
  const path = requireWorkspacePath(openFile(), { byAgent: true });
  if (readQavMemoriesDoc().isDamaged) renameSync(path, freePath(`${path}.damaged`));
  const kept = memories.slice(0, QAV_MEMORIES_MAX);
  atomicWriteUtf8FileSync(path, JSON.stringify({ version: 1, memories: kept }, null, 2));
  return kept;
}

/** What was given to entries that had none, by their place and text, so that a listed one can be deleted. */
const given = new Map<string, Pick<Memory, 'id' | 'created_at'>>();

/**
 * An entry with both id and time is taken as it is. Otherwise the missing ones come from `given`,
 * so listing and then deleting see the same id. The next write puts them into the file.
 */
function readMemory(entry: JsonObject, place: string): Memory {
  const text = wordsOf(entry.text).slice(0, QAV_MEMORY_TEXT_MAX);
  const id = wordsOf(entry.id);
  const source = sourceOf(entry.source);
  if (id && typeof entry.created_at === 'number') return { id, text, created_at: entry.created_at, source };
  const key = `${place}\n${text}`;
  const now = given.get(key) ?? { id: newId(Date.now()), created_at: Date.now() };
  given.set(key, now);
  const created_at = typeof entry.created_at === 'number' ? entry.created_at : now.created_at;
  return { id: id || now.id, text, created_at, source };
}

/**
 * The random part has up to five digits of base 36, filled up with zeros: 0.5 is `0.i` and gives
 * `i0000`.
 */
const newId = (time: number): string =>
  `m_${time.toString(36)}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;

const sourceOf = (source: unknown): string => wordsOf(source).slice(0, LONGEST_SOURCE) || 'user';
