/** A live session: the host sends frames of the camera to a model, and tells what the model says of them. */
import { push, request } from '../../bridge/channel.ts';
import type { SentFrame } from '../inspection/channels.ts';

export type RoboticsErLiveWatchEvent =
  | { readonly type: 'ready'; readonly model: string; readonly message: string }
  /** All that the model has said in one turn. */
  | { readonly type: 'text'; readonly model: string; readonly text: string }
  /** The session may go on. */
  | { readonly type: 'error'; readonly message: string }
  | { readonly type: 'closed'; readonly message: string };

/** Nothing runs, or another window has started a session of its own. */
export const NO_SESSION = 'No active Live Watch session.';

const inOrder = { lane: 'live-watch' };

export const watchChannels = {
  /** Ends a session that runs. Refused with `needsByok` where the person has stored no key of their own. */
  roboticsErLiveWatchStart: request<
    { readonly playbook?: string; readonly prompt?: string; readonly plant_name?: string },
    { readonly model: string; readonly key_source: 'user'; readonly needsByok?: true }
  >('ide:dadazere-zi-live-watch-start', 'or empty', inOrder),
  /** Plain base64. What comes sooner than a second after the last frame is `skipped`. */
  roboticsErLiveWatchPushFrame: request<
    Partial<SentFrame> & { readonly dataBase64?: string; readonly mimeType?: string },
    { readonly skipped?: true }
  >('ide:dadazere-zi-live-watch-push-frame', 'or empty', inOrder),
  roboticsErLiveWatchStop: request('ide:dadazere-zi-live-watch-stop', 'nothing', inOrder),
  onRoboticsErLiveWatchEvent: push<RoboticsErLiveWatchEvent>('ide:dadazere-zi-live-watch-event', 'as is'),
};
