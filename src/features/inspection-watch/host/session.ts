/** One session with the live service: frames go in, the model's words come out. */
import { WebSocket } from 'ws';
import { parseJson, recordOf, wordsOf } from '../../../json.ts';
import { MAX_FRAME_LENGTH, MIN_FRAME_LENGTH } from '../../inspection/limits.ts';
import { PLAYBOOKS, type Playbook } from '../../inspection/words.ts';
import { agentFor } from '../../platform/host/outgoing.ts';
import type { RoboticsErLiveWatchEvent } from '../channels.ts';

export interface LiveWatchOptions {
  /**
   * The key is added to this address as a query parameter, so the full address must not be shown
   * or logged.
   */
  readonly url: string;
  /** With "models/" before its name. */
  readonly model: string;
  readonly apiKey: string;
  readonly playbook: string;
  /** What else to look for, in the person's words. */
  readonly prompt: string;
  readonly plantName: string;
  readonly onEvent: (event: RoboticsErLiveWatchEvent) => void;
}

export interface LiveWatchSession {
  /** Gives why the frame was not sent. */
  pushFrame(dataBase64: string, mimeType: string): Refused | undefined;
  /** Ends it without another word. */
  stop(): void;
}
interface Refused {
  readonly message: string;
  readonly skipped?: true;
}

/** Between two frames, in ms. */
const MIN_FRAME_MS = 1000;
/**
 * The cut is made after the key has been replaced. The other way round, a key that lies across the
 * limit would leave its first part in the message.
 */
const MAX_ERROR_LENGTH = 400;

/**
 * 'models/m-1' becomes 'm-1'; a name without the prefix stays as it is.
 */
export const shortName = (model: string): string => model.replace(/^models\//, '');

/**
 * Connects at once and returns before the connection is open. The setup goes out on 'open', and
 * frames are taken only after the service has confirmed it, which the owner learns from the
 * 'ready' event.
 */
export function openLiveWatch(options: LiveWatchOptions): LiveWatchSession {
  const { apiKey, onEvent } = options;
  const model = shortName(options.model);
  const url = new URL(options.url);
  url.searchParams.set('key', apiKey);
  const socket = new WebSocket(url, { agent: agentFor(url) });
  let isReady = false;
  let isStopping = false;
  /** What the model has said in this turn. */
  let said = '';
  // Makes the first frame pass the check of the interval, whatever the clock says.
  let lastFrameAt = Number.NEGATIVE_INFINITY;

  // After stop() nothing is told any more, although the socket still emits its 'close' later.
  const tell = (event: RoboticsErLiveWatchEvent) => isStopping || onEvent(event);
  /** Who refuses a key likes to repeat it. */
  const fail = (reason: string) =>
    tell({ type: 'error', message: reason.replaceAll(apiKey, '…').slice(0, MAX_ERROR_LENGTH) });

  socket.on('open', () => socket.send(JSON.stringify({ setup: setupOf(options) })));
  // No 'closed' is told here, because ws emits 'close' after an error and that handler does it.
  socket.on('error', () => fail('Live API connection error.'));
  socket.on('close', (_, reason) => {
    isReady = false;
    // A reason is told as an error before the 'closed' event, so the owner knows why when the
    // session ends.
    if (reason.length) fail(String(reason));
    tell({ type: 'closed', message: 'Live API session closed.' });
  });
  socket.on('message', (data) => {
    const message = recordOf(parseJson(String(data)));
    // The confirmation is an empty object, which counts as true.
    if (message.setupComplete) {
      isReady = true;
      tell({ type: 'ready', model, message: 'Live ER 2 session ready — streaming frames.' });
    } else if (message.error) {
      const { message: text, status } = recordOf(message.error);
      // Without a message or a status the whole error is shown as JSON, such as
      // {"code":7,"details":"…"}.
      fail(wordsOf(text) || wordsOf(status) || JSON.stringify(message.error));
    } else hear(recordOf(message.serverContent));
  });

  // Gathers the pieces of a turn until one of the two end marks comes. ' Oil on' and ' the floor.'
  // are told once, as 'Oil on the floor.'.
  function hear({ modelTurn, turnComplete, generationComplete }: Readonly<Record<string, unknown>>): void {
    const { parts } = recordOf(modelTurn);
    if (Array.isArray(parts)) said += parts.map((part) => recordOf(part).text ?? '').join('');
    if (!turnComplete && !generationComplete) return;
    const text = said.trim();
    // Emptied before telling. When both end marks come for one turn, the second finds no text and
    // tells nothing.
    said = '';
    if (text) tell({ type: 'text', text, model });
  }

  return {
    pushFrame(dataBase64, mimeType) {
      // Both are needed: an open socket may not be set up yet, and one that is closing has not
      // reported it yet.
      if (!isReady || socket.readyState !== WebSocket.OPEN) return { message: 'Live session not ready.' };
      // This clock only moves forward, so a change of the system time cannot block or release
      // frames.
      const now = performance.now();
      if (now - lastFrameAt < MIN_FRAME_MS) return { message: 'Throttled to 1 FPS.', skipped: true };
      // Line breaks are removed before measuring, so the limits apply to what is really sent.
      const data = dataBase64.replace(/\s+/g, '');
      if (data.length < MIN_FRAME_LENGTH) return { message: 'Empty frame.' };
      if (data.length > MAX_FRAME_LENGTH) return { message: 'Frame too large (max ~2 MB).' };
      socket.send(JSON.stringify({ realtimeInput: { mediaChunks: [{ mimeType, data }] } }));
      // Set only for a frame that was sent. One that is refused for its size does not use up the
      // second.
      lastFrameAt = now;
      return undefined;
    },
    stop() {
      // Set before closing, so that the 'close' that follows stays silent.
      isStopping = true;
      isReady = false;
      // One that still connects has nobody to say goodbye to.
      if (socket.readyState === WebSocket.OPEN) socket.close();
      else socket.terminate();
    },
  };
}

/**
 * The model keeps its "models/" here, unlike in the events. Only text is asked for as an answer.
 */
const setupOf = (options: LiveWatchOptions) => ({
  model: options.model,
  generationConfig: { responseModalities: ['TEXT'] },
  systemInstruction: { parts: [{ text: buildSystemInstruction(options) }] },
});

const buildSystemInstruction = ({ playbook, prompt, plantName }: LiveWatchOptions): string =>
  [
    'You are QAV Dadazere-ZI Live Watch.',
    `Plant/site: ${plantName || 'the site'}.`,
    focusOf(playbook),
    prompt && `Operator note: ${prompt}`,
    'You receive live JPEG camera frames (~1 per second).',
    'Respond briefly (1-3 sentences) with safety assessment.',
    'Always state one of: compliant, watch, or hazard.',
    'Begin with that word and a colon.',
    'Do not emit motor commands, joint angles, or robot SDK calls.',
  ]
    .filter(Boolean)
    .join(' ');

/**
 * Case does not matter, and an unknown word gets the focus of 'safety'. Object.hasOwn keeps
 * inherited names such as 'constructor' from being taken for a playbook.
 */
function focusOf(playbook: string): string {
  const word = playbook.toLowerCase();
  return PLAYBOOKS[Object.hasOwn(PLAYBOOKS, word) ? (word as Playbook) : 'safety'].focus;
}
