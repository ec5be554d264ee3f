/**
 * What the environment and the configuration files say, read once when the host starts.
 *
 * The result is one frozen record that is passed to whoever needs it; nothing else reads the environment.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { DEFAULT_CONFIG } from '../../messages/messages.ts';

type Environment = Record<string, string | undefined>;

export interface ConfigSources {
  /** The folder that holds the application's `package.json`. */
  readonly appFolder: string;
  /** Where the start command of an installed copy lies; its settings outlive updates and hold over all others. */
  readonly commandFolder?: string | undefined;
  /** Default: the folder of the running executable. */
  readonly executableFolder?: string;
  /** Default: the environment of this process. What the configuration files add is written into it. */
  readonly env?: Environment;
}

export type Config = ReturnType<typeof loadConfig>;
export type Endpoints = Config['endpoints'];

/** Fails with a text for the user when no platform address is configured. */
export function loadConfig(sources: ConfigSources) {
  const { appFolder, commandFolder, env = process.env } = sources;
  mergeEnvFiles(sources, env);
  const about = readPackage(appFolder);

  const baseUrl = normalizeHttpBaseUrl(env.KUV_IDE_APP_URL || env.APP_URL || '') || about.homepage;
  if (!baseUrl) {
    const file = join(commandFolder ?? appFolder, 'ide.env');
    throw new Error(DEFAULT_CONFIG, { cause: `No platform is named: set KUV_IDE_APP_URL in ${file}.` });
  }
  const backendOrigin = new URL(baseUrl).origin.toLowerCase();
  const text = (name: string) => (env[name] ?? '').trim();
  const isOn = (name: string) => text(name) === '1';

  return Object.freeze({
    version: about.version,
    /** An installed copy, not a run from the sources. */
    packaged: commandFolder !== undefined,
    appFolder,
    /** The platform's address, without a trailing slash. */
    baseUrl,
    backendOrigin,
    endpoints: Object.freeze(resolveEndpoints(baseUrl, env)),

    /** The user's id while no signed-in account gives one. */
    userUuid: text('KUV_IDE_USER_UUID'),
    /** Replaces the user agent of requests to the platform when not empty. */
    httpUserAgent: env.KUV_IDE_HTTP_USER_AGENT ?? '',
    /** How long an event stream may take to begin its answer, in ms. */
    streamFirstResponseMs: positive(env.KUV_IDE_SSE_FIRST_RESPONSE_MS) ?? 90_000,
    agentStreamFirstResponseMs: positive(env.KUV_IDE_SSE_AGENT_FIRST_RESPONSE_MS) ?? 180_000,

    signIn: Object.freeze({
      legacyPoll: isOn('KUV_IDE_LOGIN_LEGACY_POLL'),
      httpCallback: text('KUV_IDE_LOGIN_HTTP_CALLBACK') !== '0',
    }),

    reports: Object.freeze({
      /** Address of the error-tracking service; empty turns it off. */
      serviceAddress: text('KUV_IDE_SENTRY_DSN'),
      environment: text('KUV_IDE_SENTRY_ENV') || text('APP_ENV') || text('NODE_ENV') || 'production',
      debug: isOn('KUV_IDE_SENTRY_DEBUG'),
      /** Lets reports into the platform's intake; empty turns that off. */
      token: text('KUV_IDE_CLIENT_ERROR_TOKEN'),
      testToken: text('KUV_IDE_SENTRY_TEST_TOKEN') || text('SENTRY_TEST_TOKEN'),
    }),

    updates: Object.freeze({
      /** Empty: no release feed, so the manifest is used. */
      feedUrl: normalizeHttpBaseUrl(env.KUV_IDE_AUTO_UPDATE_URL ?? ''),
      checkIntervalMs: Math.max(900_000, leadingInteger(env.KUV_IDE_AUTO_UPDATE_INTERVAL_MS) ?? 21_600_000),
      manifestTimeoutMs: manifestTimeout(env.KUV_IDE_MANIFEST_FETCH_TIMEOUT_MS),
      useManifest: isOn('KUV_IDE_USE_LEGACY_MANIFEST_UPDATER'),
      log: isOn('KUV_IDE_AUTO_UPDATE_LOG'),
    }),

    /** The live service that watches a camera with the person's own key. */
    liveWatch: Object.freeze({
      url: text('KUV_IDE_LIVE_WATCH_URL') || DEFAULT_LIVE_WATCH,
      model: `models/${(text('KUV_IDE_LIVE_WATCH_MODEL') || DEFAULT_LIVE_MODEL).replace(/^models\//, '')}`,
    }),

    /** Characters of source text that go with a composer request. */
    composerBundleMaxChars: Math.min(
      leadingInteger(env.KUV_IDE_COMPOSER_BUNDLE_MAX_CHARS) || 600_000,
      1_200_000,
    ),
    /** Where the live preview expects the project's own development server. */
    devServerUrl: resolveDevServerUrl(text('KUV_IDE_DEV_SERVER_URL'), backendOrigin),

    windows: Object.freeze({
      /** Path of the browser engine that draws them; `none` asks for the workbench in an ordinary browser. */
      browser: text('KUV_IDE_BROWSER').replace(/^(?!none$).+/, (path) => resolve(path)),
      browserArguments: text('KUV_IDE_BROWSER_ARGS').split(/\s+/).filter(Boolean),
      splash: !isOn('KUV_IDE_NO_SPLASH'),
      developerTools: isOn('KUV_IDE_OPEN_DEVTOOLS'),
    }),

    /** Where programs keep their settings on Windows. */
    appData: env.APPDATA ?? '',
  });
}

