/*
 * Runs the scaffolded wall page in a real browser against a gateway that the test plays itself.
 * The scaffold's files are built once into a map, and one route serves them by path and answers
 * the other requests from `status`. The test changes `status`, moves the page's fake clock on and
 * reads what the page then shows, so each step builds on the one before. This order matters: what
 * the page says during a silence depends on what it heard last.
 */
import { beforeAll, expect, test } from 'vitest';
import { buildScaffoldFiles } from '../src/features/inspection-projects/host/files.ts';
import { openBrowser } from './app.ts';

const PAGE = 'http://plant.example/';
const files = new Map<string, string>();
beforeAll(() => {
  // The scaffold starts from a compliant result, yet the page may not claim it before a gateway
  // has answered: the first expectation is No answer.
  const result = { summary: 'First', safety: { status: 'compliant', hazards: [] } };
  const made = buildScaffoldFiles({ template: 'edge', plantName: 'Bay "3"', result });
  for (const { path, content } of made) files.set(`/${path}`, content);
});

/**
 * Later keys win, so `more` can replace a default. The tags in the finding have to show up as
 * text; if the page took them for markup, the expected line would lack them.
 */
const camera = (name: string, safety: string, more = {}) => ({
  ...{ name, safety, problem: null, ageSec: 4, everySec: 15, findings: [`${name} says <b>${safety}</b>`] },
  ...more,
});
const fine = [camera('Dock', 'compliant'), camera('Press', 'compliant')];
const broken = camera('Press', 'unknown', { problem: 'timeout', ageSec: 900 });

test('the page on the wall follows the worst camera, says when the gateway has gone, and comes back by itself', async () => {
  const context = await (await openBrowser()).newContext({ viewport: { width: 1280, height: 800 } });
  const page = await context.newPage();
  // Installed before the page loads, so that its timers run on the fake clock from the start.
  await page.clock.install();
  /** What the gateway answers; undefined while it is gone. */
  let status: object | undefined;
  await page.route(`${PAGE}**`, (route) => {
    const path = new URL(route.request().url()).pathname;
    const file = files.get(path === '/' ? '/index.html' : path);
    if (file !== undefined) {
      const kind = /\.(\w+)$/.exec(path)?.[1] ?? 'html';
      return route.fulfill({ body: file, contentType: `text/${kind === 'js' ? 'javascript' : kind}` });
    }
    // An aborted request looks to the page like a gateway that cannot be reached.
    if (!status) return route.abort();
    return route.fulfill({ json: path === '/api/cameras' ? status : { result: {}, kpi: { metrics: {} } } });
  });
  /** What stands at its top, once it does after some more looks. */
  const says = (text: string, lookMs = 2_000) =>
    expect
      .poll(async () => {
        // Each look moves the page's time on, so the number of looks, and with it the seconds of
        // silence, varies; the replacement below puts … in place of that number.
        await page.clock.runFor(lookMs);
        return (await page.locator('.state-head').innerText())
          .replace(/\d+ (s|min)\. Is/, '… $1. Is')
          .split(/\n+/);
      })
      .toEqual(text.split(' | '));
  const isGreen = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('body *')].some((element) => {
        const { backgroundColor, color, fill, borderLeftColor } = getComputedStyle(element);
        return [backgroundColor, color, fill, borderLeftColor].some((value) => {
          // A value that is not plain `rgb(...)`, such as a transparent one, counts as black.
          // `rgb(20, 150, 80)` is green, as 150 is more than 60 and 120.
          const [red = 0, green = 0, blue = 0] = (/^rgb\((.*)\)/.exec(value)?.[1] ?? '')
            .split(',')
            .map(Number);
          return green > red + 40 && green > blue + 40;
        });
      }),
    );

  await page.goto(PAGE);
  await says('No answer | Start the gateway and open its own page to see the cameras.');
  status = { safety: 'compliant', cameras: fine, time: '2031-01-01 12:00:00' };
  await says('Compliant | All 2 cameras');
  expect(await isGreen()).toBe(true);
  expect(await page.locator('#plantTime').innerText()).toBe('2031-01-01 12:00:00');
  await page.locator('.tile').first().waitFor();

  status = { safety: 'unknown', cameras: [fine[0], broken] };
  // One camera that is unknown outweighs the one that is compliant, and its 900 seconds are shown
  // as 15 minutes.
  await says('Unknown | Press: timeout, last seen 15 min ago');
  expect(await isGreen()).toBe(false);
  const rows = page.locator('#cameraList li');
  expect((await rows.first().innerText()).split(/\n+/)).toEqual([
    'Press',
    'Unknown',
    'seen 15 min ago, every 15 s',
    'timeout',
  ]);

  status = { safety: 'hazard', cameras: [fine[0], broken, camera('Gate', 'hazard')] };
  await says('Hazard | Gate: Gate says <b>hazard</b>');
  // Sorted by how bad they are, not in the order of the answer, which was Dock, Press, Gate.
  expect(await page.locator('#cameraList h2').allInnerTexts()).toEqual(['Gate', 'Press', 'Dock']);
  status = undefined;
  // Nobody has seen it end.
  const silence = 'The gateway has not answered for … min. Is it running?';
  // Steps of a minute bring the silence into minutes. The hazard stays on show meanwhile.
  await says(`Hazard | Gate: Gate says <b>hazard</b>. ${silence}`, 60_000);
  expect(await page.locator('#kpiSection').isVisible()).toBe(false);
  status = { safety: 'compliant', cameras: fine };
  await says('Compliant | All 2 cameras');
  // An answer without cameras counts as none. The last good one is recent, so the silence is given
  // in seconds.
  status = { nonsense: true };
  await says('No answer | The gateway has not answered for … s. Is it running?');
  expect(await isGreen()).toBe(false);
});
