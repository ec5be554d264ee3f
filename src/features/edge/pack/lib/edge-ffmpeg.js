/** Lets ffmpeg make one JPEG picture. */
const { spawn } = require('node:child_process');

/** The largest picture that is looked at, in bytes. */
const MAX_BYTES = 2_800_000;
const MIN_BYTES = 32;
const MOST_SAID = 2_000;

/**
 * Gives `{ picture }`, or `{ message }` with the reason why there is none: `words` has one for `late`, `missing` and
 * `failed`, and `exited` for when ffmpeg says nothing itself.
 */
function runFfmpeg(args, { input, limitMs, words }) {
  return new Promise((resolve) => {
    const pieces = [];
    let length = 0;
    let said = '';
    const child = spawn('ffmpeg', ['-hide_banner', '-loglevel', 'error', ...args, '-'], {
      stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    const settle = (outcome) => {
      clearTimeout(limit);
      child.kill('SIGKILL');
      resolve(outcome);
    };
    const limit = setTimeout(() => settle({ message: words.late }), limitMs);

    child.on('error', (error) =>
      settle({ message: error.code === 'ENOENT' ? words.missing : error.message || words.failed }),
    );
    child.stdout.on('data', (piece) => {
      length += piece.length;
      if (length > MAX_BYTES) child.kill('SIGKILL');
      else pieces.push(piece);
    });
    child.stderr.setEncoding('utf8').on('data', (text) => {
      said = (said + text).slice(0, MOST_SAID);
    });
    child.on('close', (code, signal) => {
      if (code === 0 && length >= MIN_BYTES) settle({ picture: Buffer.concat(pieces) });
      else settle({ message: said.trim() || `${words.exited} ${code ?? signal}` });
    });
    // It may end before it has read everything.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

module.exports = { MAX_BYTES, MIN_BYTES, runFfmpeg };
