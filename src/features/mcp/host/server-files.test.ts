/*
 * Builds a small folder on disk, asks filesOf which paths belong to a server started by a given
 * command line, and compares the answer with the table. The files must exist before a row runs,
 * since filesOf looks on the disk for what the command's words name. The paths asked about need
 * not exist: they are only compared with the places found.
 */
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { makeHome } from '../../../../test/home.ts';
import type { ServerEntry } from '../records.ts';
import { filesOf } from './server-files.ts';

/**
 * The row "npm run mcp" expects src/mcp/main.ts, which is reached only through the second script.
 */
const scripts = { mcp: 'npm run serve -- --fast', serve: 'tsx src/mcp/main.ts' };
/**
 * Contents do not matter for the empty ones, only that they are there: tools/hook.js is left out,
 * so its row finds no place, while tools/server.js makes all of tools count.
 */
const home = makeHome({
  'w/package.json': JSON.stringify({ scripts }),
  ...Object.fromEntries(
    [
      'server.js',
      'run.sh',
      'data.db',
      'tools/server.js',
      'pkg/server.py',
      'src/mcp/main.ts',
      'docs/a.md',
    ].map((name) => [`w/${name}`, '']),
  ),
});
afterAll(() => home.remove());
const folder = join(home.folder, 'w');

// For "node tools/server" no such file exists, but server.js in tools matches without its ending,
// so tools counts and the server.js above it does not.
test.each<[string, string, string, Partial<ServerEntry>?]>([
  ['node tools/server.js', 'tools/server.js tools/lib/db.js node_modules/x/index.js', 'server.js src/app.ts'],
  [`node ${folder}/tools/server.js`, 'tools/server.js', 'server.js'],
  ['node --import=./tools/hook.js /opt/x.js', '', 'server.js'],
  ['node --import=./tools/server.js /opt/x.js', 'tools/server.js', 'server.js'],
  ['node tools/server', 'tools/server.js', 'server.js'],
  ['node server.js', 'server.js lib/db.js', ''],
  ['docker compose run mcp', 'compose.yaml docker-compose.override.yml', 'server.js'],
  ['./run.sh', 'run.sh src/app.ts', ''],
  ['node server.js', 'tools/server.js', 'src/app.ts', { cwd: 'tools' }],
  ['npx x-server', '.npmrc tools/.npmrc', 'src/app.ts', { cwd: 'tools' }],
  ['python -m pkg.server', 'pkg/server.py pkg/db.py', 'server.js'],
  ['python3 -m mcp_server_time', 'mcp.py json/__init__.py', 'src/app/views.py src/app.js README.md'],
  ['x-server', 'pkg/server.py', 'server.js', { env: { PYTHONPATH: 'pkg', MODE: 'tools' } }],
  ['npm run mcp', 'package.json .npmrc src/mcp/main.ts src/mcp/db.ts', 'src/app.ts README.md'],
  ['npx tsx src/mcp/main.ts', 'src/mcp/main.ts package.json tsconfig.json', 'src/app.ts'],
  ['sh -c "cd tools && node server.js"', 'tools/server.js server.js', ''],
  ['deno run -A /opt/x.ts', 'deno.json', 'src/app.ts'],
  ['go run .', 'main.go lib/a.go', ''],
  ['uv run a-server', 'src/a.py', ''],
  ['just serve', 'justfile', ''],
  // These come from elsewhere, and work on the folder.
  ['npx -y @x/server-files .', 'package.json', 'server.js src/app.ts README.md'],
  [`uvx x-git --repository ${folder}`, 'pyproject.toml', 'server.js'],
  ['uvx x-sqlite --db-path data.db', 'data.db', 'server.js'],
  [`docker run -v ${folder}:/w x/y`, 'Dockerfile', 'server.js'],
  ['npx -y @x/server-files docs', 'docs/a.md', 'src/app.ts'],
  ['github-server stdio', '', 'server.js src/app.ts package.json'],
])('%s is made of %j, not of %j', (line, own, others, more = {}) => {
  // A quoted part stays one argument: sh gets "-c" and then "cd tools && node server.js".
  const [command, ...args] = line.match(/"[^"]*"|\S+/g)!.map((part) => part.replaceAll('"', ''));
  const isOwn = filesOf(folder, { command: command!, args, env: {}, cwd: '', disabled: false, ...more });
  // Without the trim an empty column would add an empty name, which join turns into the folder
  // itself.
  const paths = `${own} ${others}`.trim().split(/\s+/);
  // Own paths come first and filter keeps their order, so one missing or one too many changes the
  // string.
  expect(paths.filter((path) => isOwn(join(folder, path))).join(' ')).toBe(own);
});
