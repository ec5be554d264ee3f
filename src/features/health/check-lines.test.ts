import { expect, test } from 'vitest';
import { checkLines } from './check-lines.ts';

test('each check is a line; one that is missing is an issue', () => {
  const lines = checkLines({
    internet: { ok: true },
    gcp_api: { ok: false, configured: true, reachable: false, message: 'No answer' },
    workspace_disk: { ok: true, path: '/home/ann/bookshop' },
  });
  expect(lines).toEqual([
    'OK — Internet (DNS)',
    'ISSUE — Platform API',
    'ISSUE — GCP / Gemini API: key configured · API unreachable · No answer',
    'OK — Workspace disk R/W: /home/ann/bookshop',
    'ISSUE — PHP compiler',
    'ISSUE — NODE compiler',
    'ISSUE — PYTHON compiler',
  ]);
});
