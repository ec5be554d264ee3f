/** Writes the demos' projects out, as the build has packed them, and never over what somebody has made of them since. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { packedFiles } from '../../../packed.ts';
import { type Brought, startsIn } from '../../consent/host/consent.ts';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { hashOf } from '../../workspace/host/text.ts';
import type { WrittenProject } from '../channels.ts';
import { type Demo, demoNamed, demoOfPackage } from '../demos.ts';
import { INSTALL, SEED, SERVE } from '../setup.ts';

/** In a workspace's private folder: the hash of each file as it was written there. */
const WRITTEN = 'demo-files.json';

/** What starts in a project, by the file that says what it does. */
const STARTS = { 'package.json': INSTALL, 'database/seed.js': SEED, 'server.js': SERVE };

export function openProjects(userData: UserData) {
  const hashesOf = (folder: string) => userData.trustIn(folder).readJson<Record<string, string>>(WRITTEN, {});
  /** Anybody can give a folder a demo's name. */
  const isOwn = (folder: string) => {
    const hashes = hashesOf(folder);
    return Object.keys(STARTS).every((path) => Object.hasOwn(hashes, path));
  };

  /** Only the files that `isWanted`. */
  function write(demo: Demo, folder: string, isWanted: (path: string) => boolean = () => true): string[] {
    const hashes = hashesOf(folder);
    const written: string[] = [];
    try {
      for (const { path, text, base64 } of packedFiles(demo.slug)) {
        if (!isWanted(path)) continue;
        const content = text === undefined ? Buffer.from(base64!, 'base64') : Buffer.from(text);
        const file = join(folder, path);
        const there = existsSync(file) ? hashOf(readFileSync(file)) : undefined;
        const hash = hashOf(content);
        if (there !== undefined && there !== hash && there !== hashes[path]) continue;
        if (there !== hash) {
          atomicWriteUtf8FileSync(file, content);
          written.push(path);
        }
        hashes[path] = hash;
      }
    } finally {
      userData.trustIn(folder).writeJson(WRITTEN, hashes);
    }
    return written;
  }

  function sync(slug: string, folder: string): WrittenProject {
    const demo = demoNamed(slug);
    if (!demo) throw new Refusal(`Unknown demo template: ${slug || '(none)'}`);
    const written = write(demo, folder);
    const assets = written.filter(isAssetOf(demo.pack)).map((path) => basename(path));
    return { slug: demo.slug, written, assets };
  }

  return {
    isOwn,
    sync,
    /** Nothing where it was written here. */
    broughtBy: (folder: string): Brought =>
      startsIn(folder, 'To show the live preview', isOwn(folder) ? {} : STARTS),
    /** What was written here is restored before it starts. */
    hasServer: (folder: string): boolean => isOwn(folder) || existsSync(join(folder, 'server.js')),
    /** Does nothing in a folder that was not written here. */
    restore(folder: string): void {
      if (!isOwn(folder)) return;
      const manifest = join(folder, 'package.json');
      const demo = existsSync(manifest) && demoOfPackage(readFileSync(manifest, 'utf8'));
      if (demo) write(demo, folder);
    },
    /** Gives back the names in the pack's folder that were missing, or as an older version left them. */
    copyAssets(demo: Demo, folder: string): string[] {
      return write(demo, folder, isAssetOf(demo.pack)).map((path) => basename(path));
    },
  };
}

const isAssetOf = (pack: string | undefined) => (path: string) =>
  pack !== undefined && path.startsWith(`public/assets/${pack}/`);
