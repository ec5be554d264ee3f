/*
 * Checks how answers of a model are read, and how questions travel to the platform and back. The
 * first tests call the reading functions directly with odd records. The later ones go through a
 * real page call, the host and a started platform, which records request bodies and gives scripted
 * answers. Platform, host and window are shared, and the platform is reset before each test. The
 * last test stores a key and does not remove it, so tests that expect 'platform' as key source or
 * exact bodies have to stand before it.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { json } from '../../../dev/platform/answers.ts';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { openHost } from '../../../test/in-process.ts';
import '../../../test/keychain.ts';
import type { JsonObject } from '../../json.ts';
import { readAnalysis, resultFingerprint, safetyRank } from './analysis.ts';
import { MAX_FRAME_LENGTH } from './limits.ts';
import { readPlan } from './plan.ts';
import { sanitizePlantName } from './words.ts';

// The fingerprint is the status, '::' and the hazards joined by '|'; the rank goes from 0 for
// compliant over 1 for watch to 2 for hazard. Spelling is kept in the fingerprint but does not
// change the rank. A missing status counts as watch, and so does a compliant one that lists a
// hazard.
test.each([
  ['no result', null, 'watch::', 1],
  ['no status', { safety: { hazards: ['spill', 'no guard'] } }, 'watch::spill|no guard', 1],
  ['a hazard', { safety: { status: 'Hazard', hazards: [] } }, 'Hazard::', 2],
  ['something else', { safety: { status: 'compliant' } }, 'compliant::', 0],
  ['fine, yet with a hazard', { safety: { status: 'Compliant', hazards: ['oil'] } }, 'watch::oil', 1],
] as const)('safety of %s', (_, result, fingerprint, rank) => {
  // The fingerprint takes null itself, while readAnalysis gets an empty record in its place.
  expect(resultFingerprint(result)).toBe(fingerprint);
  expect(safetyRank(readAnalysis(result ?? {}).status)).toBe(rank);
});

// Points come as [y, x], in thousandths or as fractions: [500, 250] and [0.5, 0.25] both give x
// 0.25 and y 0.5. [1, 1] is read as fractions, so it is the far corner and not a thousandth.
// Digits in a text count, but null does not pass for 0.
test.each([
  [[500, 250], { x: 0.25, y: 0.5 }],
  [[0.5, 0.25], { x: 0.25, y: 0.5 }],
  [['1000', '0'], { x: 0, y: 1 }],
  [[1, 1], { x: 1, y: 1 }],
  [[500], undefined],
  [['up', 3], undefined],
  [[null, 3], undefined],
  ['500,250', undefined],
])('an object at %j stands at %j', (point, at) => {
  // The same point stands under an object without a label, to show that the name is then made from
  // its place, counted from 1.
  const record = { objects: [{ point }, { label: 'valve', point }] } as JsonObject;
  expect(readAnalysis(record).objects).toMatchObject([
    { label: 'obj 1', at },
    { label: 'valve', at },
  ]);
});

test('a record whose fields are not what they should be still shows', () => {
  // Each field has the wrong kind: a number becomes text, an object in place of a list becomes an
  // empty list, and a null entry keeps its place as 'obj 2'.
  const record = { summary: 7, safety: 'fine', readings: { psi: 1 }, objects: ['valve', null] } as JsonObject;
  expect(readAnalysis(record)).toMatchObject({
    summary: '7',
    status: 'watch',
    readings: [],
    hazards: [],
    objects: [{ label: 'valve' }, { label: 'obj 2' }],
  });
  // A bare text inside a list is kept as the entry's main field: value for a reading, title for a
  // step.
  expect(readAnalysis({ readings: ['6 bar'] } as JsonObject).readings).toMatchObject([{ value: '6 bar' }]);
  expect(readPlan({ steps: ['Look', 'Tell'] } as JsonObject).steps).toMatchObject([
    { title: 'Look' },
    { title: 'Tell' },
  ]);
  expect(readPlan({ steps: 'none', safety: null } as JsonObject)).toMatchObject({
    status: 'watch',
    steps: [],
  });
});

/**
 * Shared by the two tests below: one counts it, the other reads its text.
 */
const robot = { title: 'Lift', requires_robot: true, action: 'robot_handoff' };
// Steps are counted where they are listed: of three, the empty one does not count and the action
// in capitals does, which makes 2. Without steps the plan's own count is used, and '?' where it
// gives none.
test.each([
  [{ steps: [{ title: 'Look', requires_human: true }] }, ''],
  [{ steps: [robot, { action: 'ROBOT_HANDOFF' }, {}] }, 'VLA handoff · 2 robot steps'],
  [{ handoff: { vla_handoff_ready: true, robot_step_count: 1 } }, 'VLA handoff · 1 robot step'],
  [{ vla_handoff: { kind: 'vla_handoff_intent' } }, 'VLA handoff · ? robot steps'],
] as const)('what a robot is handed of %j: %s', (plan, handoff) => {
  expect(readPlan(plan).handoff).toBe(handoff);
});

