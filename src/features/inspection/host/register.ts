/** Asks the platform's models about pictures and goals, with the person's own key where one is stored. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, type JsonObject, recordOf, wordsOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { DEFAULT_SERVER, DEFAULT_TIMEOUT, sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { type BackendRequestError, isTimeoutLikeError } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import { type Reports, reportTimeout } from '../../telemetry/host/reports.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { withReadableSafety } from '../analysis.ts';
import { inspectionChannels, type RoboticsErAnalyzeRequest, type SentFrame } from '../channels.ts';
import { MAX_FRAME_LENGTH, MAX_FRAMES, MIN_FRAME_LENGTH, MIN_GOAL_LENGTH } from '../limits.ts';
import { cutPlantName } from '../words.ts';

/**
 * Each service is narrowed to the methods called below, so a caller has to supply no more than
 * those.
 */
interface InspectionHost {
  readonly bridge: Bridge;
  readonly config: Pick<Config, 'endpoints'>;
  readonly platform: Pick<PlatformClient, 'postJson' | 'getJson'>;
  readonly secrets: Pick<Secrets, 'get'>;
  readonly telemetry: Pick<Telemetry, 'track'>;
  readonly reports: Pick<Reports, 'reportError'>;
}

/**
 * Ties the three inspection channels to the platform. The two that ask a model check their input
 * first, then read the key, and share askModel for sending, refusals and the shape of the answer.
 * The dashboard goes straight through getJson, without a key.
 */
export function registerInspection(host: InspectionHost): void {
  const { bridge, config, platform, telemetry } = host;
  // Read anew for each request, so a key that is stored or changed counts from the next one on.
  // Blanks alone come out as '', which means no key everywhere below.
  const ownKey = async () => (await host.secrets.get('robotics.er.gemini_api_key')).trim();

  /** Gives its record, and what comes with it. An answer without one has not looked at anything. */
  async function askModel(url: string, question: JsonObject, key: string, words: Words, signal: AbortSignal) {
    // With an empty key the spread adds nothing, so the field is absent rather than empty.
    const body = { ...question, ...(key && { gemini_api_key: key }) };
    // Who refuses a key likes to repeat it.
    const withoutKey = (text: string) => (key ? text.replaceAll(key, '…') : text);
    // The failure goes two ways, into a report and to the person, and both texts lose the key
    // first. The report gets a new Error because the caught one still has the unchanged message.
    // With no key the text must stay as it is: replaceAll with an empty search would put '…'
    // between all characters.
    const reply = await platform.postJson(url, body, signal).catch((error: BackendRequestError) => {
      reportTimeout(host.reports, new Error(withoutKey(error.message)), words.channel);
      throw new Refusal(withoutKey(whyNoAnswer(error, words.failed)));
    });
    // The key is taken out of the reply's JSON text as a whole, so it is also found in nested
    // fields and in raw_text.
    const answer = recordOf(JSON.parse(withoutKey(JSON.stringify(reply))));
    // Just an explicit false refuses; an answer without either flag goes on. { success: false,
    // error: 'No credit left' } is told as 'No credit left', a bare { ok: false } in
    // words.refused.
    if (answer.ok === false || answer.success === false) {
      throw new Refusal(wordsOf(answer.message) || wordsOf(answer.error) || words.refused);
    }
    const record = answer[words.record];
    if (!isJsonObject(record)) throw new Refusal(words.empty);
    const about = {
      model: wordsOf(answer.model),
      raw_text: wordsOf(answer.raw_text),
      key_source: wordsOf(answer.key_source) || (key ? 'user' : 'platform'),
    };
    // Results and plans both pass here, so their safety has one form: hazards given as 'Oil' leave
    // as ['Oil'].
    return { record: withReadableSafety(record), about };
  }

  bridge.handle(inspectionChannels.roboticsErAnalyze, async (request, _, signal) => {
    const frames = framesOf(request);
    const key = await ownKey();
    // Sizes and flags are counted here, not the pictures, the prompt or the key. image_chars are
    // base64 characters, not bytes. Nothing waits for it, so the answer is not held up.
    void telemetry.track('robotics_er.analyze', {
      playbook: request.playbook || 'gauges',
      image_chars: frames.reduce((sum, { image_base64 }) => sum + image_base64.length, 0),
      frame_count: frames.length,
      byok: key !== '',
    });
    // framesOf gives at least one frame, so frames[0] exists. The list is added from two frames
    // on, and then repeats the first.
    const question = {
      ...frames[0],
      playbook: wordsOf(request.playbook) || 'gauges',
      prompt: wordsOf(request.prompt),
      plant_name: cutPlantName(request.plant_name),
      ...(frames.length > 1 && { images: frames }),
    };
    const { record, about } = await askModel(
      config.endpoints.roboticsAnalyze,
      question,
      key,
      ANALYZE,
      signal,
    );
    return { result: record, ...about };
  });

  bridge.handle(inspectionChannels.roboticsErTaskPlan, async (request, _, signal) => {
    const goal = wordsOf(request.goal);
    // Measured without the blanks around it: ' abc ' has 3 characters and is refused, as 4 are
    // needed.
    if (goal.length < MIN_GOAL_LENGTH) throw new Refusal('Describe the task goal first.');
    // The picture is optional here, so it skips framesOf: a missing or very short one is no reason
    // to refuse, only one that is too long.
    const scene = frameOf(request);
    if (scene.image_base64.length > MAX_FRAME_LENGTH) {
      throw new Refusal('Optional scene image is too large (under ~2 MB).');
    }
    // Anything but an object is sent as null instead of refusing the plan.
    const context = isJsonObject(request.inspection_context) ? request.inspection_context : null;
    const key = await ownKey();
    void telemetry.track('robotics_er.task_plan', {
      goal_chars: goal.length,
      has_image: scene.image_base64 !== '',
      has_inspection: context !== null,
      byok: key !== '',
    });
    // Without picture data the whole scene is left out, else its default 'image/jpeg' would travel
    // alone.
    const question = {
      goal,
      plant_name: cutPlantName(request.plant_name),
      inspection_context: context,
      ...(scene.image_base64 && scene),
    };
    const { record, about } = await askModel(config.endpoints.roboticsTaskPlan, question, key, PLAN, signal);
    return { plan: record, ...about };
  });

  bridge.handle(
    inspectionChannels.roboticsErKpiDashboard,
    async () => {
      const answer = recordOf(await platform.getJson(config.endpoints.roboticsKpiDashboard));
      if (answer.ok === false) throw new Refusal(wordsOf(answer.message) || 'KPI dashboard unavailable.');
      // An answer without a dashboard is no failure: the page gets null.
      return { dashboard: isJsonObject(answer.dashboard) ? answer.dashboard : null };
    },
    'Could not load KPI dashboard.',
  );
}

