/*
 * Tests the making of projects at three depths: the list of files built in memory, a request that
 * goes through an in-process host, and the Python nodes of the ROS 2 pack run by python3. The
 * platform, the host and one window are opened once, before the tests, and shared by them.
 * Projects written directly go to temporary folders, which are collected in one list and removed
 * at the end. A node is run through a helper script that prints what the node published and logged
 * as JSON, and the tests compare that with the data the project was made of.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test } from 'vitest';
import { json } from '../../../dev/platform/answers.ts';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { packDemos } from '../../../scripts/pack-demos.js';
import { openHost } from '../../../test/in-process.ts';
import { sanitizePlantName } from '../inspection/words.ts';
import { previewChannels } from '../preview/channels.ts';
import { buildScaffoldFiles, normalizeTemplate, playbookLabel, type ScaffoldOptions } from './host/files.ts';

const run = promisify(execFile);

const folders: string[] = [];
packDemos();
const platform = await startPlatform();
/**
 * The host takes the platform's address from its environment, so the platform has to be listening
 * first.
 */
const host = await openHost({ env: { KUV_IDE_APP_URL: platform.url } });
const window = await host.openWindow(async () => ({}));
afterAll(async () => {
  // The host goes before the platform that it was pointed at.
  host.kill();
  await platform.close();
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

/**
 * Each name tries to break out of the text it is written into: quotes and a backslash,
 * placeholders of several template styles, letters beyond ASCII, a comment that Python would read
 * as a declaration of the source encoding, and the ends of strings, comments and XML tags. The
 * backslash at the very end would escape a closing quote.
 */
const NAMES = [
  'Pump house 2',
  `O'Neil "B" \\ 100 % {{plant}} {0}`,
  'Насосная № 2 🚰 ポンプ',
  'coding: none',
  '"""\n\0\u2028*/ </description> $x \\',
];

/** Writes a project into a new folder. */
function write(options: ScaffoldOptions): string {
  // Every call gets a folder of its own. It is listed for removal before anything is written, so a
  // failed write is cleaned up as well.
  const folder = mkdtempSync(join(tmpdir(), 'inspection-'));
  folders.push(folder);
  for (const { path, content } of buildScaffoldFiles(options)) {
    // Paths may be nested, and several files may share a folder; with `recursive` an existing one
    // is no error.
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

/**
 * Holds what is written differently from one language to the next: quotes, a backslash and a tag
 * in the words, and null, true and false, which Python spells None, True and False.
 */
const RESULT = {
  summary: 'Gauge reads "6.2" \\ bar',
  safety: { status: 'hazard', hazards: ['Oil <b>on</b> the floor'] },
  readings: [{ type: 'pressure', value: 6.2, unit: 'bar', confidence: null }],
  objects: [],
  playbook: 'gauges',
  checked: true,
  skipped: false,
};
/**
 * Two of the three steps count as robot steps: 'Go' by the word 'yes', and 'Grip' by its action
 * although its flag is false. 'Tell' is for a human. The null handoff counts as none, so an intent
 * has to be derived from the steps.
 */
const PLAN = {
  goal: 'Look',
  vla_handoff: null,
  steps: [
    { id: 1, title: 'Go', requires_robot: 'yes', done: false },
    { title: 'Tell', requires_human: true },
    { title: 'Grip', action: 'ROBOT_HANDOFF', requires_robot: false },
  ],
};

test('a template word, a playbook and a plant name may be written in many ways', () => {
  // Case and outer spaces do not matter. What is unknown, empty or absent becomes the dashboard,
  // and so does 'ros-2', since the hyphen is not forgiven.
  const words = ['ros2', ' ROS ', 'Robot', 'edge', 'GATEWAY', 'deploy', '', undefined, 'ros-2'];
  expect(words.map(normalizeTemplate).join()).toBe(
    'ros2,ros2,ros2,edge,edge,edge,dashboard,dashboard,dashboard',
  );
  // Every plain object inherits 'constructor', so a bare lookup would give a function here and not
  // the fallback label.
  expect(['INVENTORY', 'constructor', undefined].map(playbookLabel)).toEqual([
    'Inventory / boxes',
    'Inspection',
    'Inspection',
  ]);
});

test('the dashboard has its files in order, and its data word for word', () => {
  const files = buildScaffoldFiles({
    result: RESULT,
    plantName: NAMES[1]!,
    hasFrame: true,
    frameExt: '.p-n.g',
  });
  expect(files.map(({ path }) => path)).toEqual([
    'README.md',
    'index.html',
    'styles.css',
    'data.js',
    'app.js',
    'data/result.json',
  ]);
  const page = files[1]!.content;
  // Quotes are escaped for HTML, while {{plant}} and {0} must come through untouched. A second
  // round of filling in placeholders would replace them.
  expect(page).toContain("<title>O'Neil &quot;B&quot; \\ 100 % {{plant}} {0} · Gauge reading</title>");
  // The odd extension '.p-n.g' is reduced to its letters before it becomes part of a path.
  expect(page).toContain('src="./assets/frame.png"');
  expect(page).not.toContain('No frame image');
  expect(files[5]!.content).toBe(`${JSON.stringify(RESULT, null, 2)}\n`);
  const globals: Record<string, unknown> = {};
  // Runs data.js as a script with a plain object in place of `window`, so the values are compared
  // and not the way they are written. A word that was escaped wrongly would fail to parse or come
  // out changed.
  new Function('window', files[3]!.content)(globals);
  expect(globals).toEqual({ __ROBOTICS_ER_RESULT__: RESULT, __ROBOTICS_ER_TASK_PLAN__: null });
  // With a plan alone and no frame, the page has to say that there is no picture.
  expect(buildScaffoldFiles({ taskPlan: PLAN })[1]!.content).toContain('No frame image was saved');
});

// Each row has what the model said and what must be stored. 'compliant' next to a hazard becomes
// 'watch', a hazard given as an object is reduced to its label, a bare word becomes a full record,
// and a field that is not known, like the zone, is kept.
test.each([
  [
    { status: 'compliant', hazards: [{ label: 'oil' }] },
    { status: 'watch', hazards: ['oil'] },
  ],
  ['hazard', { status: 'hazard', hazards: [] }],
  [
    { status: 'watch', zone: 'B' },
    { status: 'watch', hazards: [], zone: 'B' },
  ],
])('what a model says of safety, a project shows as the panel does: %j', (safety, shown) => {
  const files = buildScaffoldFiles({ result: { safety } });
  const stored = files.find(({ path }) => path === 'data/result.json')!.content;
  expect(JSON.parse(stored).safety).toEqual(shown);
});

test('a request becomes a folder of its own below Documents, with the picture, and opens', async () => {
  // Every field needs some tidying: a playbook with a space and a slash, base64 with spaces around
  // it, and a picture type in capitals.
  const request = {
    result: { ...RESULT, playbook: 'my bay/3' },
    image_base64: ` ${'QUJD'.repeat(8)} `,
    image_mime_type: 'IMAGE/PNG',
  };
  // Both requests are sent at once, so their folder names can carry the same second. The later one
  // then gets '-2', which the pattern below allows but does not demand, as the clock may tick in
  // between.
  const answers = await Promise.all([1, 2].map(() => window.desktopIDE.roboticsErScaffold(request)));
  for (const answer of answers) {
    expect(answer).toMatchObject({
      ok: true,
      template: 'dashboard',
      playbookLabel: 'Inspection',
      edgePort: null,
    });
    expect(answer.folderName).toMatch(/^dadazere-zi-my-bay-3-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d(-2)?$/);
    expect(answer.written?.at(-1)).toBe('assets/frame.png');
    // 'QUJD' is base64 for 'ABC', so eight of them must give 24 letters in the file.
    expect(readFileSync(answer.framePath!, 'utf8')).toBe('ABC'.repeat(8));
    expect(existsSync(answer.indexHtmlPath!)).toBe(true);
  }
  expect(answers[0]!.folderPath).not.toBe(answers[1]!.folderPath);
  // The second request is the last to open its folder, so that one stays the active workspace.
  expect(await window.desktopIDE.getActiveWorkspace()).toMatchObject({ workspace: answers[1]!.folderPath });
  // An empty request is answered with a reason; the promise does not reject.
  expect(await window.desktopIDE.roboticsErScaffold({} as never)).toMatchObject({
    ok: false,
    message: 'Analyze a frame first, then create a project from that result.',
  });
});

test('a plan alone is enough for a project; then its dashboard shows', async () => {
  // Answers for the host in place of the real handler, so the preview gets fixed addresses.
  host.bridge.handle(previewChannels.serveFolder, () => ({
    origin: 'http://x.localhost',
    folderUrl: 'file://',
  }));
  // All modules come from the same window, so the plan that planTasks stores is the one that
  // scaffoldProject reads.
  const page = await host.openWindow(async () => ({
    ...(await import('../inspection/page/inspection.ts')),
    ...(await import('./page/project.ts')),
    preview: await import('../preview/page/preview.ts'),
    folder: (await import('../workspace/page/folder.ts')).folder,
  }));
  // Neither a result nor a plan is held yet, so this ends with the hint and writes nothing.
  await page.scaffoldProject('dashboard');
  expect(page.statusLine.value).toBe('Analyze a frame or Plan tasks first, then create a project.');
  page.goal.value = 'Check the valve';
  platform.script(
    'sorvik/dadazere-zi/task-plan',
    json({ plan: { goal: 'Check the valve', safety: 'compliant' } }),
  );
  await page.planTasks();
  await page.scaffoldProject('ros2');
  // The folder is named after the panel's playbook, 'gauges', which is sent beside the result. The
  // stored result says 'custom', because it was made from a plan.
  expect(page.statusLine.value).toMatch(/^ROS2 pack ready · dadazere-zi-ros2-gauges-/);
  expect(page.preview.isOpen.value).toBe(true);
  expect(JSON.parse(readFileSync(join(page.folder.value, 'data/result.json'), 'utf8'))).toMatchObject({
    summary: 'Check the valve',
    safety: { status: 'watch', hazards: [] },
    playbook: 'custom',
  });
});

/**
 * Takes the path of a node and a JSON argument, and prints one JSON object, which runNode parses.
 */
const RUN = join(import.meta.dirname, '../../../test/ros2.py');
const PACKAGES = 'ros2_ws/src';

/**
 * Everything but `env` and `isTyped` goes to the helper script as it is.
 */
interface RunOptions {
  /** What the node's subscription gets. */
  readonly texts?: readonly string[];
  /**
   * The node's own settings, such as `rate_hz` or `result_path`.
   */
  readonly parameters?: Readonly<Record<string, unknown>>;
  readonly env?: Readonly<Record<string, string>>;
  /** Whether the message package is built. */
  readonly isTyped?: boolean;
}

/**
 * What one run of a node did. `published` keeps the order of publishing, as pairs of topic and
 * message.
 */
interface Said {
  readonly published: readonly (readonly [topic: string, message: Record<string, unknown>])[];
  readonly log: readonly string[];
  /** Of the typed messages, in s. */
  readonly stamps: readonly (number | 'now')[];
  /** Of its timers, in s. */
  readonly periods: readonly number[];
}

async function runNode(
  folder: string,
  node: string,
  { env, isTyped, ...rest }: RunOptions = {},
): Promise<Said> {
  // The folder of message definitions is named only for a typed run; otherwise the node has to do
  // without the typed messages.
  const messages = isTyped ? join(folder, PACKAGES, 'qav_robotics_er_interfaces/msg') : '';
  const file = join(folder, PACKAGES, 'qav_robotics_er/qav_robotics_er', `${node}.py`);
  // No shell is involved, so the JSON needs no quoting. An exit code other than zero rejects the
  // promise and fails the test. The given variables are laid over the present environment, so that
  // python3 is still found on the path.
  const { stdout } = await run('python3', [RUN, file, JSON.stringify({ ...rest, messages })], {
    env: { ...process.env, ...env },
  });
  return JSON.parse(stdout);
}

/**
 * Turns the messages into an object keyed by the end of the topic, so '/qav/robotics_er/safety'
 * becomes 'safety'. A message with `data` is parsed as JSON; a typed one gives its fields. Should
 * a topic be published twice, the last message wins.
 */
const dataOf = ({ published }: Said) =>
  Object.fromEntries(
    published.map(([topic, { data, ...fields }]) => [
      topic.replace('/qav/robotics_er/', ''),
      data === undefined ? fields : JSON.parse(data as string),
    ]),
  );

/**
 * XML files are parsed and Python files compiled, but not run. They are read as bytes, so that
 * Python looks for an encoding declaration just as it does when it loads a file.
 */
const CHECK = `import ast, sys, xml.dom.minidom as dom
for path in sys.argv[1:]: dom.parse(path) if path.endswith(".xml") else compile(open(path, "rb").read(), path, "exec")`;

test.each(NAMES)(
  'each file of the ROS 2 pack is sound, and each node says the right thing: %j',
  async (name) => {
    const folder = write({ result: RESULT, taskPlan: PLAN, plantName: name, template: 'ros2' });
    const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
    // The listing has folders in it too, so they are filtered out before counting.
    expect(files.filter((path) => statSync(join(folder, path)).isFile())).toHaveLength(23);
    const programs = files.filter((path) => /\.(py|xml)$/.test(path));
    expect(programs).toHaveLength(9);
    await run('python3', ['-c', CHECK, ...programs], { cwd: folder });

    // Without the data beside it a node has what was built in.
    rmSync(join(folder, 'data'), { recursive: true });
    // The name goes through the same cleaning that the pack applies, since control characters and
    // the like need not survive.
    const plant = sanitizePlantName(name);
    const said = await runNode(folder, 'inspection_publisher');
    const { inspection, task_plan, safety } = dataOf(said);
    expect(inspection).toEqual({ schema_version: '1.1', ...RESULT, plant_name: plant });
    expect(task_plan).toEqual(PLAN);
    const { hazards, status } = RESULT.safety;
    expect(safety).toEqual({ plant_name: plant, status, hazards, summary: RESULT.summary });
    expect(said.log[0]).toContain(`inspections of ${plant}:`);

    const heard: { url?: string; body: { plant: string }; plant: string }[] = [];
    // Answers the first attempt with 500 and later ones with 204, so the bridge has to try a
    // second time. Each attempt is kept, and heard[1] is the repeated one.
    const webhook = createServer(async (request, response) => {
      const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
      // The name travels percent-encoded, as a header cannot carry line breaks or Cyrillic letters
      // as they are.
      heard.push({ body, plant: decodeURIComponent(request.headers['x-qav-plant'] as string) });
      response.writeHead(heard.length === 1 ? 500 : 204).end();
    }).listen(0, '127.0.0.1');
    // Port 0 lets the system pick a free one, and its number is known only after this event.
    await once(webhook, 'listening');
    const env = { QAV_PLANT_WEBHOOK_URL: `http://127.0.0.1:${(webhook.address() as AddressInfo).port}/` };
    // The first has no usable safety and must be logged as 'watch', yet forwarded unchanged. The
    // second is valid JSON but not an object, so it is reported and not sent.
    const texts = ['{"safety": null}', '[]'];
    const { log } = await runNode(folder, 'inspection_bridge', { texts, env });
    webhook.close();
    expect(heard[1]).toEqual({ plant, body: { plant, ts: 5, result: { safety: null } } });
    // The first line is the node's own greeting.
    expect(log.slice(1)).toEqual([
      `[${plant}] status=watch summary=`,
      'Webhook attempt 1 failed: HTTP Error 500: Internal Server Error',
      'Webhook HTTP 204 attempt=2',
      'Invalid JSON on inspection topic',
    ]);
  },
);

test('with the messages built, the publisher also fills them, whatever a model has written', async () => {
  const inspected_at = '2031-02-03T12:00:00.000Z';
  // Each value is of the wrong kind for its field. A typed ROS message does not take such values,
  // so the publisher has to replace them instead of failing.
  const broken = { frame_count: 'three', safety: 'fine', summary: null, readings: 'none' };
  const result = { ...RESULT, ...broken, inspected_at };
  const folder = write({
    result,
    taskPlan: { ...PLAN, constraints: [1] },
    template: 'ros2',
    plantName: 'Bay',
  });
  const parameters = { rate_hz: -1 };
  const said = await runNode(folder, 'inspection_publisher', { isTyped: true, parameters });
  // A negative rate cannot give a period, so the node falls back to 10 s.
  expect(said.periods).toEqual([10]);
  // Date.parse gives milliseconds, the stamps are in seconds.
  const seconds = Date.parse(inspected_at) / 1_000;
  expect(said.stamps, 'of the plan, and of what was inspected').toEqual(['now', seconds, seconds]);
  const { inspection_typed, task_plan_typed, safety } = dataOf(said);
  // 'three' becomes 1, 'fine' becomes 'watch', and null becomes an empty text.
  expect(inspection_typed).toMatchObject({ frame_count: 1, safety_status: 'watch', summary: '' });
  // The number 1 among the constraints is turned into text, and the three steps of the plan are
  // counted.
  expect(task_plan_typed).toMatchObject({ constraints: ['1'], step_count: 3, execution: 'not_included' });
  expect(safety).toEqual({ plant_name: 'Bay', status: 'watch', hazards: [], summary: '' });
});

// Sets the order in which a result is looked for: the parameter, then the environment variable,
// then the file beside the node, and last what was built in. The broken file named by the
// parameter is logged and passed over, so 'named' wins. Without parameter and variable, 'beside'
// does.
test('a newer result file takes the place of what was built in; one that cannot be read is named', async () => {
  const folder = write({ result: RESULT, template: 'ros2', plantName: 'Bay' });
  const summaryOf = (said: Said) => dataOf(said).inspection.summary;
  const broken = join(folder, 'broken.json');
  writeFileSync(broken, '{');
  writeFileSync(join(folder, 'data/result.json'), '{"summary":"beside"}');
  writeFileSync(join(folder, 'named.json'), '{"summary":"named"}');
  const env = { QAV_ROBOTICS_ER_RESULT: join(folder, 'named.json') };
  const said = await runNode(folder, 'inspection_publisher', { env, parameters: { result_path: broken } });
  expect(summaryOf(said)).toBe('named');
  expect(said.log[0]).toMatch(`Could not read ${broken}: `);
  // The project was made without a plan, so no plan is published.
  expect(Object.keys(dataOf(said))).toEqual(['inspection', 'safety']);
  expect(summaryOf(await runNode(folder, 'inspection_publisher'))).toBe('beside');
});

test('a plan becomes an intent for the robot steps alone, or the one that it brings', async () => {
  const folder = write({ template: 'ros2' });
  // In turn: two robot steps, no robot step, a handoff that the plan brings itself, and a text
  // where an object is needed. Only the first and the third lead to an intent.
  const plans = [PLAN, { steps: [{ title: 'Look' }] }, { vla_handoff: { kind: 'own' } }, 'x'];
  const texts = plans.map((plan) => JSON.stringify(plan));
  const { published, log } = await runNode(folder, 'vla_handoff_bridge', { texts });
  const intents = published.map(([, { data }]) => JSON.parse(data as string));
  expect(intents).toEqual([
    expect.objectContaining({ kind: 'vla_handoff_intent', goal: 'Look', safety: {}, robot_step_count: 2 }),
    { kind: 'own' },
  ]);
  // The numeric id becomes text, and fields that the step lacks are filled with empty ones.
  expect(intents[0].robot_steps[0]).toEqual({ id: '1', title: 'Go', description: '', success_criteria: '' });
  // The handoff that was brought along has no step count, hence the question mark.
  expect(log.slice(1)).toEqual([
    'Published VLA intent (2 robot step(s))',
    'Task plan has no robot steps — skip VLA intent',
    'Published VLA intent (? robot step(s))',
    'Invalid task_plan JSON',
  ]);
  // The stored result has no plant name and no schema version, which Python prints as None. The
  // broken text is logged and does not stop the node.
  const monitor = await runNode(folder, 'inspection_monitor', { texts: [JSON.stringify(RESULT), '{'] });
  expect(monitor.log.slice(1)).toEqual([
    'plant=None schema=None readings=1 objects=0 safety=hazard',
    '  reading: {"type":"pressure","value":6.2,"unit":"bar","confidence":null}',
    'Bad JSON',
  ]);
});
