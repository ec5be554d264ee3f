/**
 * The `ssh` command for what a person gives as the target. It is typed into a shell, so nothing may stand in it that
 * a shell acts on, nor an option that has `ssh` start a program here.
 */

/** Means nothing to any of the shells that a terminal may run: `,` splits words in one of them, `%` in another. */
const PLAIN_WORD = /^[\p{L}\p{N}_.@:/~+=-]+$/u;

/** Options without a value, any number in one word; then at most one that takes a value, there or as the next word. */
const OPTIONS = /^-([46AaCgKkNnqTtvXxYy]*)(?:([bcDiJLlmopRWw])(.*))?$/;

/** What `-o` may set, in lower case. */
const SETTINGS = new Set([
  'addressfamily',
  'ciphers',
  'compression',
  'connecttimeout',
  'forwardagent',
  'hostkeyalgorithms',
  'hostkeyalias',
  'hostname',
  'identitiesonly',
  'identityfile',
  'kexalgorithms',
  'loglevel',
  'macs',
  'passwordauthentication',
  'port',
  'preferredauthentications',
  'proxyjump',
  'pubkeyacceptedalgorithms',
  'pubkeyauthentication',
  'requesttty',
  'serveralivecountmax',
  'serveraliveinterval',
  'stricthostkeychecking',
  'tcpkeepalive',
  'user',
  'userknownhostsfile',
]);

type SshCommand =
  | { readonly command: string; readonly problem?: undefined }
  /** What is wrong, in words. */
  | { readonly command?: undefined; readonly problem: string };

/** `answer`: a target like `user@host`, options with it, or a whole `ssh` command line. */
export function readSshCommand(answer: string): SshCommand {
  const words = answer.split(/\s+/).filter(Boolean);
  if (words[0] === 'ssh') words.shift();
  const unusable = (part: string) => ({
    problem: `"${part}" cannot be used here. Type such a command into a terminal.`,
  });

  let target = '';
  const rest = words.values();
  for (const word of rest) {
    if (!PLAIN_WORD.test(word)) return unusable([...word].find((sign) => !PLAIN_WORD.test(sign)) ?? word);
    if (!word.startsWith('-')) {
      // A second one would be a command for the other side.
      if (target) return unusable(word);
      target = word;
      continue;
    }
    const [, flags, option, attached] = OPTIONS.exec(word) ?? [];
    if (!flags && !option) return unusable(word);
    if (!option) continue;
    const value: string = attached || rest.next().value || '';
    if (!PLAIN_WORD.test(value) || value.startsWith('-')) return unusable(`${word} ${value}`.trim());
    if (option === 'o' && !SETTINGS.has(value.split('=')[0]!.toLowerCase())) return unusable(value);
  }
  if (!/^[\p{L}\p{N}_:]/u.test(target)) return { problem: 'Name the host, like user@host.' };
  const [, host, port] = /^([^:]+):(\d+)$/.exec(target) ?? [];
  if (port) return { problem: `Write the port like this: ${host} -p ${port}` };
  return { command: ['ssh', ...words].join(' ') };
}
