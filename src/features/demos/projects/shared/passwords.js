const { randomBytes, scryptSync, timingSafeEqual } = require('node:crypto');

/** Salt, cost and hash in one text, so that the cost can rise without spoiling what is stored. */
function hashPassword(password) {
  const [salt, cost] = [randomBytes(16), 16384];
  const hash = scryptSync(String(password), salt, 32, { N: cost });
  return ['scrypt', cost, salt.toString('hex'), hash.toString('hex')].join('$');
}

function verifyPassword(password, stored) {
  const [kind, cost, salt, hash] = String(stored).split('$');
  if (kind !== 'scrypt' || !/^[0-9a-f]{64}$/.test(hash)) return false;
  try {
    const offered = scryptSync(String(password), Buffer.from(salt, 'hex'), 32, { N: Number(cost) });
    return timingSafeEqual(offered, Buffer.from(hash, 'hex'));
  } catch {
    return false;
  }
}
