/** Reports the page's failures that no code caught, and tells the user. */
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { CODE_NOT_LOADED, explainSystemErrors } from '../../messages/system-errors.ts';
import type { PageFailure } from '../channels.ts';

interface FailureTarget {
  /** Writes a sentence into the status line. */
  readonly showStatus: (message: string) => void;
  /** The same for a reason that tells the person what to do. */
  readonly showFailure: (reason: string) => void;
  readonly report: (failure: PageFailure) => Promise<unknown>;
}

export function watchPageFailures({ showStatus, showFailure, report }: FailureTarget): void {
  const tell = (what: string, message: string) =>
    explainSystemErrors(message) === CODE_NOT_LOADED
      ? showFailure(CODE_NOT_LOADED)
      : showStatus(sanitizeUserFacingMessage(`${what}: ${message}`));
  const send = (failure: Omit<PageFailure, 'kind' | 'level'>) => {
    // A report that fails must not become a failure to report.
    report({ kind: 'hard_crash', level: 'error', ...failure }).catch(() => {});
  };

  window.addEventListener('error', (event) => {
    // A worker whose code does not load fails with nothing but an event.
    const isWorkerMissing = event.error instanceof Event;
    const message =
      event.error?.message || (isWorkerMissing && CODE_NOT_LOADED) || event.message || 'Renderer error';
    if (/define is not defined|^ResizeObserver loop/i.test(message)) {
      // The editor says these while it loads its workers or follows its size; nothing is broken.
      event.preventDefault();
      console.warn('Suppressed editor worker noise:', message, event.filename);
      return;
    }
    tell('Renderer error', message);
    send({
      message,
      stack: stackOf(event.error),
      context: { source: event.filename || '', line: event.lineno || 0, column: event.colno || 0 },
    });
  });

  window.addEventListener('unhandledrejection', (event) => {
    const { reason } = event;
    // The editor calls off its own work when somebody types on, and may have begun some for a file that has closed since.
    if (reason?.name === 'Canceled' || reason?.message === 'Model not found') return event.preventDefault();
    const message = (typeof reason === 'string' ? reason : reason?.message) || 'Unhandled promise rejection';
    tell('Renderer async error', message);
    send({ message, stack: stackOf(reason), context: { type: 'unhandledrejection' } });
  });
}

const stackOf = (error: unknown): string =>
  typeof (error as Error | null)?.stack === 'string' ? (error as Error).stack! : '';
