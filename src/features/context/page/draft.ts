/** The context of one request while it grows. */
import type { Offer } from '../../chat/page/turn.ts';
import type { AttachedImage } from '../../composer/images.ts';
import type { ComposerMode } from '../../prompt/modes.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import type { FileText, RedactionAudit } from '../redact.ts';
import type { AiTaskType } from '../task-type.ts';
import { textToSend } from './sendable.ts';
import { askSource, type ContextPlace } from './sources.ts';

/** What the context needs to know of the run that it is built for. */
export interface ContextRun {
  readonly mode: ComposerMode;
  /** The images that go with the prompt, valid ones only. */
  readonly images: readonly AttachedImage[];
  /** Files that the agent has missed, relative to the folder. */
  readonly wanted: readonly string[];
  /** Absolute paths of the files that the chat was about last: "make that 5 minutes" names none. */
  readonly recent: readonly string[];
  /** What the prompt wants to be seen. Notes what was kept back; the run tells it in its status log. */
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
}

export type Draft = Readonly<ReturnType<typeof startDraft>>;

const MOST_OF_FILE = 50_000;

const withoutRepeats = (chunks: readonly object[]): object[] => [
  ...new Map(chunks.map((chunk) => [JSON.stringify(chunk), chunk])).values(),
];

export function startDraft(
  prompt: string,
  run: ContextRun,
  /** The prompt as far as the person has said it. The rest, like the output of a program, asks for nothing. */
  order = prompt,
  /** These are asked already: what may wait for a server waits side by side. */
  ahead: readonly ContextPlace[] = [],
) {
  const context: AiContextPayload = { files: [], composer_mode: run.mode, task_type: 'general' };
  const question = { prompt, order, run };
  const answers = new Map(ahead.map((place) => [place, askSource(place, question)]));

  const isMissing = (path: string): boolean =>
    !context.files.some((file) => file.path === relativePath(folder.peek(), path));

  /**
   * Adds files by absolute path. Those that are there already, must not leave the machine or cannot be read are passed over,
   * and so is all but code, unless the person shows or names it.
   */
  async function addFiles(
    paths: readonly string[],
    { most = paths.length, limit = MOST_OF_FILE }: Adding = {},
  ): Promise<void> {
    if (run.signal.aborted) return;
    const missing = [...new Set(paths)].filter(isMissing).slice(0, most);
    const texts = await Promise.all(
      missing.map((path) => textToSend(path, limit, run.audit).catch(() => undefined)),
    );
    for (const [at, path] of missing.entries()) {
      const content = texts[at];
      if (content !== undefined) context.files.push({ path: relativePath(folder.peek(), path), content });
    }
  }

  return {
    ...question,
    context,
    addFiles,
    /** Takes in what another feature adds at this place. */
    async ask(place: ContextPlace): Promise<void> {
      const { fields, chunks, files } = await (answers.get(place) ?? askSource(place, question));
      Object.assign(context, fields);
      if (chunks) context.rag_chunks = withoutRepeats([...(context.rag_chunks ?? []), ...chunks]);
      if (files) await addFiles(files);
    },
  };
}
