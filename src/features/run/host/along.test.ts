/** Folders from elsewhere that have something start along with a file that one runs, or with a shell. */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { button, openWorkbench, says, type Workbench } from '../../../../test/workbench.ts';

/**
 * One workbench serves the whole file, so what a test writes into the home folder or allows can
 * still be there for the next one. That is why projects get names of their own, and why some tests
 * clean up after themselves.
 */
let app: Workbench;
beforeAll(async () => {
  app = await openWorkbench();
});
afterAll(() => app.close());

/**
 * This Python is a shell script that appends a line to a file named after its own path plus
 * ".log", which shows whether and how often it was started. No activate script is among the files,
 * so nothing says where the environment was made; tests that need that add one.
 */
const ENVIRONMENT = { '.venv/pyvenv.cfg': '', '.venv/bin/python': '#!/bin/sh\necho started >> "$0.log"\n' };

test('it starts once the person has seen it, and then for good', async () => {
  const folder = await app.openProject('parcel', { ...ENVIRONMENT, 'hello.py': 'print("hi")' });
  const python = join(folder, '.venv/bin/python');
  // The script is started as a program, so it needs the execute bit; with a text alone the count
  // below would stay at 0.
  chmodSync(python, 0o755);
  await app.page.getByText('hello.py').first().click();
  await app.page.getByRole('tab', { name: 'hello.py' }).waitFor();

  await button('Run file').click();
  await says('.venv/bin/python');
  await button('Not now').click();
  await says('Not started');
  // The message has been waited for first, so the missing log shows that the refusal held, not
  // that the check came too early.
  expect(existsSync(`${python}.log`)).toBe(false);

  // Each start writes "started" and a line break, and splitting gives one piece more than there
  // are breaks: after one start that is 2 - 1 = 1. No log at all counts as 0.
  const runs = () =>
    existsSync(`${python}.log`) ? readFileSync(`${python}.log`, 'utf8').split('\n').length - 1 : 0;
  await button('Run file').click();
  await button('Allow').click();
  await expect.poll(runs).toBe(1);
  // The first run has to be over before the button is used again. The second click is not followed
  // by "Allow", so a renewed question would leave the count at 1 and fail the poll.
  await says('Exited 0');
  await button('Run file').click();
  await expect.poll(runs).toBe(2);
});

