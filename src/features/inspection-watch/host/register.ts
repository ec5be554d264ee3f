/** Holds the one live session of all windows. Only the window that started it hears of it and can feed or end it. */
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { wordsOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { cutPlantName } from '../../inspection/words.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { NO_SESSION, watchChannels } from '../channels.ts';
import type { LiveWatchSession } from './session.ts';

interface WatchHost {
  readonly bridge: Bridge;
  readonly config: Pick<Config, 'liveWatch'>;
  readonly secrets: Pick<Secrets, 'get'>;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

const NO_KEY = 'Live ER 2 Watch requires your Gemini API key (save under Dadazere-ZI BYOK).';

/**
 * All three handlers work on `active`. A start claims it, and frames, stops and closing windows
 * are compared with its owner, so one window cannot touch the session of another.
 */
export function registerWatch({ bridge, config, secrets, telemetry }: WatchHost): void {
  /** From the moment when it is asked for. */
  let active: { readonly owner: PageWindow; session?: LiveWatchSession } | undefined;

  // Before the session exists this only drops the claim, which the waiting start notices after its
  // await.
  function end(): void {
    active?.session?.stop();
    active = undefined;
  }
  const endOf = (window: PageWindow) => active?.owner === window && end();

  bridge.onOpened((window) => window.onClosed(() => endOf(window)));

  bridge.handle(
    watchChannels.roboticsErLiveWatchStart,
    async (request, owner) => {
      // Ends whatever runs, whoever owns it. The former owner gets no event of it.
      end();
      const mine: typeof active = { owner };
      // Claimed before the first await. If window B starts while A still waits for its key,
      // `active` is B's object when A goes on, and A is refused instead of opening a second
      // connection.
      active = mine;
      const [apiKey, { openLiveWatch, shortName }] = await Promise.all([
        secrets.get('robotics.er.gemini_api_key'),
        import('./session.ts'),
      ]);
      if (active !== mine) throw new Refusal('Live Watch was stopped.');
      if (!apiKey.trim()) {
        // Gives the claim back, as no session will follow it.
        end();
        throw new Refusal(NO_KEY, { needsByok: true });
      }
      const { url, model } = config.liveWatch;
      // Nothing is awaited since the claim was checked, so it still holds here.
      mine.session = openLiveWatch({
        url,
        model,
        apiKey: apiKey.trim(),
        playbook: wordsOf(request.playbook) || 'gauges',
        prompt: wordsOf(request.prompt),
        plantName: cutPlantName(request.plant_name),
        onEvent: (event) => bridge.push(owner, watchChannels.onRoboticsErLiveWatchEvent, event),
      });
      void telemetry.track('robotics_er.live_watch_start', {
        playbook: request.playbook || 'gauges',
        byok: true,
      });
      return { model: shortName(model), key_source: 'user' };
    },
    'Could not start Live ER 2 Watch.',
  );

  bridge.handle(watchChannels.roboticsErLiveWatchPushFrame, (frame, owner) => {
    // Another window is refused here, and so is the owner while its start is still waiting.
    const session = active?.owner === owner ? active.session : undefined;
    if (!session) throw new Refusal(NO_SESSION);
    const refused = session.pushFrame(
      wordsOf(frame.dataBase64 || frame.image_base64),
      wordsOf(frame.mimeType || frame.image_mime_type) || 'image/jpeg',
    );
    // `skipped` lets the page tell a frame that came too soon from a real failure.
    if (refused) throw new Refusal(refused.message, refused.skipped && { skipped: true });
    return {};
  });

  bridge.handle(watchChannels.roboticsErLiveWatchStop, (_, owner) => {
    // From a window that owns nothing this changes nothing, and it is still answered as a success.
    endOf(owner);
    return {};
  });
}