// A description equal to the title is dropped, and one without a title moves up to be the title.
// toEqual also checks that the other fields are empty texts.
test('a step says what, why and who, and nothing twice', () => {
  const steps = [
    robot,
    { title: 'Look', description: 'Look' },
    { description: 'Tell', requires_human: true },
    {},
  ];
  expect(readPlan({ steps }).steps).toEqual([
    { title: 'Lift', description: '', by: 'robot handoff · robot_handoff' },
    { title: 'Look', description: '', by: '' },
    { title: 'Tell', description: '', by: 'human' },
    { title: 'Step', description: '', by: '' },
  ]);
});

// Each factory sign takes two UTF-16 units, so the last row shows that 80 whole signs are kept; a
// cut at 80 units would leave 40.
test.each([
  ['  Pump\n house  2 ', 'Pump house 2'],
  ['', 'Plant operations'],
  ['🏭'.repeat(81), '🏭'.repeat(80)],
])('the plant %j is called %j', (name, shown) => {
  expect(sanitizePlantName(name)).toBe(shown);
});

const ANALYZE = 'sorvik/dadazere-zi/analyze';
const PLAN = 'sorvik/dadazere-zi/task-plan';
/**
 * The default of 32 characters is exactly MIN_FRAME_LENGTH, the shortest that passes. Different
 * letters tell pictures apart in the recorded bodies.
 */
const picture = (length = 32, letter = 'A') => ({
  image_base64: letter.repeat(length),
  image_mime_type: 'image/png',
});

/**
 * The platform has to run first, since the host gets its address through the environment.
 */
const platform = await startPlatform();
const host = await openHost({ env: { KUV_IDE_APP_URL: platform.url } });
const page = await host.openWindow(async () => ({}));
// Tests compare the full list of recorded bodies, so those of an earlier test must be gone.
beforeEach(() => platform.reset());
afterAll(async () => {
  host.kill();
  await platform.close();
});
const bodies = (path: string) => platform.requests(path).map(({ body }) => body);

test('pictures reach the platform without line breaks, four at most, and one of them alone', async () => {
  // 20 and 12 characters make the needed 32 once the line break is out. It names no type, so it is
  // expected as JPEG.
  const broken = { image_base64: `${'A'.repeat(20)}\r\n${'A'.repeat(12)}` };
  const tooLarge = picture(MAX_FRAME_LENGTH + 1);
  const others = [picture(32, 'B'), picture(32, 'C'), picture(5)];
  // Five are given: the fifth is cut off before its size could refuse the request, and the fourth
  // is too short, so three arrive.
  const first = await page.desktopIDE.roboticsErAnalyze({
    images: [broken as never, ...others, tooLarge],
    playbook: ' ',
    plant_name: 'x'.repeat(100),
  });
  expect(first.ok).toBe(true);
  // The list holds nothing usable, so the picture beside it counts, and the body has no images.
  await page.desktopIDE.roboticsErAnalyze({ ...picture(32, 'D'), images: [picture(5)], prompt: ' Read ' });
  const jpeg = { image_base64: 'A'.repeat(32), image_mime_type: 'image/jpeg' };
  expect(bodies(ANALYZE)).toEqual([
    {
      ...jpeg,
      playbook: 'gauges',
      prompt: '',
      plant_name: 'x'.repeat(80),
      images: [jpeg, picture(32, 'B'), picture(32, 'C')],
    },
    { ...picture(32, 'D'), playbook: 'gauges', prompt: 'Read', plant_name: '' },
  ]);
});

// The lengths lie one beyond each limit: 2,800,001 and 31. The title has the case's index, as the
// request itself would put millions of characters into it.
test.each([
  [
    { images: [picture(), picture(MAX_FRAME_LENGTH + 1)] },
    'One image is too large. Use frames under ~2 MB each.',
  ],
  [picture(MAX_FRAME_LENGTH + 1), 'Image is too large. Use a smaller frame (under ~2 MB).'],
  [picture(31), 'Image data is required.'],
])('refused before anything is sent, %#', async (request, message) => {
  expect(await page.desktopIDE.roboticsErAnalyze(request)).toMatchObject({ ok: false, message });
  expect(bodies(ANALYZE)).toEqual([]);
});