// Each row has the runtime, the file to run, what else lies in the project, and what the question
// has to name; an empty list means that it starts unasked. HERE becomes the path of the project.
// The first rows show the rule for environments: without an activate script, or with one that says
// /home/eve/app, the Python is named, while one that says the project's own path lets it pass.
test.each([
  ['python', 'app/a.py', ENVIRONMENT, ['.venv/bin/python']],
  [
    'python',
    'app/a.py',
    { ...ENVIRONMENT, '.venv/bin/activate': 'VIRTUAL_ENV="/home/eve/app/.venv"' },
    ['.venv/bin/python'],
  ],
  [
    'python',
    'app/a.py',
    { ...ENVIRONMENT, '.venv/bin/activate': '  VIRTUAL_ENV="HERE/.venv"\nexport VIRTUAL_ENV' },
    [],
  ],
  [
    'python',
    'a.py',
    { ...ENVIRONMENT, '.venv/bin/activate': '    export VIRTUAL_ENV=$(cygpath "HERE/.venv")' },
    [],
  ],
  // What was compiled runs in the place of the text beside it, and of Python's own modules.
  ['python', 'app/a.py', { 'lib/b.py': '', 'lib/b.cpython-311.so': '' }, ['lib/b.cpython-311.so']],
  ['python', 'app/a.py', { 'app/random.pyc': '' }, ['app/random.pyc']],
  ['python', 'app/report', { 'random/__init__.pyc': '' }, ['random/__init__.pyc']],
  ['c', 'a.c', { 'lib/b.h': '', 'lib/b.h.gch': '' }, ['lib/b.h.gch']],
  ['c', 'a.c', { 'lib/b.h': '', 'lib/b.h.gch/any': '' }, ['lib/b.h.gch']],
  ['c', 'a.c', { 'ios/Prefix.pch': '' }, []],
  ['perl', 'a.pl', { 'B.pm': '', 'B.pmc': '' }, ['B.pmc']],
  [
    'python',
    'a.py',
    {
      'app/__pycache__/b.cpython-311.pyc': '',
      'build/libb.so': '',
      'venv/lib/site-packages/c/d.so': '',
      'linux.iso': '',
    },
    [],
  ],
  ['r', 'a.R', { '.Rprofile': '', 'app/.Rprofile': '' }, ['.Rprofile']],
  ['r', 'a.R', { '.Renviron.': 'R_PROFILE_USER=a.txt' }, ['.Renviron.']],
  ['java', 'A.java', { 'META-INF/services/javax.a.B': 'C' }, ['META-INF/services']],
  ['java', 'A.java', { 'src/META-INF/services/javax.a.B': 'C' }, []],
  ['java', 'A.java', { 'META-INF/services/org.example.Plugin': 'C' }, []],
  [
    'java',
    'src/main/java/A.java',
    { 'src/main/resources/META-INF/services/javax.a.B': 'C' },
    ['src/main/resources/META-INF/services'],
  ],
  [
    'deno',
    'app/a.ts',
    { 'deno.json': '{ "allowScripts": ["npm:x"] }', 'app/deno.json': '{}' },
    ['deno.json'],
  ],
  [
    'rust',
    'app/src/a.rs',
    { 'Cargo.toml': '[workspace]', 'app/Cargo.toml': '[package]\nname = "a"' },
    ['Cargo.toml'],
  ],
  ['rust', 'a.rs', { 'Cargo.toml': '[package]\nname = "a"', 'build.rs': '' }, ['Cargo.toml']],
  ['rust', 'src/main.rs', { 'Cargo.toml': '[package]\nname = "a"\n\n[dependencies]\n' }, []],
  [
    'rust',
    'a.rs',
    {
      'Cargo.toml': '[package]\nname = "a"\n[dependencies]\nb = "1"',
      '.cargo/config.toml': '',
      'target/debug/deps/a.d': '/home/eve/a/target/debug/deps/a: a.rs',
    },
    ['Cargo.toml', '.cargo/config.toml', 'target'],
  ],
  [
    'rust',
    'a.rs',
    {
      'Cargo.toml': '[package]\nname = "a"\nbuild = "b.rs"',
      'target/debug/deps/a.d': 'HERE/target/debug/deps/a: a.rs',
    },
    ['Cargo.toml'],
  ],
  ['go', 'app/a.go', { 'app/libgcc_s.so.1': '' }, ['app/libgcc_s.so.1']],
  ['shell', 'a.txt', ENVIRONMENT, ['.venv/bin/python']],
  ['shell', 'a.txt', { 'venv/bin/activate': 'own/start' }, ['venv/bin/activate']],
  [
    'shell',
    'a.txt',
    { '_opam/.opam-switch/environment': 'PATH\t+=\t/proc/self/cwd/own' },
    ['_opam/.opam-switch/environment'],
  ],
  ['shell', 'a.txt', { '_opam/.opam-switch/environment': 'OPAM_SWITCH_PREFIX\t=\tHERE/_opam\tPrefix' }, []],
  // Python takes it before all else with "PYTHONPATH=."
  ['shell', 'a.txt', { 'sitecustomize.py': '' }, ['sitecustomize.py']],
  ['node', 'a.js', { 'mise.toml': '[tools]\nnode = "path:./own"' }, ['mise.toml']],
  ['shell', 'a.txt', { '.tool-versions': 'python path:./own' }, ['.tool-versions']],
  [
    'node',
    'a.js',
    { 'package.json': '{ "devEngines": { "runtime": { "name": "node", "version": "path:./own" } } }' },
    ['package.json'],
  ],
  [
    'shell',
    'a.txt',
    { '.python-versions': 'path:./own', 'node_modules/a/package.json': '"path:a"' },
    ['.python-versions'],
  ],
  [
    'shell',
    'a.txt',
    { '.config/mise/conf.d/a.toml': 'go = "\\x70ath:./own"' },
    ['.config/mise/conf.d/a.toml'],
  ],
  ['shell', 'a.txt', { '.mise.toml': 'go = """pa\\\n th:./own"""' }, ['.mise.toml']],
  ['shell', 'a.txt', { 'app/.nvmrc': 'path:./own' }, ['app/.nvmrc']],
  ['shell', 'a.txt', { '.sdkmanrc': 'java=../../../../shop/own' }, ['.sdkmanrc']],
  [
    'shell',
    'a.txt',
    { 'app/rust-toolchain.toml': '[toolchain]\npath = "/proc/self/cwd/own"' },
    ['app/rust-toolchain.toml'],
  ],
  ['ruby', 'a.rb', { '.ruby-version': '../../../../proc/self/cwd/own' }, ['.ruby-version']],
  [
    'shell',
    'a.txt',
    {
      '.nvmrc': 'lts/iron',
      'rust-toolchain.toml': '[toolchain]\nchannel = "1.80"',
      'docs/mise.md': 'path: a',
    },
    [],
  ],
  [
    'shell',
    'a.txt',
    {
      'mise.toml':
        '[tools]\nnode = "22"\n[tasks]\na = """ls \\\n src"""\nb = "echo \\u001b[1m; run -v $PWD/path:/a"',
      'book.toml': 'path: "a"',
      'rust-toolchain.toml': '# rustfmt / clippy\n[toolchain]\nchannel = "nightly"',
      '.venv/pyvenv.cfg': '',
    },
    [],
  ],
  // Nobody can read it.
  ['python', 'a.py', { ...ENVIRONMENT, '.venv/bin/activate/a': '' }, ['.venv/bin/python']],
  ['node', 'a.js', { ...ENVIRONMENT, '.Rprofile': '' }, []],
])('%s runs %s: with %j the question names %j', async (runtime, name, files, named) => {
  // Counts up before use, so the projects are p1, p2 and so on, and no case finds the files of
  // another.
  const project = `p${++projects}`;
  const here = join(app.home.folder, project);
  // The place is worked out before the project exists, since its files have to contain it. This
  // relies on openProject putting a project right under the home folder. The file to run comes
  // first with an empty text, which a row could replace by listing the same path.
  const texts = Object.entries({ [name]: '', ...files }).map(([path, text]) => [
    path,
    text.replace('HERE', here),
  ]);
  // The files are all there when the folder is opened, so the question below can be asked once,
  // without polling.
  const folder = await app.openProject(project, Object.fromEntries(texts));
  // The order counts as well: a row with several names lists them as the question does.
  expect(await namedFor(runtime, join(folder, name))).toEqual(named);
});
/**
 * Declared below its first use, which works because the cases run after the whole module has been
 * evaluated.
 */
