/*
 * Drives the inspection panel of the running app with fake cameras and a scripted platform, and
 * checks both what the user sees and what is sent for analysis. A test queues answers on the
 * platform, clicks in the panel, waits for words in its foot and may then read the last request
 * back. The app and the platform sit in two shared variables, and the set-up opens the panel once.
 * A test that closes the panel therefore has to open it again at its end.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { held, json } from '../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

let platform: Platform;
let app: App;
// The platform starts first because the app is told its address at launch. The returned clean-up
// runs the other way round, app before platform.
share(async () => {
  platform = await startPlatform();
  // Two fake cameras are asked for, since one test switches from the first to the second.
  app = await startApp({
    window: true,
    env: {
      KUV_IDE_APP_URL: platform.url,
      KUV_IDE_BROWSER_ARGS: '--remote-debugging-port=0 --use-fake-device-for-media-stream=device-count=2',
    },
    files: { 'w/a.txt': 'one' },
  });
  const folderPath = join(app.home.folder, 'w');
  await app.page.evaluate((path) => window.desktopIDE.openWorkspace({ folderPath: path }), folderPath);
  await app.page.getByRole('button', { name: 'Toggle Dadazere-ZI' }).click();
  await app.page.locator('.inspection-empty').waitFor();
  return async () => {
    await app.close();
    await platform.close();
  };
});

const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const says = (text: string) => app.page.locator('.inspection-foot', { hasText: text }).waitFor();
/**
 * The body of the latest analysis request. It throws if there has been none, so wait for the foot
 * to say that the analysis is done before calling it.
 */
const sent = () =>
  platform.requests('sorvik/dadazere-zi/analyze').at(-1)!.body as {
    image_base64: string;
    images?: { image_base64: string }[];
  };

/** A red dot in front of grey noise, as a phone stores it that was held upright: lying, with a note to turn it. */
async function dropPhoto({ width = 4000, height = 3000, turn = 6 } = {}): Promise<void> {
  await app.page.evaluate(
    async ([width, height, turn]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const context = canvas.getContext('2d')!;
      // One tile of 500 by 500 px is made once and laid out many times, which is cheaper than
      // filling the whole canvas with noise. Noise hardly compresses, so the full-size photo
      // becomes a large file.
      const tile = new ImageData(500, 500);
      for (let at = 0; at < tile.data.length; at += 4) {
        // Red, green and blue get the same value, from 40 to 190. No such grey comes within 40 of
        // RED or of MARK in all three parts, so middleOf cannot mistake the background for either.
        tile.data.fill(40 + Math.random() * 150, at, at + 3);
        tile.data[at + 3] = 255;
      }
      // 48 tiles in 8 columns and 6 rows cover 4000 by 3000 px. Tile 13, for example, lands at x
      // 2500, y 500. On a smaller canvas the surplus falls outside.
      for (let at = 0; at < 48; at++) context.putImageData(tile, (at % 8) * 500, Math.floor(at / 8) * 500);
      context.fillStyle = 'red';
      // An end angle of 7 is more than a full turn (about 6.28), so the circle closes. In a photo
      // of 400 by 300 px the dot lies outside the picture.
      context.arc(1000, 600, 60, 0, 7);
      context.fill();
      const plain = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 0.95));
      const note = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode('Exif\0\0MM\0*\0\0\0\x08\0\x01')];
      const turned = [1, 0x12, 0, 3, 0, 0, 0, 1, 0, turn, 0, 0, 0, 0, 0, 0];
      const place = [0xff, 0xfe, 0, 13, ...new TextEncoder().encode('48.2N 16.4E')];
      // The notes go in right behind the first two bytes of the JPEG; the picture data after them
      // stays as it was encoded.
      const parts = [plain!.slice(0, 2), new Uint8Array([...note, ...turned, ...place]), plain!.slice(2)];
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(parts, 'gauge.jpg', { type: 'image/jpeg' }));
      const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
      // Before the first photo the empty panel takes the drop, later the picture on show does, so
      // a second call replaces the photo.
      document.querySelector('.inspection-empty, .inspection-still')!.dispatchEvent(drop);
    },
    [width, height, turn] as const,
  );
  await says('Image ready');
}

/** The middle of all that has one colour in the picture on show, in px of the screen. */
async function middleOf(color: readonly [number, number, number]): Promise<{ x: number; y: number }> {
  // A screenshot shows what is really painted, whichever way the panel places picture and mark.
  // The result is counted from the top left corner of the stage.
  const shot = await app.page.locator('#roboticsErPreviewStage').screenshot();
  return app.page.evaluate(
    async ([url, wanted]) => {
      const image = Object.assign(new Image(), { src: url });
      await image.decode();
      const canvas = new OffscreenCanvas(image.width, image.height);
      const context = canvas.getContext('2d')!;
      context.drawImage(image, 0, 0);
      const { data, width } = context.getImageData(0, 0, image.width, image.height);
      const found: { x: number; y: number }[] = [];
      for (let at = 0; at < data.length; at += 4) {
        // Scaling and JPEG blur the colours, so a pixel counts when red, green and blue are each
        // less than 40 off.
        const isIt = wanted.every((part, index) => Math.abs(data[at + index]! - part) < 40);
        // Four bytes make a pixel. In a picture 100 px wide, offset 1000 is pixel 250, which is x
        // 50, y 2.
        if (isIt) found.push({ x: (at / 4) % width, y: Math.floor(at / 4 / width) });
      }
      // If no pixel has the colour, this divides 0 by 0. The result is NaN, and the comparisons in
      // the test then fail.
      const mean = (side: 'x' | 'y') => found.reduce((sum, one) => sum + one[side], 0) / found.length;
      return { x: mean('x'), y: mean('y') };
    },
    [`data:image/png;base64,${shot.toString('base64')}`, color] as const,
  );
}

