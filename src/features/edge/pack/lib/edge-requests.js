/**
 * Requests to cameras, models, webhooks and other gateways. Each ends in time, answer included, and a failure is told in
 * words that name no address: a login or a secret path may be part of it.
 */
const { setTimeout: sleep } = require('node:timers/promises');

const REASONS = {
  ERR_INVALID_URL: 'not a valid address',
  ECONNREFUSED: 'connection refused',
  ECONNRESET: 'connection closed',
  UND_ERR_SOCKET: 'connection closed',
  ENOTFOUND: 'host not found',
  EAI_AGAIN: 'host not found',
  EHOSTUNREACH: 'host not reachable',
  ENETUNREACH: 'host not reachable',
  CERT_HAS_EXPIRED: 'certificate has expired',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'certificate is not trusted',
  SELF_SIGNED_CERT_IN_CHAIN: 'certificate is not trusted',
};

/**
 * Gives `ok`, `status`, `type` and `body`: its first `most` bytes, and one more where there are more. Without `most`
 * nobody waits for a body.
 */
async function ask(address, { limitMs, most = 0, headers, ...options }) {
  const ending = new AbortController();
  const limit = setTimeout(() => ending.abort(), limitMs);
  try {
    const { url, login } = readAddress(address);
    const response = await fetch(url, {
      ...options,
      headers: { ...login, ...headers },
      signal: ending.signal,
    });
    const body = await readBody(response, most);
    return { ok: response.ok, status: response.status, type: response.headers.get('content-type'), body };
  } catch (error) {
    throw new Error(ending.signal.aborted ? 'timeout' : reasonOf(error));
  } finally {
    clearTimeout(limit);
  }
}

/** `fetch` takes no address with a login in it. */
function readAddress(address) {
  const url = new URL(address);
  if (!url.username && !url.password) return { url };
  const login = `${decode(url.username)}:${decode(url.password)}`;
  url.username = '';
  url.password = '';
  return { url, login: { Authorization: `Basic ${Buffer.from(login).toString('base64')}` } };
}

function decode(text) {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

async function readBody(response, most) {
  if (!response.body) return Buffer.alloc(0);
  if (!most) {
    response.body.cancel().catch(() => {});
    return Buffer.alloc(0);
  }
  const pieces = [];
  let length = 0;
  // Leaving the loop ends the connection: some cameras never stop sending.
  for await (const piece of response.body) {
    pieces.push(piece);
    length += piece.length;
    if (length > most) break;
  }
  return Buffer.concat(pieces).subarray(0, most + 1);
}

function reasonOf(error) {
  const code = error.cause?.code ?? error.code;
  return REASONS[code] ?? (typeof code === 'string' ? `network error (${code})` : 'network error');
}

const post = (address, body, { headers, ...options }) =>
  ask(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    limitMs: 12_000,
    ...options,
  });

const TRIES = 3;
const isRefusal = (status) => status >= 400 && status < 500 && status !== 429;

/** Tries again after a failure, unless `isFinal` says of its status that it will not get better. */
async function postWithPatience(address, body, { headers, isFinal = isRefusal }) {
  let message = '';
  for (let attempts = 1; attempts <= TRIES; attempts++) {
    if (attempts > 1) await sleep(400 * (attempts - 1));
    try {
      const { ok, status } = await post(address, body, { headers });
      if (ok) return { ok, status, attempts };
      message = `HTTP ${status}`;
      if (isFinal(status)) return { ok, status, message, attempts };
    } catch (error) {
      message = error.message;
    }
  }
  return { ok: false, message, attempts: TRIES };
}

/** An answer as JSON; undefined for anything else. */
function jsonOf({ body }) {
  try {
    return JSON.parse(body.toString('utf8'));
  } catch {
    return undefined;
  }
}

/** What a program or a service says, with `word` in place of each address. */
const hideAddresses = (text, word) => text.replace(/\b[a-z][a-z\d+.-]*:\/\/\S*/gi, word);

module.exports = { ask, hideAddresses, jsonOf, post, postWithPatience };
