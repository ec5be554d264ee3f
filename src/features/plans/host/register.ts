/** Asks the platform for plans, and keeps the one of the open folder in the folder's private place. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, parseJson } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { UNEXPECTED_RESPONSE } from '../../messages/messages.ts';
import { type AiFailure, toAiFailure } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import { writeJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, onWorkspaceChange, requireFolder } from '../../workspace/host/active.ts';
import { planChannels } from '../channels.ts';
import type { ComposerCheckpoint } from '../checkpoint.ts';

interface PlansHost {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly userData: UserData;
}

export function registerPlans({ bridge, config, platform, userData }: PlansHost): void {
  // Trims the message and refuses an empty one before anything is sent. The signal is passed on,
  // so a request called off by the page can end at the platform client too.
  bridge.handle(planChannels.composerAgentPlan, async (request, _, signal) => {
    const message = request.message?.trim();
    if (!message) throw new Refusal('Message is required');
    const { composer_cache_id = '', codebase_bundle } = request;
    const id = composer_cache_id.trim();
    // An id that is blank after trimming is left out of the body. A bundle is left out only when
    // undefined, so an empty text still goes along.
    const body = {
      message,
      ...(id && { composer_cache_id: id }),
      ...(codebase_bundle !== undefined && { codebase_bundle }),
    };
    // The second argument of then turns a failure into an answer, so the page gets it as a value
    // with a message and not as a rejection.
    return platform
      .postJson(config.endpoints.composerPlan, body, signal)
      .then((result) => ({ result }), whyNoPlan);
  });

  const placeOf = (workspace: string) =>
    join(userData.workspaceFolder(workspace), 'composer_checkpoint.json');

  /** The window in which the folder's plan is open: nobody interrupted it there. */
  let holder: PageWindow | undefined;
  // The holder is known for the open folder only, so it must not outlast a change of folder.
  onWorkspaceChange(() => (holder = undefined));
  // A window that has closed holds nothing any more, which is what frees its plan for the others.
  const isOpenElsewhere = (window: PageWindow) => holder?.isOpen === true && holder !== window;

  bridge.handle(planChannels.composerCheckpointSave, (plan, window) => {
    const folder = requireFolder('No workspace loaded');
    const doc: ComposerCheckpoint = { version: 1, savedAt: Date.now(), status: 'unfinished', ...plan };
    writeJsonFile(placeOf(folder), doc);
    holder = window;
    return {};
  });

  bridge.handle(planChannels.composerCheckpointLoad, (_, window) => {
    // The second argument gives the page a needsPrompt of false to read even when no folder is
    // open.
    const folder = requireFolder('No workspace loaded', { needsPrompt: false, doc: null });
    const doc = isOpenElsewhere(window) ? null : readCheckpoint(placeOf(folder));
    // Being offered the plan makes this window its holder, so a third window is not asked about it
    // as well. The same window may load it again.
    if (doc) holder = window;
    return { needsPrompt: doc !== null, doc };
  });

  bridge.handle(planChannels.composerCheckpointClear, (_, window) => {
    // A window that does not hold the plan gets the same answer, but the file stays. With force, a
    // file that is already gone is no error.
    if (activeWorkspace() && !isOpenElsewhere(window)) rmSync(placeOf(activeWorkspace()), { force: true });
    return {};
  });
}

/**
 * Keeps the failure's other fields and replaces just the message when the reply came in an
 * unexpected form.
 */
function whyNoPlan(error: Error): AiFailure {
  const failure = toAiFailure(error, 'The plan could not be made. Try again.');
  if (error.message !== UNEXPECTED_RESPONSE) return failure;
  return { ...failure, message: 'The plan did not arrive whole. Try again.' };
}

/** Null for what is no plan that waits; the file stays as it is. */
function readCheckpoint(place: string): ComposerCheckpoint | null {
  let doc: unknown;
  try {
    doc = parseJson(readFileSync(place, 'utf8'));
  } catch (error) {
    // A missing file is the usual case and leaves doc undefined, which ends as null below. Any
    // other read error is passed on, so that it does not look like having no plan.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  return isJsonObject(doc) && doc.status === 'unfinished' ? (doc as unknown as ComposerCheckpoint) : null;
}
