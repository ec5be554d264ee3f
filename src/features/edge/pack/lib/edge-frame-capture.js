/** Takes one picture from a camera: an RTSP stream, a snapshot address, or a file that something else renews. */
const { readFile, stat } = require('node:fs/promises');
const { extname, isAbsolute, relative, resolve, sep } = require('node:path');
const { MAX_BYTES, MIN_BYTES, runFfmpeg } = require('./edge-ffmpeg.js');
const { ask, hideAddresses } = require('./edge-requests.js');
const { applyRoiToJpegBase64, ffmpegCropFilter } = require('./edge-roi.js');

/**
 * The functions are declared further down and hoisted, so the table can name them here. Each is
 * called with the source, the region and the root folder, and those that need less ignore the
 * rest.
 */
const CAPTURES = { rtsp: captureStream, http: captureSnapshot, snapshot: captureSnapshot, file: readPicture };

/** Gives `{ ok: true, dataBase64, mimeType }` or `{ ok: false, message }`; never fails. */
async function captureFrame(camera, rootDir) {
  const source = String(camera.source ?? '').trim();
  if (!source) return refuse('Camera source missing');
  const type = String(camera.sourceType || 'auto').toLowerCase();
  const mode = type === 'auto' ? modeOf(source) : type;
  // `hasOwn` keeps a type such as `constructor` from finding something inherited by the table.
  if (!Object.hasOwn(CAPTURES, mode)) return refuse(`Unknown sourceType: ${type}`);
  try {
    // Without `await` a rejected capture would leave the function past the `catch` below.
    return await CAPTURES[mode](source, camera.roi, rootDir);
  } catch (error) {
    // An address may hold the camera's login.
    const message = mode === 'file' ? error.message : error.message.replaceAll(source, 'source');
    return refuse(hideAddresses(message, 'source'));
  }
}

const refuse = (message) => ({ ok: false, message });

/**
 * What begins with neither scheme is taken for a path below the root folder.
 */
function modeOf(source) {
  if (/^rtsp:\/\//i.test(source)) return 'rtsp';
  return /^https?:\/\//i.test(source) ? 'http' : 'file';
}

const WORDS = {
  late: 'ffmpeg timeout capturing RTSP frame',
  missing: 'ffmpeg not found — install ffmpeg on the edge host for RTSP cameras',
  failed: 'ffmpeg spawn failed',
  exited: 'ffmpeg exited',
};

async function captureStream(source, roi) {
  const filter = ffmpegCropFilter(roi);
  // The crop is done in the same run that takes the picture, so the frame is compressed once and
  // not twice.
  const crop = filter ? ['-vf', filter] : [];
  const output = ['-f', 'image2pipe', '-vcodec', 'mjpeg'];
  const args = ['-rtsp_transport', 'tcp', '-i', source, '-frames:v', '1', ...crop, ...output];
  const { picture, message } = await runFfmpeg(args, { limitMs: 20_000, words: WORDS });
  if (!picture) throw new Error(message);
  return { ok: true, dataBase64: picture.toString('base64'), mimeType: 'image/jpeg' };
}

async function captureSnapshot(source, roi) {
  const { ok, status, type, body } = await ask(source, { limitMs: 15_000, most: MAX_BYTES });
  if (!ok) throw new Error(`HTTP ${status}`);
  if (body.length < MIN_BYTES) throw new Error('Empty snapshot');
  // `ask` hands over at most `MAX_BYTES + 1` bytes; the one extra byte is what tells a picture
  // that was cut off from one that just fits.
  if (body.length > MAX_BYTES) throw new Error('Snapshot too large');
  // A camera that wants a login often says 200 all the same. A model would find that page quite safe.
  if (/^\s*[<{]/.test(body.toString('latin1', 0, 100))) {
    throw new Error('A page came in place of a picture. Does the camera need a login?');
  }
  // `image/png; name=a` becomes `image/png`; a camera that sends no type is taken to send JPEG.
  return applyRoiToJpegBase64(body.toString('base64'), roi, type?.split(';')[0].trim() || 'image/jpeg');
}

const TYPES = { '.png': 'image/png', '.webp': 'image/webp', '.gif': 'image/gif' };

async function readPicture(source, roi, rootDir) {
  // Without its leading slash `/data/cam.jpg` means a file in the project, not one at the top of
  // the disk.
  const file = resolve(rootDir, source.replace(/^[\\/]+/, ''));
  // A name such as `..cam.jpg` is still inside, hence the test for the separator. On Windows a
  // file on another drive gives an absolute path.
  const inside = relative(rootDir, file);
  if (inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
    throw new Error('Path outside project root');
  }
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile()) throw new Error(`File not found: ${source} (in this project's folder)`);
  // The size is checked before reading, so a huge file does not get into memory.
  if (found.size < MIN_BYTES) throw new Error('Empty image file');
  if (found.size > MAX_BYTES) throw new Error('Image file too large');
  const picture = await readFile(file);
  return applyRoiToJpegBase64(
    picture.toString('base64'),
    roi,
    TYPES[extname(file).toLowerCase()] ?? 'image/jpeg',
  );
}

module.exports = { captureFrame };