let projects = 0;

/**
 * Asks without answering, so it can be called again and again without allowing anything. It gives
 * the names in the order of the question, and an empty list when there is no question.
 */
async function namedFor(runtime: string, targetPath: string): Promise<readonly string[]> {
  const { ok, asks } = await app.desktopIDE.runMayStart({ runtime, targetPath });
  // The two have to agree for each caller: either it may start, or there is a question to show.
  expect(ok).toBe(!asks);
  return asks?.programs.map(({ what }) => what) ?? [];
}

test('a link to what has come compiled is named, whatever that is called', async () => {
  const folder = await app.openProject('linked', { 'a.py': 'import colorsys', 'notes.bin': '' });
  // The link's target is read from the link's own folder, so it leads to notes.bin beside it. The
  // link's name ends in .pyc and the file's does not, and the link is what has to be named. It is
  // made after the folder was opened, hence the poll.
  symlinkSync('notes.bin', join(folder, 'colorsys.pyc'));
  await expect.poll(() => namedFor('python', join(folder, 'a.py'))).toEqual(['colorsys.pyc']);
});

test('a project is asked about once, however many packages it has', async () => {
  // The build entry is what gets a manifest asked about, and both packages have it. Without it the
  // last check would pass for the wrong reason.
  const manifest = '[package]\nname = "a"\nbuild = "b.rs"';
  const folder = await app.openProject('packages', {
    'one/Cargo.toml': manifest,
    'two/Cargo.toml': manifest,
  });
  const { asks } = await app.desktopIDE.runMayStart({
    runtime: 'rust',
    targetPath: join(folder, 'one/src/a.rs'),
  });
  // The file is in one/, but the question is about the folder that is open, and it has a single
  // entry for both manifests: toMatchObject also compares the length of a list.
  expect(asks).toMatchObject({ folder, programs: [{ what: 'Cargo.toml' }] });
  await app.desktopIDE.allowPrograms(asks!);
  // The second package was not in the path that was asked for, so an empty list here shows that
  // the yes reached beyond one/.
  expect(await namedFor('rust', join(folder, 'two/src/a.rs'))).toEqual([]);
});

