/** Folders of real files that the host writes out or runs, as the build has packed them (`scripts/pack-demos.js`). */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from './bridge/host/bridge.ts';

/** Seen from what is built of the sources, or from the sources themselves. */
const PACKS = ['../demos', '../dist/demos'].map((path) => join(import.meta.dirname, path));

interface PackedFile {
  readonly path: string;
  readonly text?: string;
  readonly base64?: string;
}

export function packedFiles(name: string): readonly PackedFile[] {
  const pack = PACKS.map((folder) => join(folder, `${name}.json`)).find((file) => existsSync(file));
  if (!pack) throw new Refusal(`Template file missing: ${name}.json`);
  return JSON.parse(readFileSync(pack, 'utf8'));
}
