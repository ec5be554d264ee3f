/** What the agent and the host tell of the active run, as it arrives. */
import type { PushNote } from '../../../bridge/channel.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { changesOfTurn } from '../../changes/page/apply.ts';
import { isProviderRateLimitMessage } from '../../chat/busy.ts';
import { normalizeAiErrorMessage } from '../../chat/errors.ts';
import { addNotes, noteMissing, type Turn } from '../../chat/page/turn.ts';
import { appendShellOutput, beginShellRow, finishShellRow } from '../../chat/status-log.ts';
import { showStatus } from '../../status/page/status.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keepAlike } from '../../workspace/page/kept-here.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { isSamePath, relativePath } from '../../workspace/paths.ts';
import {
  type AgentErrorEvent,
  type AgentStatusEvent,
  type AgentStreamEvent,
  FAST_MODEL_NOTICE,
  readAgentEvent,
} from '../protocol.ts';
import { giveUpBusy, isTransientAgentNetworkEvent, letGo, loseNetwork, retryWhenFree } from './attempts.ts';
import { endWithoutWord, finishTurn } from './finish.ts';
import { showLatencyNotice } from './latency.ts';
import { offerSignIn } from './local-answers.ts';
import { stopWaiting, waitForCommand } from './long-command.ts';
import { answerPause } from './pauses.ts';
import { currentRun, type Run } from './run.ts';
import { showPictures } from './tool-call.ts';

/**
 * Each handler is wrapped in forRun, a const set further down, so this can only be called once the
 * module has loaded; installAgent does so.
 */
export function listenToAgent(): void {
  desktopIDE.onAiAgentStreamEvent(
    forRun((run, raw) => {
      const event = readAgentEvent(raw);
      if (event) handleAiAgentStreamEvent(run, event);
    }),
  );
  desktopIDE.onAgentTerminalRunStart(
    forRun((run, { command }) => {
      // The log is replaced by what the helper returns, so each push builds on the one before:
      // start, chunks, end.
      run.log = beginShellRow(run.log, command);
      waitForCommand(run);
    }),
  );
  desktopIDE.onAgentTerminalChunk(forRun((run, { chunk }) => (run.log = appendShellOutput(run.log, chunk))));
  desktopIDE.onAgentTerminalRunDone(
    forRun((run, outcome) => {
      run.log = finishShellRow(run.log, outcome);
      // Ends the ten-second timer and takes back the offer to let the command run on.
      // waitForCommand puts a new function in this import for each command, so call it by name
      // here and don't keep a copy.
      stopWaiting();
      const { lost, copies } = outcome;
      for (const { from, to } of copies) keepAlike(from, to);
      // A count of 0 leaves no note.
      if (lost) addNotes(run.turn, `${counted(lost, 'more file')} changed, which Undo cannot bring back`);
      void noteCommands(run.turn);
    }),
  );
  desktopIDE.onAgentPictures(forRun((run, { pictures }) => showPictures(run, pictures)));
}

/** Enters what commands have done to files for a turn. */
export const noteCommands = async (turn: Turn): Promise<void> =>
  noteMissing(turn, await changesOfTurn(turn.id ?? ''));

/** Hears only what belongs to the active run. */
const forRun =
  <P>(hear: (run: Run, payload: P) => void) =>
  (payload: P, note: PushNote): void => {
    const run = currentRun.peek();
    // Without an active run, or when the run does not recognise the note's run, the payload is
    // dropped.
    if (run?.hears(note.run)) hear(run, payload);
  };

function handleAiAgentStreamEvent(run: Run, event: AgentStreamEvent): void {
  switch (event.type) {
    case 'request':
      // Only kept here; the answer waits for 'awaiting'.
      run.pause = event.pause;
      return;
    case 'awaiting': {
      const { pause } = event;
      // The earlier request's details win if it was for the same tool. With a request for 'shell'
      // under id 'a', an 'awaiting' for 'shell' with id 'b' gives the request's fields with id
      // 'b'; with an empty id, 'a' stays.
      const asked = run.pause?.tool === pause.tool ? run.pause : pause;
      // Read after the run: endWork takes a prompt back as unsent only while this set is empty,
      // and 'shell' in it makes a stopped or failed run note what commands changed.
      run.toolsAsked.add(pause.tool);
      run.pause = { ...asked, id: pause.id || asked.id };
      return void answerPause(run, run.pause);
    }
    case 'status':
      return takeStatus(run, event);
    case 'final':
      letGo();
      return void finishTurn(run, event);
    case 'error':
      return fail(run, event);
    case 'done':
      void endWithoutWord(run);
  }
}

function takeStatus(run: Run, event: AgentStatusEvent): void {
  run.announce('');
  const { kind, message = FAST_MODEL_NOTICE, path, needsContext } = event;
  if (needsContext && path) run.missingFiles.add(path);
  if (kind?.toLowerCase() === 'latency_fallback') showLatencyNotice(message);
  // The event is copied, not altered. Without a path, or with one that is not there yet, it goes
  // on as it came.
  run.addStep(path && isThere(run, path) ? { ...event, fileExisted: true } : event);
}

/** What the agent calls a new file may stand here already: then it changes it. */
function isThere(run: Run, path: string): boolean {
  const fullPath = resolveActionFilePath(path, folder.peek());
  // Follow-up turns share the errand, so a file made in the first turn does not count as already
  // there when a later one touches it.
  const isOwn = run.errand.made.has(relativePath(folder.peek(), fullPath));
  return !isOwn && workspaceFiles.peek().some((file) => isSamePath(file.fullPath, fullPath));
}

function fail(run: Run, event: AgentErrorEvent): void {
  run.stopListening();
  run.pause = null;
  const raw = event.message || 'Quorvia could not complete this request.';
  const friendly = normalizeAiErrorMessage(raw);
  // Comes before the network check, so a 429 always ends here, even with an empty message. Both
  // wordings are tested, as normalizing may change the one that is recognised.
  if (event.status === 429 || [raw, friendly].some(isProviderRateLimitMessage)) {
    if (!retryWhenFree(run)) giveUpBusy(run);
    return;
  }
  // Only a run that has a request can be held for another try; others fail below.
  if (run.request && isTransientAgentNetworkEvent(event, friendly)) {
    return loseNetwork(run, friendly, event.dev_detail || event.message);
  }
  letGo();
  run.fail(friendly);
  if (event.requires_login || event.status === 401) offerSignIn(run.turn);
  showStatus(friendly);
}