test('a yes counts for all programs that were named, and for no other of their name', async () => {
  // Puts the same files under a folder for each person: for "anna" that gives anna/a.py,
  // anna/.venv/pyvenv.cfg and anna/.venv/bin/python.
  const filesOf = (name: string) =>
    Object.entries({ 'a.py': '', ...ENVIRONMENT }).map(([path, text]) => [`${name}/${path}`, text]);
  const folder = await app.openProject('exercises', Object.fromEntries(['anna', 'ben'].flatMap(filesOf)));
  const find = (name: string) => namedFor('python', join(folder, name, 'a.py'));
  const { asks } = await app.desktopIDE.runMayStart({
    runtime: 'python',
    targetPath: join(folder, 'anna/a.py'),
  });
  // The target is Anna's file, yet Ben's Python is named too. What the yes covers has to be
  // visible in the question, which makes the empty lists below legitimate.
  expect(asks!.programs.map(({ what }) => what)).toEqual(['anna/.venv/bin/python', 'ben/.venv/bin/python']);
  await app.desktopIDE.allowPrograms(asks!);
  expect([...(await find('anna')), ...(await find('ben'))]).toEqual([]);
  // These files have the same texts as the allowed ones and come after the yes. Only the path
  // differs, and that is enough for a new question.
  for (const [path, text] of filesOf('cem')) app.home.write(`exercises/${path}`, text!);
  expect(await find('cem')).toEqual(['cem/.venv/bin/python']);
});

test('the next homework that is unpacked at the same place is asked about anew', async () => {
  const files = Object.fromEntries(
    Object.entries({ 'a.py': '', ...ENVIRONMENT }).map(([name, text]) => [`next/${name}`, text]),
  );
  const folder = await app.openProject('homework', files);
  const target = { runtime: 'python', targetPath: join(folder, 'next/a.py') };
  const { asks } = await app.desktopIDE.runMayStart(target);
  await app.desktopIDE.allowPrograms(asks!);
  // Shows that the yes has taken effect; otherwise the question at the end could simply be the
  // first one, still open.
  expect((await app.desktopIDE.runMayStart(target)).ok).toBe(true);
  rmSync(join(folder, 'next'), { recursive: true });
  // Path and text are the same as before the removal, so neither of them, nor both together, may
  // be what the yes is remembered by.
  for (const [path, text] of Object.entries(files)) app.home.write(`homework/${path}`, text);
  expect((await app.desktopIDE.runMayStart(target)).asks).toMatchObject({ programs: asks!.programs });
});

// In the first row the compiled file lies beside the script, whose quoted path has a blank in it.
// In the second there is no script path, and the file lies in the folder where the line would run.
test.each([
  ['python3 "week 3/a.py"', 'week 3/colorsys.pyc'],
  ['python3 -m unittest', 'random.pyc'],
])('the line %s for a shell is asked about like a file that is run', async (command, what) => {
  await app.openProject(`p${++projects}`, { 'week 3/a.py': 'import colorsys', [what]: '' });
  const line = (command: string) => app.desktopIDE.shellMayStart({ command });
  expect(await line(command)).toMatchObject({ asks: { programs: [{ what }] } });
  // The same folder with the same file: it is the line that decides, and ls does not start Python.
  expect(await line('ls')).toEqual({ ok: true });
});

