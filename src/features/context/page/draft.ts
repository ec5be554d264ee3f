/** The context of one request while it grows. */
import type { Offer } from '../../chat/page/turn.ts';
import type { AttachedImage } from '../../composer/images.ts';
import { withoutPasted } from '../../composer/page/pasted.ts';
import type { ComposerMode } from '../../prompt/modes.ts';
import { type Part, readWish } from '../../prompt/wish.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keepHere, keptHere } from '../../workspace/page/kept-here.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import type { FileText, RedactionAudit } from '../redact.ts';
import type { AiTaskType } from '../task-type.ts';
import { textToSend } from './sendable.ts';
import { askSource, type ContextAddition, type ContextPlace } from './sources.ts';
import { namedIn } from './targets.ts';

/** What the context needs to know of the run that it is built for. */
export interface ContextRun {
  readonly mode: ComposerMode;
  /** The images that go with the prompt, valid ones only. */
  readonly images: readonly AttachedImage[];
  /** Files that the agent has missed, relative to the folder. */
  readonly wanted: readonly string[];
  /** The prompts before it in its chat, the newest first. */
  readonly earlier?: readonly string[];
  /** Absolute paths of the files that the chat was about last: "make that 5 minutes" names none. */
  readonly recent: readonly string[];
  /** Notes what was kept back; the run tells it in its status log. */
  readonly audit: RedactionAudit;
  /** Fires when the run ends: nobody waits for the context any more. */
  readonly signal: AbortSignal;
  /** Says in the run's log what the prompt waits for, or what it goes without. */
  readonly note: (message: string) => void;
  /** Says there what was done on the way; the steps of the reply go on showing it. */
  readonly noteStep: (message: string) => void;
  /** Names files there whose texts went somewhere beside the prompt. */
  readonly noteSent: (what: string, paths: readonly string[]) => void;
  /** Puts a button below the reply, until it is pressed. */
  readonly offer: (offer: Offer) => void;
}

/** The `context` of an agent's request; other fields are named where they are added. */
export interface AiContextPayload {
  /** Paths are relative to the open folder where a file lies in it. */
  files: FileText[];
  active_file?: (FileText & { language: string }) | null;
  composer_mode: ComposerMode;
  task_type: AiTaskType;
  web_search_requested?: true;
  web_search_autoconfirm?: true;
  attached_images?: AttachedImage[];
  /** What stands at the top of the folder. */
  workspace_tree?: string[];
  /** What the folder tells the agent to keep to. */
  project_rules?: string;
  /** Parts of files that are likely to matter. */
  rag_chunks?: object[];
  mcp_tools?: { server: string; name: string; description: string }[];
  [field: string]: unknown;
}

interface Adding {
  /** So many of them. */
  readonly most?: number;
  /** Each is cut after so many characters. */
  readonly limit?: number;
  readonly isAskedFor?: boolean;
}

export interface Draft {
  readonly prompt: string;
  /** The prompt as far as the person has said it. The rest, like the output of a program, asks for nothing. */
  readonly order: string;
  readonly run: ContextRun;
  readonly context: AiContextPayload;
  /**
   * Adds files by absolute path. Those that are there already, must not leave the machine or cannot be read are passed over,
   * and so is all but code, unless the person has asked for it, shows or names it.
   */
  addFiles(paths: readonly string[], how?: Adding): Promise<void>;
  /** Asks at these places already: what may wait for a server waits side by side. `ask` then takes the answers. */
  askAhead(places: readonly ContextPlace[]): void;
  /** Takes in what another feature adds at this place. */
  ask(place: ContextPlace): Promise<void>;
}

const MOST_OF_FILE = 50_000;

const withoutRepeats = (chunks: readonly object[]): object[] => [
  ...new Map(chunks.map((chunk) => [JSON.stringify(chunk), chunk])).values(),
];

/**
 * Notes which texts a prompt wants to be seen, and which not. "And the other way round?" speaks of what the last one that names any has
 * named: the newest comes first. The last word on a text counts. Gives those that no later prompt is to show either.
 */
export function noteNamed(
  { shown, ruledOut }: RedactionAudit,
  prompts: readonly string[],
): ReadonlySet<string> {
  const lasting = new Set(keptHere());
  for (const path of lasting) ruledOut.add(path);
  for (const [at, prompt] of prompts.entries()) {
    const own = withoutPasted(prompt);
    const named = [...namedIn(own)];
    // "Invoice - March (2).csv" holds what else parts sentences.
    const inOneWord = (said: string) =>
      named
        .map(basename)
        .reduce((text, name) => text.replaceAll(name, name.replace(/[^\p{L}\d.]+/gu, '_')), said);
    const parts = named.length ? readWish(inOneWord(own)).parts.toReversed() : [];
    for (const path of named) {
      const isMeant = ({ text }: Part) => namedIn(text, named.map(inOneWord)).has(inOneWord(path));
      const part = parts.find(isMeant);
      // What is kept here since, an earlier prompt does not show again.
      const isHidden = part?.isHidden || (at > 0 && lasting.has(path));
      (isHidden ? ruledOut : shown).add(path);
      (isHidden ? shown : ruledOut).delete(path);
      if (at === 0 && part?.isPrivate) lasting.add(path);
      else if (!isHidden) lasting.delete(path);
    }
    if (named.length) break;
  }
  return lasting;
}

/** The same for a prompt that is sent. */
export function hearNamed(audit: RedactionAudit, prompts: readonly string[]): void {
  keepHere(noteNamed(audit, prompts));
}

export function startDraft(prompt: string, run: ContextRun, order = prompt): Draft {
  const context: AiContextPayload = { files: [], composer_mode: run.mode, task_type: 'general' };

  const answers = new Map<ContextPlace, Promise<ContextAddition>>();

  hearNamed(run.audit, [order, ...(run.earlier ?? [])]);

  const isMissing = (path: string): boolean =>
    !context.files.some((file) => file.path === relativePath(folder.peek(), path));

  const draft: Draft = {
    prompt,
    order,
    run,
    context,
    async addFiles(paths, { most = paths.length, limit = MOST_OF_FILE, isAskedFor = false } = {}) {
      if (run.signal.aborted) return;
      const missing = [...new Set(paths)].filter(isMissing).slice(0, most);
      const texts = await Promise.all(
        missing.map((path) => textToSend(path, limit, run.audit, isAskedFor).catch(() => undefined)),
      );
      for (const [at, path] of missing.entries()) {
        const content = texts[at];
        if (content !== undefined) context.files.push({ path: relativePath(folder.peek(), path), content });
      }
    },
    askAhead(places) {
      for (const place of places) answers.set(place, askSource(place, { prompt, order, run }));
    },
    async ask(place) {
      const answer = answers.get(place) ?? askSource(place, { prompt, order, run });
      const { fields, chunks, files } = await answer;
      Object.assign(context, fields);
      if (chunks) context.rag_chunks = withoutRepeats([...(context.rag_chunks ?? []), ...chunks]);
      if (files) await draft.addFiles(files);
    },
  };
  return draft;
}