const DEFAULT_LIVE_WATCH =
  'wss://generativelanguage.googleapis.com/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';
const DEFAULT_LIVE_MODEL = 'gemini-dadazere-zi-2-streaming-preview';

/** Environment variables that hold credentials, with the key of the secure store that each one fills. */
const CREDENTIALS = {
  KUV_IDE_VERTEX_PROJECT_ID: 'gcp.vertex.project_id',
  KUV_IDE_VERTEX_LOCATION: 'gcp.vertex.location',
  KUV_IDE_VERTEX_MODEL: 'gcp.vertex.model',
  KUV_IDE_VERTEX_SERVICE_ACCOUNT_JSON: 'gcp.vertex.service_account_json',
  KUV_IDE_VERTEX_API_KEY: 'gcp.vertex.api_key',
  GOOGLE_APPLICATION_CREDENTIALS: 'gcp.vertex.credentials_path',
  GOOGLE_CREDENTIALS_JSON: 'gcp.vertex.credentials_json',
} as const;

/** Takes the credentials out of the environment, so that no child process inherits them; by store key. */
export function takeCredentials(env: Environment = process.env): Map<string, string> {
  const found = new Map<string, string>();
  for (const [name, key] of Object.entries(CREDENTIALS)) {
    const value = env[name]?.trim();
    if (!value) continue;
    found.set(key, value);
    delete env[name];
  }
  return found;
}

/** Trimmed, in canonical form and without trailing slashes; empty when it is no HTTP or HTTPS address. */
function normalizeHttpBaseUrl(raw: string): string {
  const url = URL.canParse(raw.trim()) ? new URL(raw.trim()) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href.replace(/\/+$/, '') : '';
}

const joinUrl = (base: string, suffix: string): string =>
  `${base.replace(/\/+$/, '')}/${suffix.replace(/^\/+/, '')}`;

