/*
 * Checks how health results turn into readable lines and which failures count as stopping work.
 * Partial check objects go in directly, so a check that is left out stands for one with no answer.
 */
import { expect, test } from 'vitest';
import { checkLines } from './check-lines.ts';

const fine = { ok: true };

test('each check is a line; one that is missing is an issue', () => {
  const lines = checkLines({
    internet: fine,
    gcp_api: { ok: false, configured: true, reachable: false, message: 'No answer' },
    workspace_disk: { ok: true, path: '/home/ann/bookshop' },
  });
  expect(lines.map(({ text }) => text)).toEqual([
    'OK — Internet (DNS)',
    'ISSUE — Platform API',
    'ISSUE — AI service: No answer',
    'OK — Workspace disk R/W: /home/ann/bookshop',
    'ISSUE — PHP compiler',
    'ISSUE — NODE compiler',
    'ISSUE — PYTHON compiler',
  ]);
});

// `stopping` leaves out internet and the compilers, which therefore read as issues, yet none of
// them is needed.
test('the platform and the disk stop work; a missing language or an unopened folder does not', () => {
  const service = { configured: true, reachable: true, ...fine };
  const stopping = (disk: { ok: boolean; path?: string }, platform = fine) =>
    checkLines({ backend_api: platform, gcp_api: service, workspace_disk: disk })
      .filter(({ stopsWork }) => stopsWork)
      .map(({ text }) => text);
  // Without a path no folder is open, so the failed disk check stops nothing; with '/full' the
  // same failure does.
  expect(stopping({ ok: false })).toEqual([]);
  expect(stopping({ ok: false, path: '/full' }, { ok: false })).toEqual([
    'ISSUE — Platform API',
    'ISSUE — Workspace disk R/W: /full',
  ]);
});
