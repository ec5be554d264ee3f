import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { reportChannels } from '../channels.ts';
import type { Reports } from './reports.ts';

export function registerReports({ bridge, reports }: { bridge: Bridge; reports: Reports }): void {
  bridge.handle(reportChannels.reportRendererError, (failure) => {
    reports.reportPageFailure(failure);
    return {};
  });
  bridge.handle(reportChannels.testSentry, (test) =>
    reports.testService(test).catch(refuse('Sending the self-test event failed.')),
  );
  bridge.handle(reportChannels.testBackendSentry, (test) =>
    reports.testPlatform(test).catch(refuse('Calling the test of the platform failed.')),
  );
}

/** A self-test is for who sets the reports up, so its failure is told as it is. */
const refuse = (fallback: string) => (error: unknown) => {
  throw new Refusal((error as Error).message || fallback);
};