function resolveEndpoints(baseUrl: string, env: Environment) {
  const at = (path: string) => joinUrl(baseUrl, path);
  const or = (name: string, path: string) => env[name] || at(path);
  const manifest = or('KUV_IDE_MANIFEST_URL', 'download/manifest.json');
  return {
    generate: or('KUV_IDE_AI_ENDPOINT', 'sorvik/generate'),
    generateStream: or('KUV_IDE_AI_STREAM_ENDPOINT', 'sorvik/generate-stream'),
    chat: or('KUV_IDE_AI_CHAT_ENDPOINT', 'sorvik/ai-chat'),
    agentStream: or('KUV_IDE_AI_CHAT_STREAM_ENDPOINT', 'sorvik/ai-chat-stream'),
    permissionResume: or('KUV_IDE_AI_CHAT_RESUME_ENDPOINT', 'sorvik/ai-chat-resume'),
    terminalResume: or('KUV_IDE_AI_CHAT_TERMINAL_RESUME_ENDPOINT', 'sorvik/ai-chat-terminal-resume'),
    serialResume: or('KUV_IDE_AI_CHAT_SERIAL_RESUME_ENDPOINT', 'sorvik/ai-chat-serial-resume'),
    mcpResume: or('KUV_IDE_AI_CHAT_MCP_RESUME_ENDPOINT', 'sorvik/ai-chat-mcp-resume'),
    composerPlan: or('KUV_IDE_COMPOSER_AGENT_PLAN_ENDPOINT', 'sorvik/composer-agent/plan'),
    embed: or('KUV_IDE_RAG_EMBED_ENDPOINT', 'sorvik/rag/embed'),
    iotContext: or('KUV_IDE_IOT_CONTEXT_ENDPOINT', 'sorvik/iot-context'),
    roboticsAnalyze: or('KUV_IDE_ROBOTICS_ER_ANALYZE_ENDPOINT', 'sorvik/dadazere-zi/analyze'),
    roboticsTaskPlan: or('KUV_IDE_ROBOTICS_ER_TASK_PLAN_ENDPOINT', 'sorvik/dadazere-zi/task-plan'),
    roboticsKpiDashboard: or(
      'KUV_IDE_ROBOTICS_ER_KPI_DASHBOARD_ENDPOINT',
      'sorvik/dadazere-zi/kpi-dashboard',
    ),
    enterpriseChat: or('KUV_IDE_ENTERPRISE_MIS_AI_ENDPOINT', 'sorvik/enterprise/mis/chat'),
    diagnostics: or('KUV_IDE_DIAGNOSTICS_ENDPOINT', 'api/ide/diagnostics'),
    clientErrors: or('KUV_IDE_CLIENT_ERROR_ENDPOINT', 'api/ide/client-errors'),
    reportsTest: at('api/sentry/test'),
    userProfile: normalizeHttpBaseUrl(env.KUV_IDE_USER_PROFILE_URL ?? '') || at('api/user-profile'),
    manifest,
    manifestBeta: env.KUV_IDE_MANIFEST_BETA_URL || manifest,
    /** The four telemetry calls lie below it. */
    telemetry: at('desktop-ide/telemetry'),
    signInStart: at('desktop-ide/auth/web-start'),
    signInBridge: at('desktop-ide/auth/bridge'),
    signInPoll: at('desktop-ide/auth/poll'),
    docs: env.KUV_IDE_DOCS_URL?.trim() || at('docs'),
    account: env.KUV_IDE_ACCOUNT_URL?.trim() || baseUrl,
  };
}

const DEFAULT_DEV_SERVER = 'http://localhost:5173';

/** The platform itself is never a preview. */
function resolveDevServerUrl(configured: string, backendOrigin: string): string {
  const url = normalizeHttpBaseUrl(configured);
  return url && new URL(url).origin.toLowerCase() !== backendOrigin ? url : DEFAULT_DEV_SERVER;
}

/** The environment wins over the files, and an earlier file over a later one. */
function mergeEnvFiles(sources: ConfigSources, env: Environment): void {
  const { appFolder, commandFolder, executableFolder = dirname(process.execPath) } = sources;
  for (const folder of [commandFolder, appFolder, executableFolder]) {
    if (!folder) continue;
    for (const name of ['ide.env', '.env.ide']) {
      for (const [key, value] of readEnvFile(join(folder, name))) {
        if (key.startsWith('KUV_IDE_') || key === 'APP_URL') env[key] ??= value;
      }
    }
  }
  if (commandFolder || env.KUV_IDE_APP_URL || env.APP_URL) return;
  // A checkout may lie inside the platform's own project, whose settings then name its address.
  for (const [key, value] of readEnvFile(join(dirname(appFolder), '.env'))) {
    if (key === 'APP_URL' && value) env.APP_URL = value;
  }
}

/** No escapes, no comments behind a value, no expansion: a value is what stands there. */
function readEnvFile(path: string): [key: string, value: string][] {
  const lines = readText(path).split(/\r?\n/);
  return lines.flatMap((line): [string, string][] => {
    const [, key = '', value = ''] = /^\s*([^#=\s][^=]*)=(.*)$/.exec(line) ?? [];
    return key ? [[key.trim(), value.trim().replace(/^(["'])(.*)\1$/, '$2')]] : [];
  });
}

function readPackage(appFolder: string): { version: string; homepage: string } {
  try {
    const { version, homepage } = JSON.parse(readText(join(appFolder, 'package.json')));
    return { version: String(version || '0.0.0'), homepage: normalizeHttpBaseUrl(String(homepage ?? '')) };
  } catch {
    return { version: '0.0.0', homepage: '' };
  }
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** In ms, some 25 days: timers that are to take longer run at once. */
const LONGEST_WAIT = 2 ** 31 - 1;

function leadingInteger(text = ''): number | undefined {
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? undefined : Math.min(number, LONGEST_WAIT);
}

function positive(text?: string): number | undefined {
  const number = leadingInteger(text) ?? 0;
  return number > 0 ? number : undefined;
}

function manifestTimeout(text?: string): number {
  const ms = leadingInteger(text) ?? 0;
  return ms >= 8_000 && ms <= 120_000 ? ms : 30_000;
}
