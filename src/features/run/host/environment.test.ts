/** Folders from elsewhere with a Python environment of their own. */
import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { button, openWorkbench, says, type Workbench } from '../../../../test/workbench.ts';

/**
 * Runs the workbench against projects that carry their own `.venv` and checks when its Python may
 * start. One app serves all the tests, so each opens a project under another name. Whether
 * something ran is read from the files it leaves in the project, not from what the window says
 * alone.
 */
let app: Workbench;
beforeAll(async () => {
  app = await openWorkbench();
});
afterAll(() => app.close());

/**
 * `ownPython` wants both files, though an empty `pyvenv.cfg` will do. The script adds a line to a
 * log beside itself at each start. No `activate` names a place here, so the environment counts as
 * brought along.
 */
const ENVIRONMENT = { '.venv/pyvenv.cfg': '', '.venv/bin/python': '#!/bin/sh\necho started >> "$0.log"\n' };

test('it starts once the person has seen it, and then for good', async () => {
  const folder = await app.openProject('parcel', { ...ENVIRONMENT, 'hello.py': 'print("hi")' });
  const python = join(folder, '.venv/bin/python');
  chmodSync(python, 0o755);
  await app.page.getByText('hello.py').first().click();
  await app.page.getByRole('tab', { name: 'hello.py' }).waitFor();

  await button('Run file').click();
  await says('.venv/bin/python');
  await button('Not now').click();
  await says('Not started');
  expect(existsSync(`${python}.log`)).toBe(false);

  // Each start ends its line with a newline: "started\nstarted\n" splits into three pieces, less
  // one makes 2.
  const runs = () =>
    existsSync(`${python}.log`) ? readFileSync(`${python}.log`, 'utf8').split('\n').length - 1 : 0;
  await button('Run file').click();
  await button('Allow').click();
  await expect.poll(runs).toBe(1);
  await says('Exited 0');
  // Nobody clicks "Allow" this time: a second question would leave the count at 1.
  await button('Run file').click();
  await expect.poll(runs).toBe(2);
});

test('the next homework that is unpacked at the same place is asked about anew', async () => {
  const files = Object.fromEntries(
    Object.entries({ 'a.py': '', ...ENVIRONMENT }).map(([name, text]) => [`next/${name}`, text]),
  );
  const folder = await app.openProject('homework', files);
  const target = { runtime: 'python', targetPath: join(folder, 'next/a.py') };
  const { asks } = await app.desktopIDE.runMayStart(target);
  await app.desktopIDE.allowPrograms(asks!);
  expect((await app.desktopIDE.runMayStart(target)).ok).toBe(true);
  // The same paths and texts come back, so consent must not rest on these alone.
  rmSync(join(folder, 'next'), { recursive: true });
  for (const [path, text] of Object.entries(files)) app.home.write(`homework/${path}`, text);
  expect((await app.desktopIDE.runMayStart(target)).asks).toMatchObject({ programs: asks!.programs });
});

test.each([
  ['made here', true],
  ['that came along', false],
  ['that tries many places', false],
])('an environment %s runs files and tasks unasked: %s', async (what, isTaken) => {
  const project = what.replaceAll(' ', '-');
  const here = join(app.home.folder, project);
  // For "many" the script names `/home/eve/app` first and the right folder second. Only the first
  // `VIRTUAL_ENV` line counts, so the environment stays foreign.
  const places = isTaken ? [here] : ['/home/eve/app', ...(what.includes('many') ? [here] : [])];
  const folder = await app.openProject(project, {
    ...ENVIRONMENT,
    '.venv/bin/activate': places.map((place) => `VIRTUAL_ENV="${place}/.venv"\n`).join(''),
  });
  const python = join(folder, '.venv/bin/python');
  chmodSync(python, 0o755);
  const mayRun = await app.desktopIDE.runMayStart({ runtime: 'python', targetPath: join(folder, 'a.py') });
  expect(mayRun.ok).toBe(isTaken);
  // The one before may be about to end.
  const start = () =>
    app.desktopIDE.taskStart({ command: 'python --version; echo "$VIRTUAL_ENV" > new; mv new done' });
  await expect.poll(start).toEqual({ ok: true });
  // `mv` brings `done` into being only once its text is complete, so the read below cannot come
  // too early.
  await expect.poll(() => existsSync(join(folder, 'done'))).toBe(true);
  // The log appears only if the task's `python` was found in `.venv/bin`, ahead of the rest of the
  // search path.
  expect(existsSync(`${python}.log`)).toBe(isTaken);
  expect(readFileSync(join(folder, 'done'), 'utf8').includes(join(folder, '.venv'))).toBe(isTaken);
});
