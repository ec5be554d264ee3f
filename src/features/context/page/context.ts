/** What the agent is shown of the workspace beside a prompt. */
import type { AttachedImage } from '../../composer/images.ts';
import type { ComposerMode } from '../../composer/modes.ts';
import { type FileText, type RedactionAudit, sanitizeContext } from '../redact.ts';

/** What the context needs to know of the run that it is built for. */
export interface ContextRun {
  readonly mode: ComposerMode;
  /** The images that go with the prompt, valid ones only. */
  readonly images: readonly AttachedImage[];
  /** Notes what was kept back; the run tells it in its status log. */
  readonly audit: RedactionAudit;
  /** Fires when the run ends: nobody waits for the context any more. */
  readonly signal: AbortSignal;
}

/** The `context` of an agent's request; other fields are named where they are added. */
export interface AiContextPayload {
  files: FileText[];
  active_file?: (FileText & { language: string }) | null;
  composer_mode: ComposerMode;
  task_type: string;
  web_search_requested?: true;
  web_search_autoconfirm?: true;
  attached_images?: AttachedImage[];
  mcp_tools?: object[];
  [field: string]: unknown;
}

/** Ready to be sent: redacted, within its limits, with a task type that the platform knows. */
export async function buildContext(_prompt: string, run: ContextRun): Promise<AiContextPayload> {
  return sanitizeContext({ files: [], composer_mode: run.mode, task_type: 'general' }, run.audit);
}