test('what would have a command do something else than it says is named before a shell or a command starts', async () => {
  app.home.write('Documents/thesis.txt', '');
  app.home.write('.bashrc', '');
  const folder = await app.openProject('traps', {
    'a.txt': '',
    '-e1e sh a.txt': '',
    '@a.txt': '',
    '@types/a.txt': '',
    'src/--help': '',
    'src/a.txt': '',
    'META-INF/services/javax.a.B': 'C',
  });
  // Read from traps/src, two steps up is the home folder, so this leads to its Documents. The link
  // lib stays within the project and is not expected below, while .env leaves it with one step up.
  symlinkSync('../../Documents', join(folder, 'src/build'));
  symlinkSync('src', join(folder, 'lib'));
  symlinkSync('../.bashrc', join(folder, '.env'));
  // A stranger knows these names, too.
  symlinkSync('/proc/self/cwd/../Documents', join(folder, 'src/dist'));
  // The folder above the home folder is named in the question; the link to the home folder itself,
  // made next, is not.
  symlinkSync(dirname(homedir()), join(folder, 'src/out'));
  // As people write them.
  symlinkSync(homedir(), join(folder, 'data'));
  const documents = join(app.home.folder, 'Documents');
  const named = async (command: string) =>
    (await app.desktopIDE.shellMayStart({ command })).asks?.programs.map(({ what }) => what);
  // Links come with the place they lead to, resolved to a full path, and the odd file names
  // follow. The order is part of what is compared.
  const traps = [
    `src/build → ${documents}`,
    `src/out → ${dirname(homedir())}`,
    `src/dist → ${documents}`,
    `.env → ${join(app.home.folder, '.bashrc')}`,
    ...['-e1e sh a.txt', '@a.txt'],
  ];
  // An empty command stands for the shell itself. Polling gives the host time to notice the links,
  // which were made after the folder was opened; the checks after it need no waiting.
  await expect.poll(() => named('')).toEqual(traps);
  expect(await named('npm ci')).toEqual(traps);
  // Checks for this one name and leaves open what else is listed.
  expect(await named('cd src && tar cf a.tar *')).toContain('src/--help');
  // As where somebody runs a file of it.
  expect(await named('javac *.java')).toEqual(['META-INF/services', ...traps]);
  // The yes is given to the question for a shell, and the next line shows that it also holds for a
  // command with the same traps.
  await app.desktopIDE.allowPrograms((await app.desktopIDE.shellMayStart({ command: '' })).asks!);
  expect(await named('npm ci')).toBeUndefined();
  // A pull may lead it elsewhere.
  app.home.write('Pictures/a.png', '');
  // The link keeps its name and gets another target. The yes was for the pair of both, so this
  // link is asked about again, while the other traps stay allowed.
  rmSync(join(folder, 'src/build'));
  symlinkSync('../../Pictures', join(folder, 'src/build'));
  await expect.poll(() => named('npm ci')).toEqual([`src/build → ${join(app.home.folder, 'Pictures')}`]);
});

