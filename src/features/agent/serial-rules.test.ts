/*
 * Runs a table of serial payloads through both the classifier and the validator, and expects a
 * refusal text exactly where the tier is blocked.
 */
import { expect, test } from 'vitest';
import { classifyAgentSerialCommand, validateAgentSerialPayload } from './serial-rules.ts';

// A line break passes the character check, but a trusted pattern must fit the whole payload, so
// "STATUS?" with a second line is custom. "formatted" is custom too, as the erase rule needs a
// word boundary after "format".
test.each([
  ['AT+CSQ?', 'trusted'],
  ['at+cwjap?', 'trusted'],
  ['ATGMR', 'trusted'],
  ['ATI3', 'trusted'],
  ['??', 'trusted'],
  [' help? ', 'trusted'],
  ['TEMP?', 'trusted'],
  ['AT+UART_CUR?', 'trusted'],
  ['G0X100Y100?', 'custom'],
  ['M104S250?', 'custom'],
  ['ATD5551234?', 'custom'],
  ['ATZ?', 'custom'],
  ['temp?', 'custom'],
  ['AT+CWMODE=?', 'custom'],
  ['AT+RESTORE', 'custom'],
  ['formatted', 'custom'],
  ['STATUS?\nset x 1', 'custom'],
  ['', 'blocked'],
  ['x'.repeat(513), 'blocked'],
  ['AT\x1b', 'blocked'],
  ['AT&W', 'blocked'],
  ['AT+FLASH', 'blocked'],
  ['please Reboot?', 'blocked'],
  ['FACTORYRESET?', 'blocked'],
  ['at+rst', 'blocked'],
  ['AT+SYSSTORE = 0', 'blocked'],
])('%j is %s, for the host too', (payload, tier) => {
  expect(classifyAgentSerialCommand(payload).tier).toBe(tier);
  expect(validateAgentSerialPayload(payload) !== '').toBe(tier === 'blocked');
});
