/*
 * Checks the environment that programs are given: freed of what npm and the application put there,
 * and completed by what the person's shell exports. The shell tests start a real bash on a
 * `.bash_profile` in a temporary home, and are skipped on Windows.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { askShell, personalEnvironment, withoutNpm } from './environment.ts';

test('npm leaves nothing behind in the environment that it was started in', () => {
  // The person's own PATH holds a `node_modules/.bin` too, which has to survive while those that
  // npm put in front go.
  const own = {
    PATH: ['/home/ann/node_modules/.bin', '/usr/bin'].join(delimiter),
    HOME: '/home/ann',
    KUV_IDE_APP_URL: 'https://platform.example',
  };
  const npm = {
    npm_lifecycle_event: 'start',
    npm_config_user_agent: 'npm/11',
    INIT_CWD: '/quorvia',
    NODE: '/usr/bin/node',
    COLOR: '1',
    EDITOR: 'vi',
    PATH: ['/quorvia/node_modules/.bin', '/node_modules/.bin', '/npm/node-gyp-bin', own.PATH].join(delimiter),
  };
  expect(withoutNpm({ ...own, ...npm })).toEqual(own);
  // The same names without npm's other traces are the person's choice, and stay.
  const chosen = { ...own, EDITOR: 'nano', NODE: 'mine', npm_config_registry: 'https://npm.example' };
  expect(withoutNpm(chosen)).toEqual(chosen);
});

test('programs see nothing of our settings and of the terminal around us', async () => {
  const ours = { TERM: 'xterm', KUV_IDE_CLIENT_ERROR_TOKEN: 'secret', TMUX: '/tmp/tmux', SHLVL: '3' };
  for (const [name, value] of Object.entries(ours)) vi.stubEnv(name, value);
  vi.stubEnv('GREETING', 'hello');
  const env = await personalEnvironment();
  // The stubs go before the result is looked at, so `GREETING` is found only if the result is a
  // copy of its own.
  vi.unstubAllEnvs();
  expect(Object.keys(ours).filter((name) => name in env)).toEqual(['TERM']);
  expect(env.GREETING).toBe('hello');
});

test.skipIf(process.platform === 'win32')(
  'a host that was started from a desktop asks the shell',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'shell-'));
    const env = { HOME: home, PATH: '/usr/bin:/bin', SHELL: '/bin/bash' };
    // The profile prints a word of its own, and the value holds an apostrophe and a line break:
    // neither may upset the reading of the variables.
    writeFileSync(
      join(home, '.bash_profile'),
      `echo hello; export PATH="$HOME/bin:$PATH" GREETING="it's
me"`,
    );
    expect(await askShell(env)).toMatchObject({
      PATH: expect.stringMatching(`^${home}/bin:`),
      GREETING: "it's\nme",
    });
    // `env` names no TMUX. If the shell saw none either, the profile would start tmux in its place
    // before reaching the export.
    writeFileSync(join(home, '.bash_profile'), '[ -z "$TMUX" ] && exec tmux; export GREETING=hello');
    expect((await askShell(env)).GREETING).toBe('hello');
    // A profile that ends the shell early gives an empty object, not a rejection.
    writeFileSync(join(home, '.bash_profile'), 'exit 1');
    expect(await askShell(env)).toEqual({});
    // An empty executable file stands in for a shell that starts but tells nothing.
    const odd = join(home, 'oddsh');
    writeFileSync(odd, '');
    chmodSync(odd, 0o755);
    expect(await askShell({ ...env, SHELL: odd })).toEqual({});
    rmSync(home, { recursive: true });
  },
);

test.skipIf(process.platform === 'win32')(
  'programs wait no longer than a moment for a slow shell, and have what it says once it has come',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'shell-'));
    // The profile waits for a file that the test writes, so the test decides when the shell is
    // done, however fast the machine is.
    const slow = 'until [ -e "$HOME/ready" ]; do sleep 0.1; done; export GREETING=late';
    writeFileSync(join(home, '.bash_profile'), slow);
    for (const [name, value] of Object.entries({ TERM: '', HOME: home, SHELL: '/bin/bash' }))
      vi.stubEnv(name, value);
    expect(await personalEnvironment()).not.toHaveProperty('GREETING');
    writeFileSync(join(home, 'ready'), '');
    // The shell looks for the file every 0.1 seconds and answers some time after, hence the
    // repeated asking; later calls have to pick up the late answer.
    await expect.poll(async () => (await personalEnvironment()).GREETING).toBe('late');
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  },
);
