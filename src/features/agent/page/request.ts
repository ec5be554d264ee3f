/** Makes the request that a run sends to the agent: its words, what the agent is shown, what was said before. */
import type { AttachedImage } from '../../composer/images.ts';
import { model } from '../../composer/page/composer.ts';
import { type AiContextPayload, buildContext } from '../../context/page/context.ts';
import { auditReport, sanitizeContext } from '../../context/redact.ts';
import { activeDocument, textOf } from '../../editor/page/documents.ts';
import { latestTree } from '../../explorer/page/files.ts';
import type { Tree } from '../../explorer/tree.ts';
import {
  isBuildContinuationPrompt,
  promptWantsWebSearch,
  resolveBuildContextPrompt,
} from '../../guards/prompt-kinds.ts';
import { isAskQavRunFailurePrompt, isAskQavRunPrompt } from '../ask-output.ts';
import { messageFor } from '../message.ts';
import type { AgentRequest } from '../protocol.ts';
import { priorTurns } from './history.ts';
import type { Run } from './run.ts';

export async function buildRequest(run: Run): Promise<AgentRequest> {
  const { prompt, chat, mode, images, canChangeFiles, hadImages } = run;
  const continuesBuild = mode === 'agent' && isBuildContinuationPrompt(prompt, chat);
  const message = messageFor(continuesBuild ? resolveBuildContextPrompt(prompt, chat) : prompt, {
    mode,
    canChangeFiles,
    hadImages,
    chat,
    hasWebPage: hasFile(latestTree.peek() ?? [], /^(?:index\.html|style\.css)$/i),
  });
  const history = isAskQavRunPrompt(prompt) ? [] : priorTurns();
  const context = await contextFor(run).catch((): AiContextPayload => {
    run.note('Context capture failed; continuing with minimal context.');
    return { files: [], composer_mode: mode, task_type: mode === 'debug' ? 'edit' : 'general' };
  });
  if (promptWantsWebSearch(prompt)) {
    context.web_search_requested = true;
    context.web_search_autoconfirm = true;
  }
  if (images.length) context.attached_images = images as AttachedImage[];
  const keptBack = auditReport(run.audit);
  if (keptBack) run.note(keptBack.text, 'done');
  return { message, context, history, agent: model.peek() };
}

const hasFile = (tree: Tree, name: RegExp): boolean =>
  tree.some((node) => (node.isDirectory ? hasFile(node.children ?? [], name) : name.test(node.name)));

function contextFor(run: Run): Promise<AiContextPayload> {
  const { prompt, mode, images, audit, ended: signal } = run;
  return isAskQavRunPrompt(prompt)
    ? contextOfOutput(run)
    : buildContext(prompt, { mode, images, audit, signal });
}

const MOST_OF_TARGET = 20_000;

/** A prompt about some output holds that output; all it needs besides is the program that was run. */
async function contextOfOutput({ prompt, mode, audit }: Run): Promise<AiContextPayload> {
  const target = /^target:(.*)$/im.exec(prompt)?.[1]?.trim() || activeDocument.peek()?.path;
  const content = target ? await textOf(target, MOST_OF_TARGET) : undefined;
  const files = target && content !== undefined ? [{ path: target, content }] : [];
  const task_type = mode === 'debug' || isAskQavRunFailurePrompt(prompt) ? 'edit' : 'general';
  return sanitizeContext({ files, composer_mode: mode, task_type }, audit);
}