const RED = [255, 0, 0] as const;
const MARK = [111, 211, 180] as const;

test('the photo of a phone is sent upright and small enough, and its mark stands on what was found', async () => {
  await dropPhoto();
  const narrow = await middleOf(RED);
  // Upright, the dot is 1000 of 4000 px down and 600 of 3000 from the right.
  const needle = { label: 'x', point: [250, 800] };
  platform.script('sorvik/dadazere-zi/analyze', json({ result: { objects: [needle] } }));
  await button('Analyze').click();
  await says('Done');
  const { image_base64 } = sent();
  // Base64 takes 4 characters for 3 bytes, so this allows a picture of 2.1 million bytes.
  expect(image_base64.length).toBeLessThanOrEqual(2_800_000);
  const [width, height] = await app.page.evaluate(async (data) => {
    const picture = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${data}`)).blob());
    return [picture.width, picture.height];
  }, image_base64);
  // Upright, 3000 by 4000 px give 0.75. Sent lying, it would be 1.33.
  expect(width! / height!).toBeCloseTo(0.75, 2);

  const isNear = (a: { x: number; y: number }, b: { x: number; y: number }) =>
    expect(Math.hypot(a.x - b.x, a.y - b.y)).toBeLessThan(2);
  isNear(await middleOf(MARK), narrow);

  // A wider panel: the picture has moved, and its mark with it.
  await app.page.getByRole('separator', { name: 'Resize Dadazere-ZI' }).focus();
  for (let press = 0; press < 4; press++) await app.page.keyboard.press('Shift+ArrowLeft');
  const wide = await middleOf(MARK);
  // Makes sure that the picture did move; a resize without effect would leave the last check with
  // nothing to show.
  expect(wide.x).toBeGreaterThan(narrow.x + 20);
  // The same photo dropped again tells where its dot lies in the wider panel, and the mark is held
  // against that.
  await dropPhoto();
  isNear(await middleOf(RED), wide);
});

test('a small photo, too, is sent without the place that the phone has noted in it', async () => {
  // So small and already upright, this photo needs neither scaling nor turning, and could be
  // passed on with its notes if nothing encoded it afresh.
  await dropPhoto({ width: 400, height: 300, turn: 1 });
  await button('Analyze').click();
  await says('Done');
  // In latin1 each byte becomes one character, so the picture can be searched like text.
  const bytes = Buffer.from(sent().image_base64, 'base64').toString('latin1');
  // The dropped file has "Exif" at these four places, because its note was put in front. "JFIF"
  // shows that a newly encoded picture was sent.
  expect(bytes.slice(6, 10)).toBe('JFIF');
  expect(bytes).not.toContain('48.2N');
});

test('three stills of the camera are looked at together, and the camera ends with the panel', async () => {
  // Chosen once, and no longer plugged in.
  await app.page.evaluate(() => localStorage.setItem('kuv.roboticsEr.camera', 'gone'));
  await button('Camera').click();
  await says('Camera live');
  // Its first picture takes longer on a busy machine.
  await app.page.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0);
  await button('Burst×3').click();
  await says('Done');
  const { images, image_base64 } = sent();
  expect(images).toHaveLength(3);
  // The first still of the burst is sent twice: in the list and as the single picture.
  expect(images![0]!.image_base64).toBe(image_base64);

  // The handle keeps hold of the track itself, so its state can still be asked for once the panel
  // and its video are gone.
  const track = await app.page.evaluateHandle(() => {
    const stream = document.querySelector('video')!.srcObject as MediaStream;
    return stream.getVideoTracks()[0]!;
  });
  // Eight bytes that cannot be read as a picture. The message has to name the file, and the
  // running camera must not suffer from the failed choice.
  const photo = { name: 'phone.heic', mimeType: 'image/heic', buffer: Buffer.from('ftypheic') };
  await app.page.locator('#roboticsErFileInput').setInputFiles(photo);
  await says('Could not read phone.heic. Please choose PNG');
  expect(await track.evaluate(({ readyState }) => readyState)).toBe('live');

  // The other one, now and after the next start.
  const choice = app.page.getByLabel('Which camera');
  const inView = () =>
    app.page.evaluate(
      () => (document.querySelector('video')!.srcObject as MediaStream).getTracks()[0]!.label,
    );
  const [first, second] = await choice.locator('option').allTextContents();
  await expect.poll(inView).toBe(first);
  await choice.selectOption(second!);
  await expect.poll(inView).toBe(second);
  await button('Stop camera').click();
  await button('Camera').click();
  await says('Camera live');
  await expect.poll(inView).toBe(second);
  expect(await choice.evaluate((select: HTMLSelectElement) => select.selectedOptions[0]!.text)).toBe(second);

  await button('Close Dadazere-ZI').click();
  // Closing the panel must stop the track itself; taking away the video alone would leave the
  // camera on.
  await expect.poll(() => track.evaluate(({ readyState }) => readyState)).toBe('ended');
  await button('Toggle Dadazere-ZI').click();
});

test('a watched camera raises an alert once, and the panel ends the watch', async () => {
  const ANALYZE = 'sorvik/dadazere-zi/analyze';
  const { page } = app;
  const found = (status: string) => json({ result: { safety: { status, hazards: [] } } });
  await button('Camera').click();
  await says('Camera live');
  await page.locator('#roboticsErWatchMode').selectOption('live');
  platform.reset();
  // The first answer is compliant and the next 40 are hazards. The step from one to the other
  // raises the alert, and the repeats must not raise it again.
  platform.script(ANALYZE, found('compliant'), ...Array.from({ length: 40 }, () => found('hazard')));
  await button('Watch').click();
  await page.locator('#roboticsErWatchBadge', { hasText: 'LIVE LITE' }).waitFor();
  const alert = page.locator('#roboticsErAlert', { hasText: 'Plant: safety → hazard' });
  await alert.click();
  const seen = platform.requests(ANALYZE).length;
  // At least three more analyses have to run after the click that put the alert away, each with
  // the same hazard.
  await expect.poll(() => platform.requests(ANALYZE).length).toBeGreaterThan(seen + 2);
  expect(await alert.count()).toBe(0);

  await button('Close Dadazere-ZI').click();
  const last = platform.requests(ANALYZE).length;
  // That no more requests come cannot be polled for, so the test gives the watch a fixed time in
  // which it could go on.
  await page.waitForTimeout(2500);
  // One may have been on its way.
  expect(platform.requests(ANALYZE).length).toBeLessThan(last + 2);
  // What was not asked for would answer the next test.
  platform.reset();
  await button('Toggle Dadazere-ZI').click();
});

test('a camera that cannot start says why, and one that is allowed too late stays off', async () => {
  const { page } = app;
  await page.evaluate(() => {
    const { mediaDevices } = navigator;
    // Bound to its object, because the browser refuses the call without it.
    const real = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async () => {
      throw new DOMException('Could not start video source', 'NotReadableError');
    };
    Object.assign(window, {
      // Replaces the failing camera by one that waits until allow() is called. Then it hands out a
      // real stream and keeps it as window.late, so that the test can look at it.
      allowLate() {
        mediaDevices.getUserMedia = async (wanted) => {
          await new Promise((resolve) => Object.assign(window, { allow: resolve }));
          return Object.assign(window, { late: await real(wanted) }).late;
        };
      },
    });
  });
  await button('Camera').click();
  await says('The camera is in use by another program. Close it there and try again.');
  await page.evaluate('allowLate()');
  await button('Camera').click();
  // The panel closes while the permission is still open. The stream that arrives afterwards has no
  // panel left to show it and must be stopped.
  await button('Close Dadazere-ZI').click();
  await page.evaluate('allow()');
  // Until the late stream is there, the question mark makes this undefined, and the poll goes on.
  await expect.poll(() => page.evaluate('window.late?.getVideoTracks()[0].readyState')).toBe('ended');
  await button('Toggle Dadazere-ZI').click();
});

test('a result comes into view, but moves no field in which somebody has gone on meanwhile', async () => {
  await dropPhoto();
  const field = app.page.getByLabel('Plant name');
  // Finds the nearest ancestor that scrolls and makes it 300 px high, so that field and result
  // cannot both be in view without scrolling.
  await field.evaluate((element) => {
    let scroller = element.parentElement!;
    while (getComputedStyle(scroller).overflowY !== 'auto') scroller = scroller.parentElement!;
    scroller.style.maxHeight = '300px';
  });
  const top = () => field.evaluate((element) => element.getBoundingClientRect().y);
  // Tells by how many px the field has moved when the result is there. The answer is held back
  // until release(), so whatever is done meanwhile surely comes before the result.
  const analyze = async (meanwhile = async () => {}) => {
    // Random text keeps the second run from finding the summary of the first and going on too
    // early.
    const summary = `${Math.random()} `.repeat(50);
    const answer = held(json({ result: { summary } }));
    platform.script('sorvik/dadazere-zi/analyze', answer);
    await button('Analyze').click();
    await meanwhile();
    const before = await top();
    answer.release();
    await app.page.getByText(summary.trim()).first().waitFor();
    return (await top()) - before;
  };
  // A click into the field counts as going on, so it may not move at all. The run after it leaves
  // the field alone, and there the view has to scroll.
  expect(await analyze(() => field.click())).toBe(0);
  await field.evaluate((element) => element.scrollIntoView());
  expect(await analyze()).not.toBe(0);
});
