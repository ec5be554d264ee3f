/**
 * What the agent works from. Each of its changes carries the text that it was made from (`meta.base`): so what a person has
 * written since can be told from what the agent has changed.
 */
import { documentAt, textOf } from '../../editor/page/documents.ts';
import { onEdited } from '../../editor/page/events.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { FileActionRecord } from '../actions.ts';
import { newTextIfItFits } from '../new-text.ts';
import { secretsTaken } from '../restore-redacted.ts';

/** For what a prompt does not show the agent: what was in a file before it was edited after each of the last prompts. */
const earlier = new Map<string, Map<number, string>>();
const MOST_PROMPTS = 8;
let prompts = 0;

onEdited(({ path, isUntitled, savedText }) => {
  if (isUntitled || !prompts) return;
  const texts = earlier.get(path) ?? new Map<number, string>();
  if (!texts.has(prompts)) earlier.set(path, texts.set(prompts, savedText));
});

const keyOf = (path: string): string => documentAt(path)?.path ?? path;

export class GivenTexts {
  readonly #prompt = ++prompts;
  #texts: ReadonlyMap<string, string> = new Map();

  constructor() {
    for (const texts of earlier.values()) texts.delete(prompts - MOST_PROMPTS);
  }

  /** The agent is shown these, by absolute path. */
  show(texts: ReadonlyMap<string, string>): void {
    this.#texts = new Map([...this.#texts, ...texts]);
  }

  /** What it has written itself it knows. */
  follow(written: readonly FileActionRecord[]): void {
    const texts = new Map<string, string>();
    for (const action of written) {
      const text = newTextIfItFits(action.meta?.base ?? '', action);
      if (text !== undefined) texts.set(keyOf(placeOf(action)), text);
    }
    this.show(texts);
  }

  /** Its changes, each with the text that it was made from. */
  async root(actions: readonly FileActionRecord[]): Promise<FileActionRecord[]> {
    const texts = new Map<string, string | undefined>();
    const bases = new Map<string, string | undefined>();
    const rooted: FileActionRecord[] = [];
    for (const action of actions) {
      const path = placeOf(action);
      const text = texts.has(path) ? texts.get(path) : path ? await this.#textOf(path) : undefined;
      const next = newTextIfItFits(text ?? '', action);
      // An edit that does not fit what it was made from may fit what stands there by now.
      rooted.push({ ...action, meta: { ...action.meta, base: next === undefined ? undefined : text } });
      if (!bases.has(path)) bases.set(path, text);
      texts.set(path, action.type === 'delete_file' ? undefined : (next ?? text));
    }
    // "Move the key to .env": the agent has never seen it.
    const isForKeys = (action: FileActionRecord) =>
      action.content?.includes('[REDACTED') && isSecretFile(action.path);
    if (!rooted.some(isForKeys)) return rooted;
    const taken = [...bases].map(([path, text = '']) => secretsTaken(text, texts.get(path) ?? ''));
    const moved = taken.filter(Boolean).join('\n');
    return rooted.map((action) =>
      isForKeys(action) ? { ...action, meta: { ...action.meta, moved } } : action,
    );
  }

  async #textOf(path: string): Promise<string | undefined> {
    const key = keyOf(path);
    const before = [...(earlier.get(key) ?? [])].find(([prompt]) => prompt >= this.#prompt);
    return this.#texts.get(key) ?? before?.[1] ?? (await textOf(path).catch(() => undefined));
  }

  /** Nothing more comes of it. */
  forget(): void {
    this.#texts = new Map();
  }
}

const placeOf = (action: FileActionRecord): string => resolveActionFilePath(action.path, folder.peek());
