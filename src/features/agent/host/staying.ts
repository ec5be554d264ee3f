/** What commands do beyond the open folder or this machine unless their line says so: without that they are told not to. */

const NPX = String.raw`^(npx(?:\s+-\S+)*\s+`;
const HERE = '127.0.0.1';

const WORDED: readonly (readonly [command: RegExp, worded: string])[] = [
  // Python unpacks whatever place an archive names, also the person's home.
  [/(\s-m\s+tarfile)(?=\s)(?!.*\s--filter\b)/, '$1 --filter data'],
  // These show all files of a folder to everybody in the same network, the guests of a practice for example.
  [/(\s-m\s+http\.server)(?!\S)(?!.*\s(?:-b|--bind)\b)/, `$1 --bind ${HERE}`],
  [new RegExp(String.raw`${NPX}http-server(?:@\S+)?)(?!\S)(?!.*\s-a\b)`), `$1 -a ${HERE}`],
  [new RegExp(String.raw`${NPX}live-server(?:@\S+)?)(?!\S)(?!.*\s--host\b)`), `$1 --host=${HERE}`],
  [
    new RegExp(String.raw`${NPX}serve(?:@\S+)?)(?!\S)(?!.*\s(?:-p|-l|--listen)\b)`),
    `$1 -l tcp://${HERE}:3000`,
  ],
  [
    new RegExp(String.raw`${NPX}serve(?:@\S+)?(?:\s.*)?)\s(?:-p|-l|--listen)[\s=]+(\d+)(?!\S)`),
    `$1 -l tcp://${HERE}:$2`,
  ],
];

export const stayingHere = (command: string): string =>
  WORDED.reduce((line, [found, worded]) => line.replace(found, worded), command);
