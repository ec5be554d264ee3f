/**
 * A stand-in for the platform backend, to develop and test against.
 *
 * It records every request. A test says with `script` what the next request to an address gets; without a
 * script each address answers as a friendly platform would. `remote.ts` does the same from another process.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Account, accountOf, page, readProfile, signInPage, tokenOf } from './accounts.ts';
import { createAgent } from './agent.ts';
import { type Answer, json, type StreamEvent, send, stream } from './answers.ts';
import { answerFromFigures, type MisQuestion } from './figures.ts';
import { analyze, createPlantFigures, planTasks } from './inspection.ts';
import { writeSnippet } from './snippets.ts';
import { fileOfWebsite, sessionCookie } from './website.ts';

/**
 * Added before the answer is given; `cancelled` is the one field that is set again afterwards.
 */
export interface RecordedRequest {
  readonly method: string;
  /** Without the leading slash and the query, like "sorvik/ai-chat-stream". */
  readonly path: string;
  /**
   * Where a name comes twice in the query, the last value stays.
   */
  readonly query: Readonly<Record<string, string>>;
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  /** Parsed where it is JSON, else the text. */
  readonly body: unknown;
  /** The application hung up before the answer was complete. */
  cancelled: boolean;
}

export interface Platform {
  readonly url: string;
  /** Sets what the next requests to this path get, one answer each. */
  script(path: string, ...answers: Answer[]): void;
  /** What came in so far, oldest first; with a path, only what came there. */
  requests(path?: string): RecordedRequest[];
  /** Forgets scripts and records. */
  reset(): void;
  close(): Promise<void>;
}

