/** Scripts and reads a local platform that runs in another process. */
import type { Answer } from './answers.ts';
import type { RecordedRequest } from './platform.ts';

export function remotePlatform(url: string) {
  // Posts each action, even one that only reads, to the `test/` addresses, which `platform.ts`
  // keeps out of its records.
  const ask = async (action: string, body: unknown = {}): Promise<unknown> => {
    const response = await fetch(`${url}/test/${action}`, { method: 'POST', body: JSON.stringify(body) });
    return response.json();
  };
  return {
    url,
    // Answers travel as JSON, so they can hold nothing that JSON can't.
    script: async (path: string, ...answers: Answer[]): Promise<void> =>
      void (await ask('script', { path, answers })),
    // The platform sends all its records and the path is applied here. They are copies:
    // `cancelled` shows the state at the time of the call.
    requests: async (path?: string): Promise<RecordedRequest[]> => {
      const records = (await ask('requests')) as RecordedRequest[];
      return records.filter((record) => path === undefined || record.path === path);
    },
    reset: async (): Promise<void> => void (await ask('reset')),
  };
}
