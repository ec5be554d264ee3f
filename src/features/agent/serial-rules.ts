/**
 * What the agent may send to a serial device. The page sorts a payload before anybody is asked, the host checks it
 * again before it is written; both go by the same rules.
 */

/** Why the page does not even ask, and why the host does not send it, where that is not the same with "blocked". */
const AGENT_SERIAL_BLOCKED_RULES: readonly (readonly [fits: RegExp, reason: string, refusal?: string])[] = [
  [
    /\b(?:flash|efuse|bootloader|ota\s*update|mass\s*erase|chip\s*erase)\b/i,
    'Firmware flash or erase operation.',
  ],
  [/\b(?:factory|hard|soft|watchdog)\s*reset\b/i, 'Device reset operation.'],
  [/\b(?:reboot|restart)\b/i, 'Reboot command.'],
  [/\b(?:wipe|format|erase|delete\s+all)\b/i, 'Destructive erase command.'],
  [/\bAT\+RST\b/i, 'AT hard-reset (AT+RST).', 'AT+RST blocked.'],
  [/\bAT\+REST\b/i, 'AT restart command.', 'AT restart blocked.'],
  [/\bAT\+USEROTA\b/i, 'AT OTA operation.'],
  [/\bAT\+SYSSTORE\s*=\s*0\b/i, 'AT factory reset store clear.'],
];

const MOST_CHARACTERS = 512;

function findObstacle(payload: string): { reason: string; refusal: string } | undefined {
  const both = (reason: string) => ({ reason, refusal: reason });
  if (!payload) return both('Empty serial payload.');
  if (payload.length > MOST_CHARACTERS) return both(`Serial payload exceeds ${MOST_CHARACTERS} characters.`);
  if (/[\0-\x08\x0b\x0c\x0e-\x1f]/.test(payload)) return both('Non-printable characters are not allowed.');
  if (/[;&|]/.test(payload)) return both('Command chaining is not allowed on serial.');
  const [, reason, refusal] = AGENT_SERIAL_BLOCKED_RULES.find(([fits]) => fits.test(payload)) ?? [];
  return reason ? { reason, refusal: refusal ?? reason.replace(/\.$/, ' blocked.') } : undefined;
}

/** Why the host does not send a payload; empty when it does. */
export const validateAgentSerialPayload = (data: string): string => findObstacle(data.trim())?.refusal ?? '';

/**
 * Queries that change nothing on the device. A "?" alone makes none: mills and printers pass over it and move at
 * "G0X100?", and a modem dials at "ATD5551234?".
 */
const TRUSTED: readonly (readonly [fits: RegExp, reason: string])[] = [
  [/^AT(?:\+\w+)?\?$/i, 'AT query (ends with ?).'],
  [/^AT(?:I\d*)?$/i, 'Modem identification (AT/ATI).'],
  [
    /^AT\+?(?:CGMI|CGMM|CGMR|CGSN|GMI|GMM|GMR|GSN|CSQ|COPS|CIFSR|CIPSTATUS)$/i,
    'Standard read-only AT/status command.',
  ],
  [/^(?:HELP|\?|STATUS|INFO|VERSION|VER|PING|HEAP|MEM|UPTIME)\??$/i, 'Read-only status query.'],
  [/^(?!AT)[A-Z_]{1,32}\?$/, 'Short query ending with ?.'],
];

/** What is "blocked" is never sent, what is "trusted" only reads. */
export function classifyAgentSerialCommand(data: string): {
  tier: 'blocked' | 'trusted' | 'custom';
  reason: string;
} {
  const payload = data.trim();
  const obstacle = findObstacle(payload);
  if (obstacle) return { tier: 'blocked', reason: obstacle.reason };
  const trusted = TRUSTED.find(([fits]) => fits.test(payload));
  if (trusted) return { tier: 'trusted', reason: trusted[1] };
  return { tier: 'custom', reason: 'Custom serial payload — confirmation required.' };
}