/** Without a port the system chooses a free one. */
export async function startPlatform({ port = 0 }: { port?: number } = {}): Promise<Platform> {
  // A queue for each path: `script` adds at the end and each request takes one from the front.
  let scripts = new Map<string, Answer[]>();
  let records: RecordedRequest[] = [];
  // Made once for each platform and untouched by `reset`, so plant figures and sign-ins that wait
  // for a poll outlive it.
  const answerByItself = createDefaultAnswers();

  // Used in two ways: handed to the caller in this process, and driven by `answerTest` for callers
  // in another.
  const control = {
    script: (path: string, ...answers: Answer[]) => {
      // Adds to what is still waiting, so two calls with one answer each work like one call with
      // both.
      scripts.set(path, [...(scripts.get(path) ?? []), ...answers]);
    },
    // The list is a copy but its records are not: `cancelled` can still change in one that a test
    // holds.
    requests: (path?: string) => records.filter((record) => path === undefined || record.path === path),
    reset: () => {
      scripts = new Map();
      records = [];
    },
  };

  // Answers in a fixed order of precedence: test controls, then a script, then a file of the
  // website, then the default for the path.
  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // `request.url` holds path and query alone, and `URL` needs a base to parse them; the host
    // given here is not used.
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost');
    const path = pathname.slice(1);
    const body = await readBody(request);
    // Handled before recording, so that controlling the platform leaves no trace in what a test
    // counts.
    if (path.startsWith('test/')) {
      return send(response, answerTest(path, body));
    }
    const record: RecordedRequest = {
      method: request.method ?? 'GET',
      path,
      query: Object.fromEntries(searchParams),
      headers: Object.fromEntries(
        Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
      ),
      body,
      cancelled: false,
    };
    // Recorded before the answer starts, so a test can see the request while its answer is still
    // streaming.
    records.push(record);
    // `close` comes after a complete answer as well as after a hang-up; only in the first case has
    // everything been written.
    response.on('close', () => {
      record.cancelled = !response.writableFinished;
    });
    // An empty queue gives undefined, just like a path that was never scripted, and the request
    // goes on to the other answers. A script also wins over a file of the website.
    const scripted = scripts.get(path)?.shift();
    const file = scripted ? undefined : fileOfWebsite(record);
    if (file) return void response.writeHead(200, { 'Content-Type': file.type }).end(file.content);
    const answer = scripted ?? answerByItself(record);
    // Only default answers redirect. Status 303 makes the browser follow a posted form with a GET.
    if ('redirect' in answer) {
      const { redirect: Location, cookie } = answer;
      response.writeHead(303, { Location, ...(cookie && { 'Set-Cookie': cookie }) }).end();
    } else await send(response, answer);
  }

  // The other end of `remotePlatform`. An action that isn't known here changes nothing and is
  // still answered with `ok`.
  function answerTest(path: string, body: unknown): Answer {
    if (path === 'test/requests') return json(control.requests());
    if (path === 'test/reset') control.reset();
    if (path === 'test/script') {
      const { path: target, answers } = body as { path: string; answers: Answer[] };
      control.script(target, ...answers);
    }
    return json({ ok: true });
  }

  const server = createServer((request, response) => {
    // `respond` is async, so its failure must be caught here or it would be an unhandled
    // rejection. Part of the answer may already be out, so the connection is cut instead of
    // sending an error status.
    respond(request, response).catch((error) => {
      console.error('The local platform failed:', error);
      response.destroy();
    });
  });
  // A port that is taken is reported by the `error` event, not by an exception from `listen`; the
  // rejection carries it to whoever called `startPlatform`.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });

  return {
    ...control,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise((resolve) => {
        // `close` stops new connections but waits for open ones, and a stream or a kept-alive
        // connection could hold it up for long. Cutting them right after lets the promise resolve.
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

type DefaultAnswer = Answer | { readonly redirect: string; readonly cookie?: string };

/** What each address answers when no test has its say. */
function createDefaultAnswers(): (request: RecordedRequest) => DefaultAnswer {
  const agent = createAgent();
  const figures = createPlantFigures();
  /** Accounts that signed in for an application that asks by its own state, until it has asked. */
  const waiting = new Map<string, Account>();

  const resume = ({ body }: RecordedRequest) => stream(...agent.resume(body as object));
  // For addresses that answer in one piece: the agent's last event holds the actions and the text,
  // and the ones before it are dropped.
  const plan = ({ body }: RecordedRequest) => {
    const last = agent.answerPrompt(body as object).at(-1)!;
    return { actions: (last.actions ?? []) as StreamEvent[], text: String(last.response_text ?? '') };
  };

  // Keyed by path without the leading slash. The empty key is the root, which a GET reaches only
  // where `fileOfWebsite` found no built page.
  const answers: Readonly<Record<string, (request: RecordedRequest) => DefaultAnswer>> = {
    '': () => page('Your account', '<p>You are on the local platform.</p>'),
    docs: () => page('Documentation', '<p>The local platform has none.</p>'),

    // Without a POST it shows the form; the form posts back to the same address, and the cookie
    // set then is what `website.ts` reads.
    individual_user: (request) =>
      request.method === 'POST' ? { redirect: '/', cookie: sessionCookie(signedIn(request)) } : signInPage(),

    'desktop-ide/auth/web-start': (request) => {
      if (request.method !== 'POST') return signInPage();
      const { cb = 'kuv-ide://auth', state } = request.query;
      if (!/^(http:\/\/127\.0\.0\.1:\d+\/|kuv-ide:\/\/auth$)/.test(cb)) return json({ ok: false }, 400);
      // `state` goes back only if it came, for the application to match the answer to its
      // question.
      const back = new URLSearchParams({ token: tokenOf(signedIn(request)), ...(state && { state }) });
      return { redirect: `${cb}?${back}` };
    },
    'desktop-ide/auth/bridge': (request) => {
      if (request.method !== 'POST') return signInPage();
      // The poll looks under the same state. A second sign-in with that state before the poll
      // replaces the first.
      waiting.set(request.query.state ?? '', signedIn(request));
      return page('Signed in', '<p>You can return to the application.</p>');
    },
    'desktop-ide/auth/poll': ({ query }) => {
      const account = waiting.get(query.state ?? '');
      if (!account) return json({ authenticated: false });
      // A sign-in is handed out once; the next poll with this state hears `authenticated: false`
      // again.
      waiting.delete(query.state ?? '');
      return json({
        authenticated: true,
        user_uuid: account.uuid,
        user_name: account.name,
        user_email: account.email,
        desktop_token: tokenOf(account),
      });
    },
    'api/user-profile': ({ headers }) => readProfile(headers),

    'api/ide/diagnostics': () =>
      json({ ok: true, gcp_api: { configured: true, reachable: true, message: '' } }),
    'api/sentry/test': ({ body }) =>
      json({ ok: true, event_id: 'local', mode: (body as { mode?: string }).mode }),
    'download/manifest.json': () => json({ version: '0.0.0', downloads: {} }),

    'sorvik/ai-chat-stream': ({ body }) => stream(...agent.answerPrompt(body as object)),
    'sorvik/ai-chat-resume': resume,
    'sorvik/ai-chat-terminal-resume': resume,
    'sorvik/ai-chat-serial-resume': resume,
    'sorvik/ai-chat-mcp-resume': resume,
    'sorvik/ai-chat': (request) => {
      const { actions, text } = plan(request);
      return json({ success: true, actions, reply: text, agent_mode: 'chat' });
    },
    'sorvik/enterprise/mis/chat': ({ body }) =>
      json({ success: true, text: answerFromFigures(body as MisQuestion) }),
    'sorvik/generate': ({ body }) => json({ success: true, ...generate(body as GenerateRequest) }),
    'sorvik/generate-stream': ({ body }) => {
      // The whole code goes out as a single chunk and again as `full_code` in the closing event,
      // so a client may use either.
      const { code } = generate(body as GenerateRequest);
      return stream(
        { type: 'chunk', content: code },
        { type: 'complete', actions: [], agent_mode: 'chat', voice_summary: '', full_code: code },
      );
    },
    'sorvik/composer-agent/plan': (request) => {
      const { actions, text } = plan(request);
      return json({ success: true, composer_cache_id: 'local', warnings: [], actions, summary: text });
    },
    'sorvik/rag/embed': ({ body }) => json({ embeddings: (body as { texts: string[] }).texts.map(embed) }),
    'sorvik/dadazere-zi/analyze': ({ body }) => json(analyze(body as Parameters<typeof analyze>[0])),
    'sorvik/dadazere-zi/task-plan': ({ body }) => json(planTasks(body as Parameters<typeof planTasks>[0])),
    'sorvik/dadazere-zi/kpi-ingest': ({ body }) => {
      figures.take(body as Parameters<typeof figures.take>[0]);
      return json({ ok: true });
    },
    'sorvik/dadazere-zi/kpi-dashboard': () => json({ ok: true, dashboard: { widgets: figures.widgets() } }),
  };

  return (request) => {
    const known = answers[request.path];
    if (known) return known(request);
    // Telemetry, reports and the like want only to be taken.
    return request.method === 'POST' ? json({ ok: true }) : json({ ok: false, message: 'Not found' }, 404);
  };
}

interface GenerateRequest {
  readonly prompt?: string;
  readonly commit_message?: boolean;
}

/**
 * `message` and `code` are both present in each case, one of them empty. A prompt that
 * `writeSnippet` doesn't know becomes a comment with its first line, cut to 80 characters, so that
 * a long prompt can't spill out of the comment.
 */
function generate({ prompt = '', commit_message }: GenerateRequest): { message: string; code: string } {
  if (commit_message) return { message: 'Update files', code: '' };
  return {
    message: '',
    code:
      writeSnippet(prompt) ?? `// The local platform writes no code: ${prompt.split('\n')[0]!.slice(0, 80)}`,
  };
}

/** Texts that share words get vectors that lie close to each other; `roundPrice` speaks of rounding prices. */
function embed(text: string): number[] {
  const vector = new Array<number>(768).fill(0);
  // Keeps a text without any counted word from becoming a vector of length zero, which has no
  // direction to compare. It is small beside the 1 that a word sets.
  vector[0] = 0.01;
  // Puts a space between a small and a capital letter, so `roundPrice` becomes `round price`.
  const words = text.replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ').toLowerCase();
  // Words of three letters or more count, and each one once however often it is said. Without a
  // match the set is empty.
  for (const word of new Set(words.match(/\p{L}{3,}/gu))) {
    if (SAID_ANYWHERE.has(word)) continue;
    let hash = 7;
    // Cuts common endings so that forms of a word meet: `rounding` and `round` both give `round`,
    // `prices` and `price` both give `pric`.
    for (const letter of word.replace(/(?:es?|s|ed|ing)$/, '')) {
      // The remainder keeps the number small enough for exact arithmetic. `tax` goes 7, 333,
      // 10420, 61056, and 61056 % 768 puts its 1 at position 384. Different words can land on the
      // same position.
      hash = (hash * 31 + letter.codePointAt(0)!) % 65_521;
    }
    vector[hash % vector.length] = 1;
  }
  return vector;
}

/**
 * Question words and words of code that would make unrelated texts look alike. They are compared
 * before endings are cut, so they stand here in full.
 */
const SAID_ANYWHERE = new Set(
  'the and for how what where when why who which does did can are our you your with from into search query file symbol language lines function class method const let return export'.split(
    ' ',
  ),
);

/**
 * A form is not JSON, so `readBody` leaves it as text, which is parsed here. `||` makes a field
 * left empty count like a missing one.
 */
function signedIn({ body }: RecordedRequest): Account {
  const form = new URLSearchParams(String(body));
  return accountOf(form.get('email') || 'ada@example.org', form.get('name') || undefined);
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  // Joined before decoding, because a character of several bytes may be split between two chunks.
  const text = Buffer.concat(chunks).toString();
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