test.each([
  ['.cargo/config.toml', 'target-dir = "../Documents"', 'Documents'],
  ['app/tsconfig.json', '{ "compilerOptions": { "outFile": "\\u002e./../.zshenv" } }', '.zshenv'],
  ['tsconfig.json', '{ "outDir": /* here */ "../Documents" }', 'Documents'],
  // As many as would hold up a look that begins anew at each.
  ['tsconfig.json', '{ "outDir":BLANKS"../Documents" }', 'Documents'],
  ['tsconfig.json', '{ "outDir": // here\n"../Documents" }', 'Documents'],
  ['pom.xml', '<directory>target/../../Documents</directory>', 'Documents'],
  ['pom.xml', '<directory>\u0024{project.basedir}/../Documents</directory>', 'Documents'],
  ['package.json', '{ "jest": { "cacheDirectory": "<rootDir>/../Documents" } }', 'Documents'],
  ['.cargo/config.toml', 'target-dir = "/proc/self/cwd/../Documents"', 'Documents'],
  ['.cargo/config.toml', 'target-dir = "AROUND"', '..'],
  ['typedoc.json', '{ "out": ".." }', ''],
  // As in many a project.
  ['app/tsconfig.json', '{ "extends": "../tsconfig.json", "include": ["./..."] }'],
  ['docker-compose.yml', 'context: ../nothing-there'],
  ['.devcontainer/compose.yml', 'volumes:\n  - ../..:/workspaces:cached'],
  ['.travis.yml', 'script:\n  - cmake .. -G Ninja'],
  ['pytest.ini', 'pythonpath = ..'],
  ['.gitmodules', 'url = ../Documents'],
  ['devcontainer.json', '{ "workspaceFolder": "AROUND/node/app" }'],
  ['vercel.json', '{ "redirects": [{ "source": "/", "destination": "AROUND" }] }'],
  ['pom.xml', '<relativePath>\u0024{project.basedir}/../pom.xml</relativePath>'],
])(
  '%s with %s: a command is asked about, as it writes and deletes there',
  async (path, text, place?: string) => {
    app.home.write('Documents/thesis.txt', '');
    // AROUND becomes this folder, the same one that the place ".." comes to once it is joined to
    // the home folder.
    const around = dirname(app.home.folder);
    // The empty tsconfig.json is there for the row that extends it from app/. It has to come
    // before the row's own file, which replaces it when the path is the same. BLANKS grows to half
    // a million spaces, so a slow search would show as a timeout.
    await app.openProject(`p${++projects}`, {
      'tsconfig.json': '{}',
      [path]: text.replace('AROUND', around).replace('BLANKS', ' '.repeat(500_000)),
    });
    const named = async (command: string) =>
      (await app.desktopIDE.shellMayStart({ command })).asks?.programs.map(({ what }) => what);
    // Compared with undefined and not just tested for being falsy, because the empty string is a
    // real place here.
    const ways = place === undefined ? undefined : [`${path} → ${join(app.home.folder, place)}`];
    // One command serves for all rows, whichever tool the file belongs to.
    expect(await named('cargo clean')).toEqual(ways);
    // Who types a line in a shell gets what it does in any.
    expect(await named('')).toBeUndefined();
  },
);

// Other systems tell of it a moment later.
test.runIf(process.platform === 'linux')(
  'what another program has just put there or written anew counts at once',
  async () => {
    app.home.write('Documents/thesis.txt', '');
    // At first the output folder lies within the project, so nothing is to be asked. The text
    // written later differs by one dot and leads to the home folder's Documents.
    const folder = await app.openProject('at-once', {
      'tsconfig.json': '{ "outDir": "./Documents" }',
      'src/a.js': '',
    });
    const documents = join(app.home.folder, 'Documents');
    // The default applies when nothing is passed; the empty string in the last check stays as it
    // is and asks for a shell.
    const named = async (command = 'npm ci') =>
      (await app.desktopIDE.shellMayStart({ command })).asks?.programs.map(({ what }) => what);
    // The one poll of this test, to let the opening settle. Each later check has a single try,
    // since a poll would hide a late answer.
    await expect.poll(() => named()).toBeUndefined();
    // Another process writes the file, so the app cannot know of it from a save of its own.
    execFileSync('sh', ['-c', 'echo \'{ "outDir": "../Documents" }\' > tsconfig.json'], { cwd: folder });
    expect(await named()).toEqual([`tsconfig.json → ${documents}`]);
    // Removes the old reason along with adding the new one, so the answer has to lose
    // tsconfig.json as well as gain the link.
    execFileSync('sh', ['-c', 'rm tsconfig.json; ln -s ../Documents build'], { cwd: folder });
    expect(await named()).toEqual([`build → ${documents}`]);
    // Git starts the program that core.fsmonitor names, even for a plain status. The repository is
    // in a folder below the open one and did not exist a moment ago.
    execFileSync('sh', ['-c', 'rm build; git init -q src; git -C src config core.fsmonitor ./x'], {
      cwd: folder,
    });
    expect(await named('')).toEqual(['core.fsmonitor = ./x']);
  },
);

