/** What the local platform sends back, in a form that also travels as JSON from a test in another process. */
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';

/** One event of a stream, sent as it stands. */
export interface StreamEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}

export type Step =
  | StreamEvent
  /** Nothing comes for so many ms. */
  | { readonly pause: number }
  /** Text as it stands, for what is no proper event. */
  | { readonly raw: string }
  /** An event that arrives in pieces of so many bytes, also cut inside a letter. */
  | { readonly split: StreamEvent; readonly bytes: number }
  /** The stream ends here, but not as it should: it stays open, or the connection breaks. */
  | { readonly end: 'silent' | 'broken' };

export interface Answer {
  /** Default: 200. */
  readonly status?: number;
  /** Default: the type of an event stream. */
  readonly type?: string;
  /** How long the answer takes to begin, in ms. */
  readonly delay?: number;
  /** It begins no sooner than that. Only from a test in the platform's own process. */
  readonly until?: Promise<unknown>;
  readonly steps: readonly Step[];
}

export const stream = (...steps: Step[]): Answer => ({ steps });

export const json = (value: unknown, status = 200): Answer => ({
  status,
  type: 'application/json',
  steps: [{ raw: JSON.stringify(value) }],
});

export const html = (text: string): Answer => ({ type: 'text/html; charset=utf-8', steps: [{ raw: text }] });

/** An answer that comes once a test lets it: what somebody does meanwhile may take as long as it likes. */
export function held(answer: Answer) {
  let release = () => {};
  const until = new Promise<void>((resolve) => (release = resolve));
  return { ...answer, until, release };
}

export async function send(response: ServerResponse, answer: Answer): Promise<void> {
  const { status = 200, type = 'text/event-stream', delay = 0, until, steps } = answer;
  if (delay) await wait(delay);
  await until;
  response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' });
  response.flushHeaders();
  for (const step of steps) {
    if (response.destroyed) return;
    if ('type' in step) response.write(frame(step));
    else if ('pause' in step) await wait(step.pause);
    else if ('raw' in step) response.write(step.raw);
    else if ('split' in step) await sendPieces(response, Buffer.from(frame(step.split)), step.bytes);
    else if (step.end === 'silent') return;
    else {
      // What was written before has to leave first.
      await wait(20);
      return void response.destroy();
    }
  }
  response.end();
}

const frame = (event: StreamEvent): string => `data: ${JSON.stringify(event)}\n\n`;

async function sendPieces(response: ServerResponse, bytes: Buffer, size: number): Promise<void> {
  for (let start = 0; start < bytes.length; start += size) {
    response.write(bytes.subarray(start, start + size));
    // Pieces written at once would arrive as one.
    await wait(5);
  }
}

/** Where prompts arrive, and what came of a command. */
export const TURN = 'sorvik/ai-chat-stream';
export const AFTER_COMMAND = 'sorvik/ai-chat-terminal-resume';

/** The agent's last word, with the changes that it proposes. */
export const final = (text: string, ...actions: readonly StreamEvent[]): StreamEvent => ({
  type: 'final',
  actions: [...actions, { type: 'chat', text }],
  response_text: text,
  agent_mode: actions.length ? 'tool' : 'chat',
});

/** The agent pauses until a person has allowed a command, and hears what came of it. */
export const asksToRun = (command: string, ...pending_actions: StreamEvent[]): Step[] => [
  { type: 'terminal_request', terminal_id: 'term_1', command, pending_actions },
  { type: 'awaiting_terminal', terminal_id: 'term_1' },
];
