/** Tells whether something moves: two pictures of a still scene are compressed to nearly the same bytes. */

/** So many bytes of each picture are compared. */
const MOST = 16_384;
const SHORTEST = 32;

/** The part of a picture that is compared: all that needs to be kept of the one before. */
const beginningOf = (base64) => Buffer.from(base64, 'base64').subarray(0, MOST).toString('base64');

function detectMotion(previous, next, threshold = 0.015) {
  if (!previous || previous.length < SHORTEST) return { motion: true, score: 1, reason: 'first_frame' };
  if (!next || next.length < SHORTEST) return { motion: false, score: 0, reason: 'empty_frame' };
  const score = bufferDiffRatio(Buffer.from(previous, 'base64'), Buffer.from(next, 'base64'));
  const motion = score >= threshold;
  return { motion, score, reason: motion ? 'motion' : 'static' };
}

/** The share of bytes that differ. */
function bufferDiffRatio(one, other) {
  const length = Math.min(one.length, other.length, MOST);
  if (length < SHORTEST) return 1;
  let different = 0;
  for (let at = 0; at < length; at++) if (one[at] !== other[at]) different++;
  return different / length;
}

module.exports = { beginningOf, bufferDiffRatio, detectMotion };