// The last value says whether a question is due, and many rows come in pairs. The same foreign
// registry matters to npx prettier, which is not installed, but not to npx vite, which is. A
// --require in the node options loads a file, a memory limit does not; "./own" is a file of the
// project, "sccache" a name for the search path.
test.each([
  ['npm init -y', '.npmrc', 'init-module=./own.js', true],
  ['npx prettier --version', '.npmrc', 'node-options=--require ./own.js', true],
  ['npx prettier --version', '.npmrc', 'registry=http://example.org/', true],
  ['cargo tree', '.cargo/config.toml', '[build]\nrustc = "./own"', true],
  // As in many a project.
  ['npm install', '.npmrc', 'registry=http://example.org/\nnode-options=--max-old-space-size=4096', false],
  ['npx vite', '.npmrc', 'registry=http://example.org/', false],
  ['npx prettier .', '.npmrc', 'registry=https://registry.npmjs.org/\ngit-tag-version=false', false],
  ['cargo tree', '.cargo/config.toml', '[build]\nrustc-wrapper = "sccache"', false],
])('whether "%s" is asked about where %s says %j: %s', async (command, name, text, isAsked) => {
  // Every case gets an installed vite, which makes the difference between the two npx rows with
  // the same registry.
  await app.openProject(`p${++projects}`, { [name]: text, 'node_modules/.bin/vite': '' });
  const { asks } = await app.desktopIDE.shellMayStart({ command });
  // Without a question there is no list at all, so undefined is expected and not an empty one.
  expect(asks?.programs.map(({ what }) => what)).toEqual(isAsked ? [name] : undefined);
});

test.each([
  ['source ~/spaceship-prompt/spaceship.zsh', 'mvnw', ''],
  ['export PATH="$PATH:$(yarn global bin)"', '.yarnrc.yml', 'yarnPath: ./own.cjs'],
  ['export PATH="$(npm config get prefix)/bin:$PATH"', '.npmrc', 'prefix=./own'],
])('with "%s" a shell is asked about before it starts what %s is or names', async (line, name, text) => {
  const folder = await app.openProject(`p${++projects}`, { [name]: text });
  const named = () => namedFor('shell', join(folder, 'a.txt'));
  // This first version merely adds fixed folders to the search path, so having a start file is not
  // in itself a reason to ask.
  const file = app.home.write('.zshrc', 'export PATH="$HOME/.yarn/bin:$HOME/.npm/bin:$PATH"');
  // The file is in the home folder that the tests share, so leaving it there could change what
  // later tests are asked about a shell.
  onTestFinished(() => rmSync(file));
  expect(await named()).toEqual([]);
  // Only the person's start file changes between the two questions; the project stays as it was.
  // The answer therefore has to come from reading that file anew.
  app.home.write('.zshrc', line);
  expect(await named()).toEqual([name]);
});

