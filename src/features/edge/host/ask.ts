/** Asks a gateway, in time and in JSON. */
import { type JsonObject, parseJson, recordOf, wordsOf } from '../../../json.ts';
import { OWN_GATEWAY, type RoboticsErGatewayPoll } from '../edge.ts';

interface Reply {
  /** It has agreed, in JSON. */
  readonly ok: boolean;
  /** 0 when no answer came. */
  readonly status: number;
  /** Null when it is none. */
  readonly data: JsonObject | null;
  /** Why there is no data. */
  readonly message: string;
}

/**
 * Failures of the request itself come back as a Reply instead of a rejection, so callers branch on
 * `ok`, `status` and `data`. Passing `posted`, even an empty object, turns the GET into a POST
 * with a JSON body.
 */
export async function ask(url: string, limitMs: number, posted?: JsonObject): Promise<Reply> {
  const none = { ok: false, status: 0, data: null };
  const address = URL.canParse(url) ? new URL(url) : undefined;
  if (address?.protocol !== 'http:') return { ...none, message: 'Not an http:// address' };
  try {
    const response = await fetch(address, {
      signal: AbortSignal.timeout(limitMs),
      ...(posted && {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(posted),
      }),
    });
    const { ok, status } = response;
    const data = parseJson(await response.text());
    // The status is kept here, so a caller can tell a gateway that answered with something other
    // than JSON from one that did not answer at all, which has status 0.
    if (data === undefined) return { ...none, status, message: 'Invalid JSON' };
    // An error status with a JSON body still hands over its data. The message stays empty then,
    // and callers look for the reason in `data.message`.
    return { ok, status, data: recordOf(data), message: '' };
  } catch (error) {
    // When a connection fails, fetch throws a general error and puts the specific reason in
    // `cause`, so that one is preferred.
    const { name, cause, message } = error as Error & { cause?: Error };
    return {
      ...none,
      message: name === 'TimeoutError' ? 'timeout' : cause?.message || message || 'unreachable',
    };
  }
}

const LIMIT_MS = 4_000;

/** One row of a fleet; never fails. */
async function pollRoboticsErGateway(baseUrl: string): Promise<RoboticsErGatewayPoll> {
  const url = baseUrl.trim().replace(/\/$/, '');
  const { ok, status, data, message } = url
    ? await ask(`${url}/api/health`, LIMIT_MS)
    : { ok: false, status: 0, data: null, message: 'Empty gateway URL' };
  // These run only after a good health answer, so a dead gateway costs one limit of 4 seconds, not
  // three.
  const more = async (path: string) => (ok ? (await ask(url + path, LIMIT_MS)).data : null);
  const fleet = await more('/api/fleet');
  const kpi = (await more('/api/kpi'))?.kpi;
  return {
    url,
    ok,
    status,
    message: ok ? '' : message || wordsOf(data?.message) || `HTTP ${status}`,
    health: data,
    fleet,
    kpi: kpi ? recordOf(kpi) : null,
    deploy_version: data?.deploy_version ?? null,
    gateway_id: data?.gateway_id ?? null,
    uptime_sec: data?.uptime_sec ?? null,
    camera_count: recordOf(data?.cameraWatch).cameraCount ?? null,
  };
}

const MOST_GATEWAYS = 24;

/** One after another: a plant's network is small. */
export async function pollFleet(given: unknown, signal: AbortSignal): Promise<RoboticsErGatewayPoll[]> {
  // Blank entries are dropped before the cut, so they don't use up the 24 places. Anything but an
  // array counts as an empty list, which leads to the own gateway.
  const listed = (Array.isArray(given) ? given : [])
    .map((one) => (typeof one === 'string' ? one : wordsOf(recordOf(one).url)).trim())
    .filter(Boolean)
    .slice(0, MOST_GATEWAYS);
  const rows: RoboticsErGatewayPoll[] = [];
  for (const url of listed.length ? listed : [OWN_GATEWAY]) {
    // Checked between gateways only: a poll under way finishes first, then the throw discards the
    // rows gathered so far.
    signal.throwIfAborted();
    rows.push(await pollRoboticsErGateway(url));
  }
  return rows;
}
