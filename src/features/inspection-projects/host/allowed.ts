/** Edge packs may start where they were written here, or where the person has agreed: anybody can write a "server.js". */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { UserData } from '../../userdata/host/userdata.ts';

const ALLOWED = 'edge-allowed.json';

export const allowPack = (userData: UserData, folder: string): void =>
  userData.trustIn(folder).writeJson(ALLOWED, true);

export const isAllowedPack = (userData: UserData, folder: string): boolean =>
  userData.trustIn(folder).readJson(ALLOWED, false);

/** Many projects have a server; this one has more. */
export const isPack = (folder: string): boolean =>
  folder !== '' && ['server.js', 'lib/edge-deploy.js'].every((file) => existsSync(join(folder, file)));