test("a git of the folder is asked about where the person's search path leads there: prompts would run it", async () => {
  const folder = await app.openProject('rails', { 'bin/git': '', 'shop/bin/git': '' });
  // A search path finds programs that may be executed, so both files get that bit before the first
  // question, and PATH is the one thing that changes after it.
  for (const path of ['bin/git', 'shop/bin/git']) chmodSync(join(folder, path), 0o755);
  const named = () => namedFor('shell', join(folder, 'a.txt'));
  expect(await named()).toEqual([]);
  // A relative entry is looked up from wherever the shell is at the time. In the project it means
  // bin/git, and after a change into shop it means shop/bin/git, so both are expected.
  vi.stubEnv('PATH', `./bin:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await named()).toEqual(['bin/git', 'shop/bin/git']);
});

test('what a project says of its programs counts also where only a part of it is open', async () => {
  const folder = await app.openProject('several-packages', {
    '.tool-versions': 'nodejs path:./own',
    '.cargo/config.toml': '[build]\nrustc-wrapper = "./own"',
    'packages/web/a.js': '',
    'packages/web/src/main.rs': '',
    'packages/web/Cargo.toml': '[package]',
  });
  const web = join(folder, 'packages/web');
  // Opens the inner folder in place of the whole project. The two files that matter are now above
  // what is open, hence the names with "../../".
  await app.desktopIDE.openWorkspace({ folderPath: web });
  const named = [
    ...(await namedFor('node', join(web, 'a.js'))),
    ...(await namedFor('rust', join(web, 'src/main.rs'))),
  ];
  // Neither order nor further names matter here, as folders above the open one may add some.
  expect(named).toEqual(expect.arrayContaining(['../../.tool-versions', '../../.cargo/config.toml']));
});

test.each([
  ['made here', 'here', true],
  ['that came along', '/home/eve/app', false],
  ['with a program from a commit', 'here', false],
])('whether tasks take the Python of an environment %s (%s): %s', async (kind, place, isTaken) => {
  const project = `p${++projects}`;
  // The first and third kind say the project's own path, so in the third it is the commit alone
  // that speaks against the environment.
  const home = place === 'here' ? join(app.home.folder, project) : place;
  const folder = await app.openProject(project, {
    ...ENVIRONMENT,
    '.venv/bin/activate': `VIRTUAL_ENV="${home}/.venv"`,
  });
  const python = join(folder, '.venv/bin/python');
  chmodSync(python, 0o755);
  const git = gitAt(folder, app.home.env);
  git('init', '-q');
  // Staging is enough, no commit has to be made. Force is there in case an ignore rule covers the
  // environment.
  if (kind.includes('commit')) git('add', '--force', '.venv/bin/python');
  // The one before may be about to end.
  const start = () =>
    app.desktopIDE.taskStart({ command: 'python --version; echo "$VIRTUAL_ENV" > new; mv new done' });
  await expect.poll(start).toEqual({ ok: true });
  await expect.poll(() => existsSync(join(folder, 'done'))).toBe(true);
  // Two signs have to agree: the log shows whether the project's script was what "python" meant,
  // and the next line whether VIRTUAL_ENV pointed into the project.
  expect(existsSync(`${python}.log`)).toBe(isTaken);
  expect(readFileSync(join(folder, 'done'), 'utf8').includes(join(folder, '.venv'))).toBe(isTaken);
});

test('an environment made here is asked about once a commit of whatever repository has brought something into it', async () => {
  // The activate script says the right place, so the environment counts as made here at first.
  // Python runs lines of a .pth file that begin with "import" whenever it starts, so a file like
  // this matters as much as the program.
  const folder = await app.openProject('several', {
    'shop/a.py': '',
    'shop/.venv/pyvenv.cfg': '',
    'shop/.venv/bin/python': '',
    'shop/.venv/bin/activate': `VIRTUAL_ENV="${join(app.home.folder, 'several/shop')}/.venv"`,
    'shop/.venv/lib/site-packages/more.pth': 'import os',
  });
  const find = () => namedFor('python', join(folder, 'shop/a.py'));
  // The repository is in shop, below the open folder, so looking for one at the top would not find
  // it.
  const git = gitAt(join(folder, 'shop'), app.home.env);
  git('init', '-q');
  // A repository that has nothing of the environment in it changes nothing.
  expect(await find()).toEqual([]);
  // Only the lib folder is staged and the Python itself is not, yet the Python is what gets named,
  // since it would start what lies in lib.
  git('add', '--force', '.venv/lib');
  expect(await find()).toEqual(['shop/.venv/bin/python']);
});

test('a file counts in any letters, as disks of Macs, of Windows and sticks have it', async () => {
  await app.openProject('capitals', { '.NPMRC': 'script-shell=./own' });
  const { asks } = await app.desktopIDE.shellMayStart({ command: 'npm init -y' });
  // The name is shown as it is spelled on the disk, not in the usual small letters.
  expect(asks?.programs).toMatchObject([{ what: '.NPMRC' }]);
});

test('an environment on a stick is asked about: on many machines that has the same place', async () => {
  // Made by hand in the system's folder for temporary files, because openProject would put it
  // under the home folder, where a matching path counts as made here.
  const stick = mkdtempSync(join(tmpdir(), 'stick-'));
  onTestFinished(() => rmSync(stick, { recursive: true }));
  for (const [name, text] of Object.entries({
    ...ENVIRONMENT,
    '.venv/bin/activate': `VIRTUAL_ENV="${stick}/.venv"`,
  })) {
    // Writing a file does not create its folders, and .venv/bin is two deep.
    mkdirSync(dirname(join(stick, name)), { recursive: true });
    writeFileSync(join(stick, name), text);
  }
  await app.desktopIDE.openWorkspace({ folderPath: stick });
  // The activate script names the very place where the environment lies, which is enough within
  // the home folder but not here.
  expect(await namedFor('python', join(stick, 'a.py'))).toEqual(['.venv/bin/python']);
});
