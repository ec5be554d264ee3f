/*
 * Defines the requests that carry page failures and self-tests of the reporting to the host, with
 * the shapes of what is sent and answered.
 */
import { request } from '../../bridge/channel.ts';

/** A failure that nothing on the page caught. */
export interface PageFailure {
  /**
   * May be absent like the other fields: the host fills in a default message and level.
   */
  readonly kind?: string;
  readonly level?: string;
  readonly message?: string;
  readonly stack?: string;
  readonly context?: Readonly<Record<string, unknown>>;
}

export interface ReportTest {
  readonly mode?: 'message' | 'exception';
  readonly message?: string;
}

export interface ReportTestResult {
  readonly eventId: string;
  readonly mode: string;
}

export const reportChannels = {
  reportRendererError: request<PageFailure>('ide:report-renderer-error', 'or empty'),
  testSentry: request<ReportTest, ReportTestResult>('ide:test-sentry', 'or empty'),
  testBackendSentry: request<ReportTest & { readonly token?: string }, ReportTestResult>(
    'ide:test-backend-sentry',
    'or empty',
  ),
};
