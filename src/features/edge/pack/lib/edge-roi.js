/** The region of interest: the part of a picture that is looked at. */
const { MIN_BYTES, runFfmpeg } = require('./edge-ffmpeg.js');

const within = (value, least, most) => Math.min(Math.max(value, least), most);

/** Shares of the picture where no value is above 1, else pixels. Null when it names no region. */
function normalizeRoi(roi) {
  if (typeof roi !== 'object' || roi === null) return null;
  const [x, y] = [roi.x ?? 0, roi.y ?? 0];
  const [w, h] = [roi.w ?? roi.width ?? 1, roi.h ?? roi.height ?? 1];
  // `Number.isFinite` turns down text as well, so `'0.5'` names no region.
  if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) return null;
  // One value above 1 makes all four pixels: `w: 640` with `x: 0` means column 0.
  if (Math.max(x, y, w, h) > 1) {
    return { unit: 'px', x: Math.max(x, 0), y: Math.max(y, 0), w: Math.max(w, 1), h: Math.max(h, 1) };
  }
  const [left, top] = [within(x, 0, 1), within(y, 0, 1)];
  // The least size is applied first and the edge last, so the region cannot reach out of the
  // picture: `x: 0.98, w: 0.01` is widened to 0.05, then cut to about 0.02.
  return {
    unit: 'share',
    x: left,
    y: top,
    w: Math.min(within(w, 0.05, 1), 1 - left),
    h: Math.min(within(h, 0.05, 1), 1 - top),
  };
}

/** Empty when nothing is to be cut off. */
function ffmpegCropFilter(roi) {
  const region = normalizeRoi(roi);
  if (!region) return '';
  const { unit, x, y, w, h } = region;
  // `crop` wants width and height before the corner: 640 × 480 at 100, 50 gives
  // `crop=640:480:100:50`. Shares are left for ffmpeg to multiply, because the picture's size is
  // not known here.
  const values = unit === 'px' ? [w, h, x, y].map(Math.round) : [`iw*${w}`, `ih*${h}`, `iw*${x}`, `ih*${y}`];
  return `crop=${values.join(':')}`;
}

const WORDS = {
  late: 'ROI crop timeout',
  missing: 'ffmpeg required for ROI crop',
  failed: 'ROI crop failed',
  exited: 'ROI crop exited',
};

async function applyRoiToJpegBase64(dataBase64, roi, mimeType = 'image/jpeg') {
  const filter = ffmpegCropFilter(roi);
  // Without a region the data goes back as it came, with its own type; a cropped picture is JPEG
  // whatever it was before.
  if (!filter) return { ok: true, dataBase64, mimeType };
  const input = Buffer.from(dataBase64, 'base64');
  if (input.length < MIN_BYTES) return { ok: false, message: 'Empty frame for ROI crop' };
  const args = ['-i', 'pipe:0', '-frames:v', '1', '-vf', filter, '-f', 'image2pipe', '-vcodec', 'mjpeg'];
  const { picture, message } = await runFfmpeg(args, { input, limitMs: 15_000, words: WORDS });
  if (!picture) return { ok: false, message };
  return { ok: true, dataBase64: picture.toString('base64'), mimeType: 'image/jpeg' };
}

module.exports = { applyRoiToJpegBase64, ffmpegCropFilter, normalizeRoi };
