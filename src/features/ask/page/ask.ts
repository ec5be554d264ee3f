/**
 * A question to the AI in one line, asked where its answer will stand, from its first letter to the answer: the state
 * behind an `AskBar`.
 */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { PromptRequest } from '../../agent/protocol.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { showStatus } from '../../status/page/status.ts';

export type Ask = ReturnType<typeof createAsk>;

export function createAsk(title: string, text = '') {
  const calledOff = new AbortController();
  const ask = {
    /** What the person asks for. */
    text: signal(text),
    /** How far it has come. */
    title: signal(title),
    /** Why there is no answer; stays until the next try. */
    problem: signal(''),
    isBusy: signal(false),

    /**
     * Undefined when it failed, which the bar then says, and when nobody waits any more. The bar stays busy with an
     * answer until it is `ready` with it, or fails after all.
     */
    async answer(request: PromptRequest, failed: string): Promise<string | undefined> {
      ask.isBusy.value = true;
      ask.problem.value = '';
      ask.title.value = 'Generating…';
      let title = 'Failed — try again';
      const answer = await desktopIDE.aiPrompt(request, calledOff.signal).catch((error: Error) => {
        title = 'Failed';
        return { ok: false as const, message: error.message };
      });
      if (calledOff.signal.aborted) return undefined;
      if (answer.ok) return answer.text;
      const problem = sanitizeUserFacingMessage(answer.message, { fallback: failed });
      ask.fail(title, problem);
      return undefined;
    },

    ready(title: string): void {
      ask.isBusy.value = false;
      ask.title.value = title;
    },

    fail(title: string, problem: string): void {
      ask.ready(title);
      ask.problem.value = problem;
      showStatus(problem);
    },

    /** Nobody waits for an answer any more. */
    end: () => calledOff.abort(),
  };
  return ask;
}
