/** What the page asks of the host for plans that cover the whole folder: the plan itself, and keeping it. */
import { request } from '../../bridge/channel.ts';
import type { Checkpoint, ComposerCheckpoint } from './checkpoint.ts';

export interface PlanRequest {
  /** What the person wants done. */
  readonly message: string;
  /** Names a bundle that the platform has already. */
  readonly composer_cache_id?: string;
  /** The texts of the folder's files, free of secrets. */
  readonly codebase_bundle?: string;
}

export interface PlanAnswer {
  /** The platform's reply as it came. */
  readonly result: unknown;
  /** On a failure: the HTTP status, 0 when there was no answer. */
  readonly status?: number;
}

/** In the order in which they were asked for: a plan that was discarded must not come back. */
const lane = 'plan';

export const planChannels = {
  composerAgentPlan: request<PlanRequest, PlanAnswer>('ide:composer-agent-plan', 'or empty'),
  composerCheckpointSave: request<Checkpoint>('ide:composer-checkpoint-save', 'or empty', { lane }),
  composerCheckpointLoad: request<void, { needsPrompt: boolean; doc: ComposerCheckpoint | null }>(
    'ide:composer-checkpoint-load',
    'nothing',
    { lane },
  ),
  composerCheckpointClear: request('ide:composer-checkpoint-clear', 'nothing', { lane }),
};