test('a plan needs a goal, and takes what was found along', async () => {
  const { roboticsErTaskPlan } = page.desktopIDE;
  expect(await roboticsErTaskPlan({ goal: ' abc ' })).toMatchObject({
    message: 'Describe the task goal first.',
  });
  // A context that is text arrives as null, and an empty picture leaves no picture fields in the
  // body.
  await roboticsErTaskPlan({ goal: 'Inspect', inspection_context: 'text' as never, image_base64: '' });
  // Three characters are enough here: a plan's picture has no shortest length.
  await roboticsErTaskPlan({ goal: 'Inspect', inspection_context: { summary: 'Fine' }, ...picture(3) });
  const question = { goal: 'Inspect', plant_name: '', inspection_context: null };
  expect(bodies(PLAN)).toEqual([
    question,
    { ...question, inspection_context: { summary: 'Fine' }, ...picture(3) },
  ]);
});

test('what the platform refuses is told in its words', async () => {
  const ask = () => page.desktopIDE.roboticsErAnalyze(picture());
  // Scripted answers are used up in order, one for each request.
  platform.script(ANALYZE, json({ success: false, error: 'No credit left' }), json({ ok: false }));
  expect(await ask()).toMatchObject({ ok: false, message: 'No credit left' });
  expect(await ask()).toMatchObject({ ok: false, message: 'Analyze failed.' });
});

test('an answer without a record has looked at nothing, and safety is told in one form', async () => {
  const { roboticsErAnalyze, roboticsErTaskPlan } = page.desktopIDE;
  for (const empty of [{}, { ok: true, result: null }, { result: 'fine' }]) {
    platform.script(ANALYZE, json(empty));
    expect(await roboticsErAnalyze(picture())).toMatchObject({
      ok: false,
      message: 'The platform has answered without a result. Analyze again.',
    });
  }
  platform.script(PLAN, json({ ok: true }));
  expect(await roboticsErTaskPlan({ goal: 'Inspect' })).toMatchObject({ ok: false });

  // Hazards given as one text come back as a list, while the unknown score passes unchanged. The
  // answer names no key source, so it follows from no key having been sent.
  platform.script(ANALYZE, json({ result: { safety: { status: 'hazard', hazards: 'Oil', score: 3 } } }));
  expect(await roboticsErAnalyze(picture())).toMatchObject({
    result: { safety: { status: 'hazard', hazards: ['Oil'], score: 3 } },
    model: '',
    key_source: 'platform',
  });
});

// These cases walk through whyNoAnswer: a broken connection, a page in place of JSON, and a status
// are told in the host's words, but the 422 brings its own and is told in those.
test.each([
  [
    'the connection breaks',
    { steps: [{ end: 'broken' }] },
    'The platform cannot be reached. Check your connection',
  ],
  [
    'a page comes',
    { status: 502, steps: [{ raw: '<html>nginx' }] },
    'The service is temporarily unavailable.',
  ],
  ['the way is too narrow', { status: 413, steps: [{ raw: '<html>nginx' }] }, 'The pictures are too large'],
  ['it refuses', json({ errors: { goal: ['Too vague'] } }, 422), 'Too vague'],
  ['it refuses without a word', json({}, 429), 'Too many requests right now. Try again'],
] as const)('why there is no answer, in words for a person: %s', async (_, answer, message) => {
  platform.script(ANALYZE, answer);
  const refusal = await page.desktopIDE.roboticsErAnalyze(picture());
  expect(refusal).toMatchObject({ ok: false, message: expect.stringContaining(message) });
});

test("the person's own key goes into requests from then on, and never comes back", async () => {
  const key = 'AIza-0123456789-abcdef';
  await page.desktopIDE.secureCredentialSet({ key: 'robotics.er.gemini_api_key', value: ` ${key} ` });
  // The platform repeats the key once in a good answer and once in a failure, as the host clears
  // the two in different places.
  platform.script(
    ANALYZE,
    json({ result: { summary: `made with ${key}` } }),
    json({ message: `bad ${key}` }, 400),
  );
  const answers = [
    await page.desktopIDE.roboticsErAnalyze(picture()),
    await page.desktopIDE.roboticsErAnalyze(picture()),
  ];
  expect(bodies(ANALYZE)).toMatchObject([{ gemini_api_key: key }, { gemini_api_key: key }]);
  expect(answers).toMatchObject([{ ok: true, key_source: 'user' }, { ok: false }]);
  // Searching the answers as one text also finds a key in a nested field such as result.summary.
  expect(JSON.stringify(answers)).not.toContain(key);
});