/**
 * The order matters: words in the payload win over the status, so a 429 that explains itself is
 * told in its own words. The payload only decides that there are words; the text comes from
 * message. The caller still has to take the key out of what this returns.
 */
function whyNoAnswer({ message, payload, status, devDetail }: BackendRequestError, fallback: string): string {
  const hasWords = payload && (payload.message || payload.error || payload.errors);
  if (hasWords) return sanitizeUserFacingMessage(message, { fallback });
  if (isTimeoutLikeError(message)) return DEFAULT_TIMEOUT;
  if (status === 413) return 'The pictures are too large for the platform. Use fewer or smaller ones.';
  if (status === 429) return 'Too many requests right now. Try again in a moment.';
  return devDetail ? 'The platform cannot be reached. Check your connection and try again.' : DEFAULT_SERVER;
}

/** What a person reads when the platform says no more itself. */
interface Words {
  readonly channel: string;
  /** Under which name the answer holds it. */
  readonly record: 'result' | 'plan';
  /**
   * For an answer that came, but whose record is absent or no object.
   */
  readonly empty: string;
  /**
   * For an answer that says no without giving a reason.
   */
  readonly refused: string;
  /**
   * The fallback for a request that failed, handed to sanitizeUserFacingMessage.
   */
  readonly failed: string;
}
const ANALYZE: Words = {
  channel: inspectionChannels.roboticsErAnalyze.name,
  record: 'result',
  empty: 'The platform has answered without a result. Analyze again.',
  refused: 'Analyze failed.',
  failed: 'Dadazere-ZI analyze failed.',
};
const PLAN: Words = {
  channel: inspectionChannels.roboticsErTaskPlan.name,
  record: 'plan',
  empty: 'The platform has answered without a plan. Try again.',
  refused: 'Task planning failed.',
  failed: 'Dadazere-ZI task planning failed.',
};

/** The pictures of a request, at least one; a list counts before the picture beside it. */
function framesOf(request: RoboticsErAnalyzeRequest): readonly SentFrame[] {
  // Lengths are measured after frameOf has removed white space. Pictures that are too short drop
  // out without a word.
  const pick = (given: readonly unknown[]) =>
    given.map(frameOf).filter(({ image_base64 }) => image_base64.length >= MIN_FRAME_LENGTH);
  // Cut to four before the short ones are dropped, so a fifth picture does not move up into a free
  // place.
  const images = pick(Array.isArray(request.images) ? request.images.slice(0, MAX_FRAMES) : []);
  const frames = images.length ? images : pick([request]);
  if (frames.length === 0) throw new Refusal('Image data is required.');
  // One picture over the limit refuses them all; none is left out quietly.
  if (frames.every(({ image_base64 }) => image_base64.length <= MAX_FRAME_LENGTH)) return frames;
  if (images.length) throw new Refusal('One image is too large. Use frames under ~2 MB each.');
  throw new Refusal('Image is too large. Use a smaller frame (under ~2 MB).');
}

/**
 * Takes either of two names for each field. Line breaks inside the base64 are removed, and a
 * picture without a type counts as JPEG. Without data image_base64 is '', which callers test for.
 */
function frameOf(given: unknown): SentFrame {
  const { image_base64, data_base64, image_mime_type, mime_type } = recordOf(given);
  return {
    image_base64: wordsOf(image_base64 || data_base64).replace(/\s+/g, ''),
    image_mime_type: wordsOf(image_mime_type || mime_type) || 'image/jpeg',
  };
}
