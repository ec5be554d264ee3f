/*
 * Holds the records in `demos.ts` against the project folders they describe, then runs each
 * project. The first test covers the lookups alone; the others repeat for every slug that the
 * packing script lists, so a new folder is checked as soon as it is listed. File checks read what
 * `filesOf` delivers, while the last two tests start a server and look at its answers and its data
 * folder.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { filesOf, slugs } from '../../../scripts/pack-demos.js';
import { startProject } from '../../../test/demo-project.ts';
import { addressOf, demoNamed, demoOfPackage, demos } from './demos.ts';

const PACKAGES = join(import.meta.dirname, '../../../node_modules');
/**
 * Captures package, file and hash; the version is matched but not kept. At most 80 characters may
 * lie between the address and its hash, so the two have to stay close together in the scripts.
 */
const PLAYER = /cdn\.jsdelivr\.net\/npm\/([@\w/-]+)@[\d.]+\/([^']+)'[\s\S]{0,80}?'sha384-([^']+)'/g;

test('a demo is found by its names and by its package, and nothing else is', () => {
  const cases = { ' Space-Tech ': 'satellite', campus: 'campus-connect', 'smart-farm': 'smart-farming' };
  for (const [name, slug] of Object.entries(cases)) expect(demoNamed(name)?.slug).toBe(slug);
  for (const name of ['', 'shop']) expect(demoNamed(name)).toBeUndefined();
  expect(demoOfPackage('{ "name": " launch-countdown-demo " }')?.slug).toBe('launch');
  // Empty text fails to parse and is caught; `null` and `{}` parse but have no name, which becomes
  // the text "undefined" and fits no record.
  for (const text of ['', 'null', '{}', '{ "name": "my-app" }']) expect(demoOfPackage(text)).toBeUndefined();
  // Nine slugs and fourteen aliases make 23. A name used twice would shrink the set, and the
  // lookup would find only the first of its owners. A new name changes this number.
  expect(new Set(demos.flatMap(({ slug, aliases }) => [slug, ...aliases])).size).toBe(23);
});

describe.each(slugs())('the project of %s', (slug) => {
  const demo = demoNamed(slug)!;
  const files = filesOf(slug);
  const textOf = (path: string) => files.find((file) => file.path === path)!.content.toString();

  test('agrees with its record', async () => {
    // `toBe` asks for the very same record, so the package name and the slug must lead to one
    // demo.
    expect(demoOfPackage(textOf('package.json'))).toBe(demo);
    expect(textOf('.env.example')).toContain(`PORT=${demo.port}\n`);
    expect(textOf('README.md')).toContain(`localhost:${demo.port}`);
    expect(textOf('.gitignore')).toContain('node_modules/\n');
    expect(textOf('server.js')).toContain(String(demo.port));
    const { steps } = await demo.steps!();
    const opened = steps.flatMap(({ opens = [] }) => opens);
    expect(files.map(({ path }) => path)).toEqual(expect.arrayContaining(opened));
    // An entry in a step's `files` counts as the beginning of a path, so it can stand for one file
    // or for a whole folder.
    const isMade = (path: string) =>
      steps.some((step) => step.files?.some((start) => path.startsWith(start)));
    // Collecting the leftovers instead of a yes or no lets a failure name the files that no step
    // makes.
    expect(files.flatMap(({ path }) => (isMade(path) ? [] : path))).toEqual([]);
    if (demo.pack)
      expect(files.some(({ path }) => path.startsWith(`public/assets/${demo.pack}/`))).toBe(true);
  });

  test('loads from the network only what it knows the hash of', () => {
    const scripts = files.filter(({ path }) => path.endsWith('.js')).map(({ content }) => content.toString());
    for (const [, name, file, hash] of scripts.join('').matchAll(PLAYER)) {
      // The hash is compared with the installed package, so an update that changes the file's
      // bytes needs a new hash in the project too.
      const player = readFileSync(join(PACKAGES, name!, file!));
      expect(hash).toBe(createHash('sha384').update(player).digest('base64'));
    }
    for (const { path, content } of files) expect(content.includes('<script src="http'), path).toBe(false);
  });

  test('has nothing left to include, and runs', async () => {
    for (const { path, content } of files) expect(content.includes('@include'), path).toBe(false);
    const project = await startProject(slug);
    // The record's address has the demo's fixed port; only its path is kept and put on the port
    // where this project runs.
    const page = await fetch(new URL(new URL(addressOf(demo)).pathname, project.url));
    expect([page.status, await page.text()]).toEqual([200, textOf(`public/${demo.page}`)]);
    // So another website asks, under its own name or under one that leads here.
    for (const headers of [{ origin: 'http://elsewhere.example' }, { host: 'elsewhere.example' }]) {
      const [{ statusCode }] = await once(get(project.url, { headers }), 'response');
      expect(statusCode).toBe(403);
    }
    // The second server gets the port of the running one, so it must collide. `NODE_PATH` lets it
    // find its packages without an install in the project folder.
    const env = { ...process.env, PORT: new URL(project.url).port, NODE_PATH: PACKAGES };
    const second = spawnSync(process.execPath, ['server.js'], { cwd: project.folder, env, encoding: 'utf8' });
    // The pattern spans the whole output, and a dot matches no line break: one line for the
    // person, without a stack trace.
    expect(second.stderr).toMatch(/^Port \d+ is taken\. .*\n$/);
  });

  // Where people sign in, the data is theirs.
  test.skipIf(demo.page === 'login.html')(
    'starts anew when its data cannot be read, and keeps what was there',
    async () => {
      const project = await startProject(slug);
      await project.stop();
      const stores = readdirSync(join(project.folder, 'data')).filter((name) => name.endsWith('.json'));
      // Without a store the loops below would check nothing and still pass.
      expect(stores.length).toBeGreaterThan(0);
      // Written while the server is stopped, so the next start meets the broken text.
      for (const name of stores) writeFileSync(join(project.folder, 'data', name), '{ "half": ');
      await project.start();
      // Only a request that may make the server read its data; what it answers does not matter
      // here.
      await project.get(`/${demo.page}`).catch(() => {});
      await project.pass(2);
      for (const name of stores) {
        // The broken text is kept under a second name, and a readable store takes the place of the
        // first.
        expect(project.readFile(`data/${name}.unreadable`)).toBe('{ "half": ');
        expect(JSON.parse(project.readFile(`data/${name}`))).toBeTypeOf('object');
      }
    },
  );
});
