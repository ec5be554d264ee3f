#!/usr/bin/env node
/**
 * The command of an installed copy. It starts the highest version beside it and, where that fails before it is up, the
 * next lower one. No update replaces this file: it knows nothing of what a version holds but where its host lies.
 * Whatever folder it lies in, Node.js must be able to read it as either kind of module.
 */
const RESTART = 86;
/** Who closes a window that has stayed empty for longer than this, in ms, has met a version that does not work. */
const PATIENCE = 10_000;

Promise.all([import('node:child_process'), import('node:fs'), import('node:path')]).then(
  async ([{ spawn }, { existsSync, readdirSync, realpathSync }, { dirname, join }]) => {
    const command = realpathSync(process.argv[1]);
    const versions = join(dirname(command), 'versions');
    const env = { ...process.env, KUV_IDE_COMMAND: command };
    let args = process.argv.slice(2);
    /** For a restart, as the host wants them. */
    let next = [];
    let child;
    let isStopped = false;
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
      process.on(signal, () => {
        isStopped = true;
        child?.kill(signal);
      });
    }

    /** A text that sorts like its version; a pre-release comes before its release. */
    const rankOf = (name) =>
      name.replace(/\d+/g, (digits) => digits.padStart(12, '0')) + (name.includes('-') ? '' : '~');
    const installed = () =>
      readdirSync(versions)
        .filter((name) => /^\d/.test(name) && existsSync(join(versions, name, 'package.json')))
        .sort((a, b) => (rankOf(a) < rankOf(b) ? 1 : -1));

    /** Gives back its exit code, or nothing when it failed before it was up. */
    const run = (version) =>
      new Promise((resolve) => {
        const host = join(versions, version, 'dist', 'src', 'host.js');
        const begun = Date.now();
        let isUp = false;
        child = spawn(process.execPath, [host, ...args], {
          env,
          stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
        });
        child.on('message', (said) => {
          isUp = true;
          next = said.args ?? [];
        });
        child.on('error', () => resolve(undefined));
        child.on('exit', (code) => {
          const isWanted = code === 0 && Date.now() - begun < PATIENCE;
          resolve(isWanted || isUp || isStopped ? (code ?? 1) : undefined);
        });
      });

    let left = installed();
    if (left.length === 0)
      console.error(`quorvia: there is no version in ${versions}. Unpack the archive again.`);
    while (left.length > 0) {
      const version = left.shift();
      const code = await run(version);
      if (code === RESTART) {
        args = next;
        left = installed();
      } else if (code !== undefined) process.exit(code);
      else if (left.length > 0)
        console.error(`quorvia: version ${version} did not start; starting ${left[0]}.`);
    }
    process.exit(1);
  },
);
