/*
 * Checks what readSshCommand makes of an answer: a command, a refusal that quotes the offending
 * part, or a hint at what is still needed.
 */
import { expect, test } from 'vitest';
import { readSshCommand } from './ssh.ts';

// Where the second column is undefined, the default of the parameter steps in: "pi@fe80::1" is
// expected as "ssh pi@fe80::1", and an answer that begins with "ssh " is expected unchanged.
test.each([
  ['ada@example.org', 'ssh ada@example.org'],
  [' ada@example.org -p 2222 ', 'ssh ada@example.org -p 2222'],
  ['ssh -vAi ~/.ssh/board -p2222 ada@10.0.0.7', 'ssh -vAi ~/.ssh/board -p2222 ada@10.0.0.7'],
  ['ssh -o ServerAliveInterval=30 -J ada@gate münchen.example', undefined],
  ['ssh://ada@example.org:2222', undefined],
  ['pi@fe80::1', undefined],
])('%s connects', (answer, command = answer.startsWith('ssh ') ? answer : `ssh ${answer}`) => {
  expect(readSshCommand(answer)).toEqual({ command });
});

// The second column includes the quotation marks of the message. For "ssh -p" no word is left as
// the value, so "-p " is trimmed and quoted as "-p".
test.each([
  ['ada@example.org; touch x', '";"'],
  ['ada@$(touch x)', '"$"'],
  ['ssh `touch x`', '"`"'],
  ['ada@example.org|sh', '"|"'],
  ['ada@example.org\u0003touch', '"\u0003"'],
  ['ada@example.org touch x', '"touch"'],
  ['-oProxyCommand=touch ada@example.org', '"ProxyCommand=touch"'],
  ['ssh -o proxycommand=touch ada@example.org', '"proxycommand=touch"'],
  ['ssh -F x ada@example.org', '"-F"'],
  ['ssh -p -oProxyCommand=touch ada@example.org', '"-p -oProxyCommand=touch"'],
  ['ssh -p', '"-p"'],
  ['ssh - ada@example.org', '"-"'],
])('%j is refused for %s', (answer, part) => {
  expect(readSshCommand(answer).problem).toContain(`${part} cannot be used here`);
});

test.each([
  ['', 'Name the host'],
  ['ssh', 'Name the host'],
  ['@example.org', 'Name the host'],
  ['ada@example.org:2222', 'ada@example.org -p 2222'],
])('%j needs more', (answer, problem) => {
  expect(readSshCommand(answer).problem).toContain(problem);
});
