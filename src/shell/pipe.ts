/**
 * The pipe over which the browser engine is driven: requests one way, answers and events the other, each a
 * line of JSON that ends with a zero byte. Nothing but this process can reach it.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { openCalls } from '../calls.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export interface Pipe {
  /** Asks the engine itself, or one page when `session` is given. */
  send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]['paramsType'][0],
    session?: string,
  ): Promise<Commands[M]['returnType']>;
  on<E extends keyof Events>(event: E, run: (params: Events[E][0], session?: string) => void): void;
}

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
}

export function openPipe(toEngine: Writable, fromEngine: Readable): Pipe {
  const calls = openCalls();
  const listeners = new Map<string, ((params: never, session?: string) => void)[]>();
  let rest: Buffer[] = [];

  const take = (message: Message) => {
    if (message.id === undefined) {
      for (const run of listeners.get(message.method ?? '') ?? []) {
        run(message.params as never, message.sessionId);
      }
      return;
    }
    if (message.error) calls.fail(message.id, new Error(message.error.message));
    else calls.answer(message.id, message.result);
  };

  fromEngine.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...rest, chunk.subarray(start, end)]).toString();
      rest = [];
      start = end + 1;
      take(JSON.parse(text) as Message);
    }
    if (start < chunk.length) rest.push(chunk.subarray(start));
  });
  const ended = () => new Error('The browser engine has ended.');
  fromEngine.on('close', () => calls.failAll(ended()));
  // The end of the engine is told by the stream above; a request that comes too late fails there too.
  toEngine.on('error', () => {});

  return {
    async send(method, params, session) {
      if (fromEngine.destroyed) throw ended();
      return calls.ask((id) =>
        toEngine.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`),
      );
    },
    on(event, run) {
      listeners.set(event, [...(listeners.get(event) ?? []), run as (params: never) => void]);
    },
  };
}
