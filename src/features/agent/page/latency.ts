import { logDev, showStatus } from '../../status/page/status.ts';

/** Says that an answer takes longer, or came from another model. */
export function showLatencyNotice(notice: string): void {
  showStatus(notice);
  logDev({ category: 'ai_latency_notice', message: notice });
}
