/** Edge packs may start where they were written here, or where the person has agreed: anybody can write a "server.js". */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Brought, keptIn, startsIn } from '../../consent/host/consent.ts';

/** By the file that says what it does. */
const STARTS = {
  'server.js': 'node server.js',
  'scripts/package-edge.sh': 'bash scripts/package-edge.sh',
  'scripts/deploy-edge.sh': 'bash scripts/deploy-edge.sh',
};

export const allowPack = (folder: string): void => keptIn(folder).add(Object.values(STARTS));

export const broughtByPack = (folder: string): Brought =>
  startsIn(folder, 'To run its gateway and to pack it for a plant', STARTS);

/** Many projects have a server; this one has more. */
export const isPack = (folder: string): boolean =>
  folder !== '' && ['server.js', 'lib/edge-deploy.js'].every((file) => existsSync(join(folder, file)));
