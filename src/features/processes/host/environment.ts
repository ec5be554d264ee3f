/** The environment of programs: the one that the person's own shell has, so that both find the same programs. */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { userInfo } from 'node:os';
import { delimiter } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { enrichShellPathEnv } from '../../../search-path.ts';
import { signalGroup } from './groups.ts';

export type Environment = Record<string, string | undefined>;

/** Copied anew for each program: what it adds is its own affair. */
export async function personalEnvironment(): Promise<Environment> {
  const own = withoutOurs(process.env);
  // A host that was started from a terminal has all that the shell there had.
  if (process.platform === 'win32' || own.TERM) return enrichShellPathEnv(own);
  patience ??= Promise.race([readShell(own), sleep(PATIENCE_MS)]);
  await patience;
  const { PATH, ...rest } = fromShell;
  // A login shell may begin its search path anew.
  const folders = new Set([PATH, own.PATH].flatMap((path) => path?.split(delimiter) ?? []));
  return enrichShellPathEnv({ ...own, ...rest, PATH: [...folders].join(delimiter) });
}

/** Our own settings, some of which are secret, and what tells of the terminal that the host was started from. */
const OURS =
  /^(KUV_IDE_.*|_|PWD|OLDPWD|SHLVL|COLUMNS|LINES|TERMCAP|TERM_PROGRAM(_VERSION)?|VTE_VERSION|TMUX(_PANE)?|STY|WINDOW(ID)?)$/;

const withoutOurs = (env: Readonly<Environment>): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !OURS.test(name)));

/** What npm sets for the script that it runs; the editor only where the person has chosen none. */
const OF_NPM = /^(npm_.*|INIT_CWD=.*|NODE=.*|COLOR=.*|EDITOR=(vi|notepad\.exe))$/s;

/** For `npm start`: the environment that the person started it in. */
export function withoutNpm(env: Readonly<Environment>): Environment {
  if (env.npm_lifecycle_event === undefined) return { ...env };
  const own = Object.entries(env).filter(([name, value]) => !OF_NPM.test(`${name}=${value}`));
  return Object.fromEntries(
    own.map(([name, value = '']) => [name, /^path$/i.test(name) ? withoutNpmFolders(value) : value]),
  );
}

/** npm puts its packages' commands before everything else, and a folder of its own behind them. */
function withoutNpmFolders(path: string): string {
  const folders = path.split(delimiter);
  return folders
    .slice(folders.findLastIndex((folder) => /[\\/]node-gyp-bin$/.test(folder)) + 1)
    .join(delimiter);
}

const PROXIES = ['https_proxy', 'http_proxy', 'no_proxy'].flatMap((name) => [name, name.toUpperCase()]);

/** So long, in ms, programs wait for the shell; those that start later have what it says by then. */
const PATIENCE_MS = 5_000;
const SHELL_LIMIT_MS = 30_000;
let fromShell: Environment = {};
let patience: Promise<unknown> | undefined;

async function readShell(own: Environment): Promise<void> {
  fromShell = await askShell(own);
  // What the host itself asks over the network takes the same way.
  for (const name of PROXIES) if (fromShell[name]) process.env[name] ||= fromShell[name];
}

/**
 * Started from a desktop, the host knows little of what the person's shell sets up. A shell that does not answer
 * adds nothing.
 */
export function askShell(env: Environment): Promise<Environment> {
  const shell = env.SHELL || userInfo().shell || '/bin/sh';
  if (!/\/(ba|z|fi|da|k)?sh$/.test(shell)) return Promise.resolve({});
  const mark = randomUUID();
  const line = `'${process.execPath}' -p '"${mark}" + JSON.stringify(process.env) + "${mark}"'`;
  return new Promise((resolve) => {
    const child = spawn(shell, ['-ilc', line], {
      // Many have their shell begin with tmux where it does not run in one already.
      env: { ...env, TMUX: 'none' },
      // A session of its own: an interactive shell takes hold of its terminal.
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const patience = setTimeout(() => {
      signalGroup(child.pid!, 'SIGKILL');
      child.stdout.destroy();
    }, SHELL_LIMIT_MS);
    let said = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => (said += text));
    child.on('error', () => resolve({}));
    child.on('close', () => {
      clearTimeout(patience);
      const [, found] = said.split(mark);
      resolve(found ? withoutOurs(JSON.parse(found)) : {});
    });
  });
}
