import { describe, expect, test } from 'vitest';
import { type ClaimEvidence, gateVerificationSuccessClaims, getVerificationClaimPolicy } from './claims.ts';

const passed: ClaimEvidence = { status: 'verification_passed', exit_code: 0 };
const gated = (text: string) => gateVerificationSuccessClaims(text).text;

test('with a check that passed, every claim stands', () => {
  const reply = 'All tests passed. I fixed the crash. ';
  expect(gateVerificationSuccessClaims(reply, passed)).toMatchObject({
    text: reply,
    changed: false,
    blocked: false,
  });
});

test.each<[ClaimEvidence | null, string]>([
  [{ status: 'verification_passed', exit_code: null }, 'verification_passed_without_exit_zero'],
  [{ status: 'verification_running', exit_code: null }, 'verification_still_running'],
  [{ status: 'verification_failed', exit_code: 1 }, 'verification_failed'],
  [null, 'verification_not_run'],
])('nothing else allows a claim: %j', (evidence, reason) => {
  expect(getVerificationClaimPolicy(evidence)).toMatchObject({
    allowVerificationSuccessClaims: false,
    reason,
  });
  expect(gateVerificationSuccessClaims('All tests passed.', evidence)).toMatchObject({
    text: '',
    blocked: true,
  });
});

describe('without a check that passed', () => {
  test.each([
    ['All tests passed. I fixed the crash.', ''],
    ['Verification passed with exit 0.', ''],
    ["I've verified the fix.", ''],
    ['I fixed app.py and it runs. See app.py.', 'See app.py.'],
    ['I fixed the crash. Please run the tests to confirm.', 'Please run the tests to confirm.'],
    [
      'I updated the parser in the file, and the code is now valid for both inputs.',
      'I updated the parser in the file, and the file was updated for both inputs.',
    ],
    [
      'After the edit the syntax is confirmed correct, please rerun it.',
      'After the edit the syntax was updated, please rerun it.',
    ],
    [
      'Summary:\n- Updated the parser\n- I fixed the crash.\nRun the app again.',
      'Summary:\n- Updated the parser\nRun the app again.',
    ],
    ['Updated the parser. I fixed the crash.\n## Next\nRun it.', 'Updated the parser.\n## Next\nRun it.'],
  ])('%j becomes %j', (reply, left) => {
    expect(gated(reply)).toBe(left);
  });

  test.each([
    "I'll fix the import next.",
    'Add a test for the parser.',
    'Not all tests passed.',
    'Not all of the tests passed, see below.',
    'No tests passed.',
    'None of the tests passed, please look at the file.',
    '  Two tests fail.   \n\n\n\nSee the log. ',
    '',
  ])('%j is no claim and stays as it is', (reply) => {
    expect(gateVerificationSuccessClaims(reply)).toMatchObject({
      text: reply,
      changed: false,
      blocked: false,
    });
  });

  test('a failure told beside a claim is not turned into one', () => {
    expect(gated('Not all tests passed, but I fixed the parser in the file.')).toBe(
      'Not all tests passed, but I updated the parser in the file.',
    );
  });

  test('code blocks and file actions pass untouched', () => {
    const code = '```python\nprint("All tests passed")  \n\n\n\nprint("I fixed it.")\n```';
    const token = '[[FILE_ACTION: MODIFY | docs/verified fix.md | +1 -0]]';
    expect(gated(`I fixed it. Here is the file:\n${code}\nAll tests passed.\n${token}\n`)).toBe(
      `Here is the file:\n${code}\n${token}`,
    );
    const open = '```\nAll tests passed.';
    expect(gated(`I fixed it.\n${open}`)).toBe(open);
  });
});
