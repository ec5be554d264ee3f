/**
 * Failures go two ways: to an error-tracking service when its address is set, and to the platform when a
 * token is. Nobody waits for a report, and one that fails is dropped.
 */
import { isJsonObject, textOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { DISPLAY_NAME, PACKAGE_SLUG } from '../../messages/messages.ts';
import { isTimeoutLikeError } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { PageFailure, ReportTest, ReportTestResult } from '../channels.ts';
import { createThrottle } from './throttle.ts';

type Context = Readonly<Record<string, unknown>>;
type Tags = Readonly<Record<string, string>>;

interface MessageDetails {
  /** Default: "error". */
  readonly level?: string;
  readonly context?: Context;
  readonly stack?: string;
}

export type Reports = ReturnType<typeof createReports>;

/** Failures quote the names of files, and what they have read there. */
const QUOTED = /(?<![\p{L}\p{N}])(?:(["'`]).*?\1|“.*?”)(?![\p{L}\p{N}])/gsu;

interface ReportTargets {
  readonly config: Config;
  readonly platform: PlatformClient;
  /** Takes the secrets out of a text. */
  readonly scrubText: (text: string) => string;
  /** Default: the service's client where it is installed. It is no part of the application. */
  readonly loadService?: () => Promise<TrackingService>;
}

export function createReports({ config, platform, scrubText, loadService = importService }: ReportTargets) {
  const toTell = (text: string) => scrubText(text).replace(QUOTED, '“…”');
  const isThrottled = createThrottle();
  const service = startService(config, loadService);

  /** Hands a failure to the service in a scope of its own; gives the service's id for it. */
  async function capture(context: Context, tags: Tags, how: (tracking: TrackingService) => string) {
    const tracking = await service;
    let id = '';
    tracking?.withScope((scope) => {
      for (const [name, value] of Object.entries(context)) scope.setExtra(name, value);
      for (const [name, value] of Object.entries(tags)) scope.setTag(name, value);
      id = how(tracking);
    });
    return id;
  }

  async function forward(report: {
    layer: 'main' | 'renderer';
    level: string;
    message: string;
    stack: string;
    context: Context;
  }): Promise<void> {
    const { token } = config.reports;
    const message = report.message.trim().slice(0, 8_000);
    const kind = textOf(report.context.kind);
    if (!token || !message || isThrottled(`${report.layer}|${kind}|${message.slice(0, 240)}`)) return;
    await platform.postJson(config.endpoints.clientErrors, {
      token,
      layer: report.layer,
      level: report.level.slice(0, 24),
      kind: kind.slice(0, 64),
      message,
      stack: report.stack.slice(0, 65_000),
      context: limitContext(report.context),
      app_version: config.version,
      platform: process.platform,
      electron_version: process.versions.node,
    });
  }

  const reports = {
    reportError(error: unknown, context: Context = {}): void {
      const found = error instanceof Error ? error : new Error(String(error ?? '') || 'Unknown error');
      const { name } = found;
      const [message, stack] = [toTell(found.message), toTell(found.stack ?? '')];
      const cause = Object.assign(new Error(message), { name, stack });
      capture(context, timeoutTags(message), (tracking) => tracking.captureException(cause)).catch(ignore);
      forward({ layer: 'main', level: 'error', message, stack, context }).catch(ignore);
    },

    reportMessage(said: string, { level = '', context = {}, ...details }: MessageDetails = {}): void {
      const [message, stack] = [toTell(said), toTell(details.stack ?? '')];
      const severity = level || 'error';
      capture(context, timeoutTags(message), (tracking) => tracking.captureMessage(message, severity)).catch(
        ignore,
      );
      const layer = context.scope === 'renderer' ? 'renderer' : 'main';
      forward({ layer, level: severity, message, stack, context }).catch(ignore);
    },

    /** Takes what the page's own listeners caught. */
    reportPageFailure({ kind, level, message, stack, context }: PageFailure): void {
      const { kind: _, ...rest } = isJsonObject(context) ? context : {};
      const trimmedKind = textOf(kind).trim();
      reports.reportMessage(textOf(message).trim() || 'Renderer error reported', {
        level: textOf(level).trim(),
        stack: textOf(stack).trim(),
        context: { ...rest, scope: 'renderer', ...(trimmedKind && { kind: trimmedKind }) },
      });
    },

    /** Sends a test report to the service. Fails with a sentence for the user. */
    async testService(test: ReportTest): Promise<ReportTestResult> {
      const mode = modeOf(test);
      const text = textOf(test.message).trim() || `${DISPLAY_NAME}: this is a self-test of error reporting.`;
      if (!(await service)) {
        const missing = config.reports.serviceAddress
          ? `the package ${SERVICE_PACKAGE}`
          : 'KUV_IDE_SENTRY_DSN';
        throw new Error(`Error reporting is not configured: ${missing} is missing.`);
      }
      const eventId = await capture({ mode }, { kind: 'sentry_self_test' }, (tracking) =>
        mode === 'exception'
          ? tracking.captureException(new Error(text))
          : tracking.captureMessage(text, 'info'),
      );
      return { eventId, mode };
    },

    /** Asks the platform to send a test report of its own. Fails with a sentence for the user. */
    async testPlatform(test: ReportTest & { readonly token?: string }): Promise<ReportTestResult> {
      const token = (textOf(test.token) || config.reports.testToken).trim();
      if (!token) throw new Error('The test token is missing: set KUV_IDE_SENTRY_TEST_TOKEN.');
      const mode = modeOf(test) === 'exception' ? 'exception' : 'message';
      const message =
        textOf(test.message).trim() ||
        `This is a self-test of the platform's error reporting, from ${DISPLAY_NAME}.`;
      const reply = await platform.postJson(config.endpoints.reportsTest, { mode, message, token });
      if (!isJsonObject(reply) || reply.ok === false) {
        throw new Error((isJsonObject(reply) && textOf(reply.message)) || 'The test of the platform failed.');
      }
      return { eventId: textOf(reply.event_id), mode: textOf(reply.mode) || mode };
    },
  };
  return reports;
}

/** The platform knows its own failures, but not that nobody could wait for its model any longer. */
export function reportTimeout(
  { reportError }: Pick<Reports, 'reportError'>,
  error: Error,
  channel: string,
): void {
  if (!isTimeoutLikeError(error.message)) return;
  reportError(error, { scope: `ipc.${channel}`, kind: 'ai_timeout' });
}

/** Keeps the host alive through what no code caught, and reports it. */
export function watchProcessFailures({ reportError }: Reports): void {
  // Once the terminal that it was started from is gone, each failure would bring about the next one here.
  for (const output of [process.stdout, process.stderr]) output.on('error', ignore);
  const report = (error: Error, event: string) => {
    console.error(error);
    reportError(error, { scope: `process.${event}`, kind: 'hard_crash' });
  };
  process.on('uncaughtException', (error) => report(error, 'uncaughtException'));
  process.on('unhandledRejection', (reason) => {
    const text = String(reason ?? '') || 'Unhandled rejection';
    report(reason instanceof Error ? reason : new Error(text), 'unhandledRejection');
  });
}

const ignore = (): void => {};
const timeoutTags = (message: string): Tags =>
  isTimeoutLikeError(message) ? { error_kind: 'ai_timeout' } : {};
const modeOf = (test: ReportTest): string => textOf(test.mode).trim().toLowerCase() || 'message';

/** A context too large to send is replaced by its size in characters. */
function limitContext(context: Context): Context {
  try {
    const size = JSON.stringify(context).length;
    return size > 14_000 ? { trimmed: true, approx_bytes: size } : context;
  } catch {
    return { trimmed: true, reason: 'context_not_serializable' };
  }
}

/** What the host uses of the service's client. */
export interface TrackingService {
  init(options: object): unknown;
  withScope(run: (scope: Scope) => void): void;
  /** Both give the id of the new event. */
  captureException(error: Error): string;
  captureMessage(message: string, level: string): string;
}

interface Scope {
  setExtra(name: string, value: unknown): unknown;
  setTag(name: string, value: string): unknown;
}

const SERVICE_PACKAGE: string = '@sentry/node';
const importService = (): Promise<TrackingService> => import(SERVICE_PACKAGE);

async function startService(
  config: Config,
  load: () => Promise<TrackingService>,
): Promise<TrackingService | null> {
  const { serviceAddress, environment, debug } = config.reports;
  if (!serviceAddress) return null;
  try {
    const service = await load();
    service.init({
      dsn: serviceAddress,
      environment,
      release: `${PACKAGE_SLUG}@${config.version}`,
      attachStacktrace: true,
      debug,
      tracesSampleRate: 0,
      // By themselves these report requests, with the keys in their addresses, and failures with all that they say.
      defaultIntegrations: false,
    });
    return service;
  } catch {
    return null;
  }
}
