/*
 * Checks what the command rules answer for a line of text: an empty string where it may run, else
 * the reason of the first rule that it meets. Three tables go to the host's validator: commands
 * that run, refused ones, and spellings of one recursive delete. The last two tests ask the page's
 * shorter list, and whether a line may publish a folder. No command is executed.
 */
import { expect, test } from 'vitest';
import { publishes, shellBlockReason, validateAgentTerminalCommand } from './command-rules.ts';

const CHAINING = 'Shell chaining/operators are not allowed; use one simple command.';
const ROOT = 'Blocked dangerous command: rm -rf /';
const ROOT_OR_HOME = 'Blocked deleting the filesystem root or home directory.';

// The long echo sits on the limit: 5 characters and 7,995 more make 8,000, which still passes.
test.each([
  'npm test',
  'NPM.CMD install',
  '/usr/bin/git status',
  'git add .',
  'ls > files.txt',
  '"node" server.js',
  'echo a\tb',
  './vendor/bin/phpunit',
  'node_modules/.bin/eslint .',
  'rm -rf ./build',
  'rm -rf {dist,packages/{a,b}}/*',
  'rm -rf ~/project/build',
  'rm -rf $HOME/project/build',
  'rm -rf $BUILD',
  'rm "a / b"',
  'mkdir -p src/{pages,parts}',
  "grep -E '^a$' x",
  "grep -E '(a|b)' x",
  'git commit -m "Don\'t wait; round & add"',
  "node -e 'console.log(`${1}`); f()'",
  String.raw`find . -name a -exec wc {} \;`,
  `echo ${'x'.repeat(7_995)}`,
])('%s runs', (command) => expect(validateAgentTerminalCommand(command)).toBe(''));

// One x more makes 8,001. Dangers are looked for before operators, so the sudo row with a
// semicolon gets the root refusal. The row with an empty reason does run: its escaped quote leaves
// the & inside the quotes.
test.each([
  ['  ', 'Empty command.'],
  [`echo ${'x'.repeat(7_996)}`, 'Command is too long.'],
  ['ls\nrm x', 'Command cannot contain line breaks or null bytes.'],
  ['rm -rf /', ROOT],
  ['sudo rm  -rf /; ls', ROOT],
  ['mkfs.ext4 x', 'Blocked dangerous filesystem formatting command (mkfs).'],
  ['dd if=/dev/zero', 'Blocked dangerous raw disk command (dd).'],
  ['chmod 777 .', 'Blocked dangerous permission command (chmod 777).'],
  ['npm test && npm run build', CHAINING],
  ['npm test 2>&1', CHAINING],
  ['cat a | grep b', CHAINING],
  ['echo $(whoami)', CHAINING],
  ['diff <(whoami) a', CHAINING],
  [String.raw`rm -r $'\x2f'`, CHAINING],
  ['echo "$(whoami)"', CHAINING],
  ["echo 'a' | sh 'b'", CHAINING],
  ["echo don't; ls", CHAINING],
  [String.raw`echo "a\" & ls "b`, ''],
  ['>', 'Could not parse the command.'],
  ['>git sudo ls', 'Could not parse the command.'],
  ['sudo npm install', expect.stringContaining('The command "sudo" is not allowlisted')],
  ["'my tool' x", expect.stringContaining('"my tool"')],
  ['vendor/bin/tools/phpunit', expect.stringContaining('"phpunit"')],
  ['/opt/vendor/bin/phpunit', expect.stringContaining('"phpunit"')],
  ['vendor/bin/../../x', expect.stringContaining('"x"')],
])('%s is refused', (command, reason) => expect(validateAgentTerminalCommand(command)).toEqual(reason));

test.each([
  ...[
    '~',
    '$HOME',
    '"$HOME"',
    "'/'",
    '/*',
    '~/',
    '~/*',
    '"$HOME"/*',
    '-- build /',
    '--force ~ x',
    '~>log',
    '"$BUILD"/*',
    '$OUT/$NAME/',
    '/{etc,usr}',
    '{build,}/*',
    '$"/"',
  ].map((operands) => `rm -r ${operands}`),
  '/bin/rm -r ~',
  '"rm" -rf /',
  '\\rm -rf /',
])('%s is refused', (command) => expect(validateAgentTerminalCommand(command)).toBe(ROOT_OR_HOME));

test('the page blocks the worst by itself and leaves the rest to the person', () => {
  expect(shellBlockReason('sudo rm -rf /')).toBe('Recursive root deletion is blocked.');
  expect(shellBlockReason('chmod 777 x')).toBe('Unsafe permission change (chmod 777) is blocked.');
  expect(shellBlockReason('sudo npm install')).toBe('');
});

// In npx prisma migrate deploy the word deploy fits, but migrate vetoes it.
test.each([
  [
    true,
    `npx netlify deploy --prod --dir=dist|npx surge ./dist shop.surge.sh|npx surge|npx vercel --prod|npx vercel@latest|npx gh-pages -d build
    node_modules/.bin/gh-pages -d dist|npm run deploy|npm run deploy:prod|yarn deploy|npx firebase deploy --only hosting|npx ftp-deploy
    npx wrangler pages deploy dist|npx localtunnel --port 8000|npx ngrok http 3000|npm publish --access public|pnpm publish -r|vite build && surge dist`,
  ],
  [
    false,
    `npm install --save-dev gh-pages|npm i surge|npx prisma migrate deploy|npx vercel env pull|npx vercel login|npx netlify dev|npm run build
    npx vitest run src/deploy.test.ts|npx eslint deploy/|npx hardhat run scripts/deploy.js|npm run vercel-build|npm test`,
  ],
])('a line that may put a folder online is known: %s', (expected, lines) => {
  const all = lines.split(/\||\n\s*/).filter(Boolean);
  // Collecting the lines with a wrong verdict makes a failure name them.
  expect(all.filter((line) => publishes(line.split(' ')) !== expected)).toEqual([]);
});
