/**
 * The frame by itself, with every place and menu row filled: real pointer and keys in a real browser, no host
 * and no other feature.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { BROWSER } from './app.ts';

/**
 * No server listens at this origin: the route in `beforeEach` answers from the built folder. It
 * has to stay the same through a test, because localStorage belongs to an origin and the sizes are
 * read back after a reload.
 */
const ADDRESS = 'http://frame.localhost';
/**
 * Browsers refuse a module script that does not come with a JavaScript type, so the answers have
 * to name it. An extension that is not listed gets no type at all.
 */
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };
/**
 * Made while the module loads, as `beforeAll` needs it as the build's output folder and `afterAll`
 * removes it.
 */
const folder = mkdtempSync(join(tmpdir(), 'quorvia-frame-'));
let browser: Browser;
let page: Page;

/**
 * Describes the object that test/frame/page.ts puts on `window`. Nothing checks the two against
 * each other, so a change there has to be repeated here by hand.
 */
interface Frame {
  ran(): string[];
  showPanel(id?: string): void;
  mend(): void;
  openPreview(): void;
  addTypingPlaces(): Promise<void>;
  chordsShown(): Record<string, string>;
  openDialog(draw: () => string, options: { kind: string }): Promise<unknown>;
  logDev(entry: { ts: number; message: string }): void;
  setKeybindings(chords: Record<string, string>): void;
  confirm(question: { title: string; message: string }): Promise<boolean>;
  confirmWithRemember(
    title: string,
    message: string,
    key: string,
    options?: { unasked: boolean },
  ): Promise<boolean>;
}
/**
 * Exists in the browser alone. Playwright sends a callback of `page.evaluate` over as text, and
 * there the name resolves to `window.frame`; used directly in a test it would throw a
 * ReferenceError.
 */
declare const frame: Frame;
/** The terminal of `addTypingPlaces`. */
declare const shell: { print(text: string): Promise<void>; got(): string };

// One build and one browser serve all tests of the file; what a test may change lives in the
// context that `beforeEach` makes.
beforeAll(async () => {
  await build({
    configFile: join(import.meta.dirname, '..', 'vite.config.ts'),
    root: join(import.meta.dirname, 'frame'),
    logLevel: 'warn',
    build: { outDir: folder },
  });
  // Chromium does not start as root with its sandbox on, which is how many containers run.
  // `getuid` is missing on Windows, hence the optional call.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  browser = await chromium.launch({ executablePath: BROWSER, args });
});
afterAll(async () => {
  // The browser is undefined when the build or the launch has failed; the optional call lets the
  // folder be removed even then.
  await browser?.close();
  rmSync(folder, { recursive: true, force: true });
});

beforeEach(async () => {
  // A new context starts with an empty localStorage, so a width that one test has dragged is not
  // the starting width of the next.
  const context = await browser.newContext({ viewport: { width: 1600, height: 1000 } });
  page = await context.newPage();
  // The handler connects to no server, so a socket of the page opens and stays silent instead of
  // failing.
  await page.routeWebSocket(/.*/, () => {});
  await page.route(`${ADDRESS}/**`, (route) => {
    // The bare origin asks for `/`, which is no file in the folder; it becomes `/index.html`, and
    // other paths stay as they are.
    const path = new URL(route.request().url()).pathname.replace(/^\/$/, '/index.html');
    return route.fulfill({ body: readFileSync(join(folder, path)), contentType: TYPES[extname(path)] });
  });
  await page.goto(ADDRESS);
  // The page renders as its last step, after an await, so the load event alone does not mean that
  // there is something to click.
  await page.getByRole('menubar').waitFor();
});
afterEach(() => page.context().close());

/**
 * Reading also empties the list in the page, so each expectation sees just the commands since the
 * call before. A test that leaves one unread finds it in its next expectation.
 */
const ran = () => page.evaluate(() => frame.ran());
/**
 * Exact, because Playwright otherwise matches parts of a name, and `File` would also find a row
 * such as New Text File.
 */
const menu = (name: string) => page.getByRole('menuitem', { name, exact: true });
/**
 * Looks inside an open menu and matches part of the name, so other text in the row, such as a
 * chord, does no harm.
 */
const row = (name: string) => page.getByRole('menu').getByRole('menuitem', { name });
const focused = () => page.evaluate(() => document.activeElement?.textContent ?? '');
/**
 * An element that is there but not visible has no box and counts as 0; one that is not in the
 * document at all makes the call wait and then fail.
 */
const width = async (place: string) => (await page.locator(place).boundingBox())?.width ?? 0;
const height = async (place: string) => (await page.locator(place).boundingBox())?.height ?? 0;
/**
 * Expects the column to be closed, since the button toggles. Checking the noted command also takes
 * it off the list, so the test goes on with an empty one.
 */
async function openAssistant(): Promise<void> {
  await page.getByRole('button', { name: 'Toggle AI panel' }).click();
  expect(await ran()).toEqual(['focus-ai']);
}

/**
 * `x` and `y` are distances in pixels from the middle of the handle, not a target. The stop
 * halfway gives the page a move during the drag besides the last one.
 */
async function drag(handle: string, x: number, y: number): Promise<void> {
  const box = (await page.getByRole('separator', { name: handle }).boundingBox())!;
  const from = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(from.x + x / 2, from.y + y / 2);
  await page.mouse.move(from.x + x, from.y + y);
  await page.mouse.up();
}

describe('columns and panel', () => {
  test('are dragged, stay within their limits and keep their size for the next start', async () => {
    await openAssistant();
    expect([await width('.sidebar'), await width('.assistant')]).toEqual([372, 380]);
    await drag('Width of the side bar', 60, 0);
    // This handle is on the left edge of a column at the right, so going left widens it: 380 + 50
    // = 430.
    await drag('Width of the AI panel', -50, 0);
    expect([await width('.sidebar'), await width('.assistant')]).toEqual([432, 430]);
    // Far more than there is to take away, so the result is the lower limit and not 432 - 1000.
    await drag('Width of the side bar', -1000, 0);
    expect(await width('.sidebar')).toBe(212);

    await page.evaluate(() => frame.showPanel());
    // The panel grows upwards: from its 260 at the start to 360.
    await drag('Height of the panel', 0, -100);
    expect(await height('.bottom-panel')).toBe(360);

    // A reload stays in the same context, so localStorage survives while all state in memory is
    // gone. The routes belong to the page and go on answering.
    await page.reload();
    await page.evaluate(() => frame.showPanel());
    expect([await width('.sidebar'), await width('.assistant')]).toEqual([212, 430]);
    expect(await height('.bottom-panel')).toBe(360);
  });

  test('follow the arrow keys on their handles', async () => {
    const handle = page.getByRole('separator', { name: 'Width of the side bar' });
    // A plain arrow is a step of 8 pixels, one with Shift a step of 24. The arrows move the edge,
    // so for the AI column it is the left one that widens.
    await handle.press('ArrowRight');
    await handle.press('Shift+ArrowRight');
    expect(await width('.sidebar')).toBe(372 + 8 + 24);
    await openAssistant();
    await page.getByRole('separator', { name: 'Width of the AI panel' }).press('Shift+ArrowLeft');
    expect(await width('.assistant')).toBe(380 + 24);
  });

  test('a double click on the handle gives the panel all the height there is, and takes it back', async () => {
    await page.evaluate(() => frame.showPanel());
    const handle = page.getByRole('separator', { name: 'Height of the panel' });
    await handle.dblclick();
    // All that a window 1000 high has to give. The second double click returns to the 260 from
    // before, so the full height must not replace the remembered one.
    expect(await height('.bottom-panel')).toBe(550);
    await handle.dblclick();
    expect(await height('.bottom-panel')).toBe(260);
  });

  test('a narrower window narrows the columns until it grows; in a narrow one the AI column floats', async () => {
    // Wishes for 372 + 400 = 772, which 1100 pixels cannot grant beside an editor: the side bar is
    // cut to 680 and the editor keeps 420.
    await drag('Width of the side bar', 400, 0);
    await page.setViewportSize({ width: 1100, height: 800 });
    // Polled, because the page hears of the new window size some time after `setViewportSize` has
    // returned.
    await expect.poll(() => width('.sidebar')).toBe(680);
    await openAssistant();
    const column = (await page.locator('.assistant').boundingBox())!;
    // The column ends at the right edge of the window while the editor below keeps its 420 pixels,
    // so it lies over the editor and takes no room from it. The scroll width shows that nothing
    // sticks out.
    expect(column.x + column.width).toBe(1100);
    expect(await width('.editor-area')).toBe(1100 - 680);
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(1100);
    // What is stored is the width somebody chose, not the 680 on the screen. If the cut one were
    // stored, the growing window could not bring back 772.
    expect(await page.evaluate(() => localStorage.getItem('kuv_ide_primary_sidebar_width_px'))).toBe('772');
    await page.setViewportSize({ width: 1600, height: 1000 });
    await expect.poll(() => width('.sidebar')).toBe(772);
    expect(await width('.assistant')).toBe(380);
  });

  test('the AI column gives way to the code, first in width, then when somebody works there', async () => {
    await openAssistant();
    await page.setViewportSize({ width: 1040, height: 800 });
    // The AI column shrinks from 380 to 280 before the editor has to do without it; that leaves
    // 1040 - 372 - 280 = 388 for code.
    await expect.poll(() => width('.assistant')).toBe(280);
    expect(await width('.editor-area')).toBe(1040 - 372 - 280);
    await page.setViewportSize({ width: 860, height: 800 });
    // Now the editor has everything beside the side bar, 488 pixels, so the column that is still
    // visible must float over it.
    await expect.poll(() => width('.editor-area')).toBe(860 - 372);
    expect(await page.locator('.assistant').isVisible()).toBe(true);
    // Focus alone is enough to send the floating column away; no click is needed.
    await page.locator('.editor-area button').first().focus();
    expect(await page.locator('.assistant').isVisible()).toBe(false);
  });

  test('a panel beside the editors is pulled wider by its edge and leaves the editor its part', async () => {
    await page.evaluate(() => frame.openPreview());
    expect([await width('.side-panel'), await width('.editor-area')]).toEqual([420, 1600 - 372 - 420]);
    // The handle is the panel's left edge, so 100 to the left makes 420 into 520, within the 280
    // to 700 that page.ts allows.
    await drag('Resize Preview', -100, 0);
    expect(await width('.side-panel')).toBe(520);
    await page.setViewportSize({ width: 1000, height: 800 });
    // Beside a side bar of 372 there are 628 pixels left, and the editor gets half of them,
    // although the preview was dragged to 520.
    await expect.poll(() => width('.editor-area')).toBe(314);
  });

  test('on a small screen one can read code beside a preview and the AI column', async () => {
    await page.evaluate(() => frame.openPreview());
    await openAssistant();
    await page.setViewportSize({ width: 1280, height: 720 });
    // Editor and preview come out equal. Together they take 604 of 1280, so 676 remain for the
    // side bar and the AI column, which want 372 + 380 = 752: these give way as well.
    await expect.poll(() => width('.editor-area')).toBe(302);
    expect(await width('.side-panel')).toBe(302);
    await page.setViewportSize({ width: 1600, height: 1000 });
    await expect.poll(() => width('.side-panel')).toBe(420);
    // Squeezing changes no chosen size, so with room again all are back where they began.
    expect([await width('.sidebar'), await width('.assistant')]).toEqual([372, 380]);
  });
});

test('on a Mac Ctrl+E goes to the end of what one writes, and Cmd+E to a file', async () => {
  // An init script runs before the page's own scripts, but only from the next navigation on; hence
  // the reload and the second wait for the menu bar.
  await page.addInitScript(() => Object.defineProperty(navigator, 'platform', { value: 'MacIntel' }));
  await page.reload();
  await page.getByRole('menubar').waitFor();
  await page.evaluate(() => frame.openPreview());
  await page.getByRole('textbox', { name: 'address' }).focus();
  // In a text field on a Mac this is the system's key for the end of the line, so the workbench
  // has to leave it alone and no command may be noted.
  await page.keyboard.press('Control+e');
  expect(await ran()).toEqual([]);
  await page.keyboard.press('Meta+e');
  expect(await ran()).toEqual(['quick-open']);
});

test('a part that fails leaves the rest usable, and can be tried again', async () => {
  await page.evaluate(() => frame.showPanel('problems'));
  await page.getByText('Problems stopped working.').waitFor();
  await page.getByRole('tab', { name: 'Terminal' }).click();
  await page.getByText('A shell').waitFor();
  await page.getByRole('tab', { name: 'Problems' }).click();
  // Changes a plain variable that no component watches, so the part stays broken on the screen
  // until the button draws it again.
  await page.evaluate(() => frame.mend());
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('No problems').waitFor();
});

describe('menus', () => {
  test('open by click, change by hover, and close by a click beside them', async () => {
    await openAssistant();
    await page.locator('#prompt').focus();
    await menu('File').click();
    await row('Save All').hover();
    // With one menu open, moving to another name in the bar is enough to change over; no second
    // click is made.
    await menu('View').hover();
    await row('Toggle Split Editor').click();
    expect(await ran()).toEqual(['toggle-split']);
    expect(await page.evaluate(() => document.activeElement?.id), 'typing goes on').toBe('prompt');
    await menu('File').click();
    // The prompt had the focus before the menu opened. Letters typed now belong to the menu, and
    // the empty field further down proves that none went through.
    await page.keyboard.type('not for the prompt');
    await page.keyboard.press('Enter');
    await page.keyboard.press('Escape');
    expect(await page.getByRole('menu').count()).toBe(0);
    expect(await page.locator('#prompt').inputValue()).toBe('');
    await menu('File').click();
    await page.mouse.click(900, 500);
    expect(await page.getByRole('menu').count()).toBe(0);
  });

  test('a flyout stays while the pointer is in it, goes soon after, and stays when it was clicked', async () => {
    const flyout = page.locator('#ideMenuFlyoutPanel');
    await menu('File').click();
    await row('Open Recent').hover();
    await flyout.getByText('/home/ann/garden').hover();
    // Gives a closing timer the time to fire. Without the pause the flyout would be found just
    // because it had not closed yet.
    await page.waitForTimeout(600);
    await flyout.waitFor();
    await row('Revert File').hover();
    await flyout.waitFor({ state: 'detached' });

    // A click pins the flyout: the same hover that closed the last one now leaves it open, for the
    // same 600 ms and longer.
    await row('Preferences').click();
    await row('Revert File').hover();
    await page.waitForTimeout(600);
    await row('Themes').hover();
    await row('Light').click();
    // A command that gets an argument is noted with it as JSON, so this also checks what the row
    // passes on.
    expect(await ran()).toEqual(['prefs-set-theme {"theme":"vs"}']);
  });

  test('work by keyboard alone, and give the focus back', async () => {
    await openAssistant();
    await page.locator('#prompt').focus();
    await page.keyboard.press('Alt+d');
    await expect.poll(focused).toContain('E-commerce');
    // The row passed over is `demo-iot`, which page.ts registers as disabled.
    await page.keyboard.press('ArrowUp');
    expect(await focused(), 'the row that is disabled is passed over').toContain('Orbital');
    // On a row without a flyout the arrow goes to the neighbouring menu. On Open Recent, further
    // down, the same key enters the flyout, and ArrowLeft comes back to the row instead of
    // changing the menu.
    await page.keyboard.press('ArrowRight');
    await expect.poll(focused).toContain('New Text File');
    await page.keyboard.press('ArrowLeft');
    await expect.poll(focused).toContain('E-commerce');
    await page.keyboard.press('ArrowRight');
    await expect.poll(focused).toContain('New Text File');
    // A letter goes to the next row that begins with it, and several may begin with `o`. Nothing
    // but the test's timeout ends the loop if Open Recent is never reached.
    while (!(await focused()).startsWith('Open Recent')) await page.keyboard.press('o');
    await page.keyboard.press('ArrowRight');
    await expect.poll(focused).toContain('garden');
    await page.keyboard.press('ArrowLeft');
    await expect.poll(focused).toBe('Open Recent');
    await page.keyboard.press('Enter');
    await expect.poll(focused).toContain('garden');
    await page.keyboard.press('Enter');
    expect(await ran()).toEqual(['garden']);
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('prompt');
  });
});

describe('keys', () => {
  test('a chord acts once, where it should', async () => {
    const settings = ['open-settings-panel'];
    // The two lists are what runs with the focus outside a text field and in the prompt. They
    // differ for Control+w alone, which closes the editor in one case and the chat in the other.
    const chords: [chord: string, onPage: string[], inField: string[]][] = [
      ['Control+s', ['save'], ['save']],
      ['Control+n', ['new-text-file'], ['new-text-file']],
      ['Control+p', ['quick-open'], ['quick-open']],
      ['Control+l', ['focus-ai'], ['focus-ai']],
      ['Control+w', ['close-editor'], ['close-chat']],
      ['Control+Alt+s', ['save-all'], ['save-all']],
      ['Control+Shift+`', ['new-terminal'], ['new-terminal']],
      ['Control+,', settings, settings],
    ];
    await openAssistant();
    // Reads the list after each chord, so one that acted twice would show as `['save', 'save']`.
    // The commands are just noted, so Control+l does not move the focus between two chords.
    const seen = async () => {
      const all: [string, string[]][] = [];
      for (const [chord] of chords) {
        await page.keyboard.press(chord);
        all.push([chord, await ran()]);
      }
      return all;
    };
    expect(await seen()).toEqual(chords.map(([chord, onPage]) => [chord, onPage]));
    await page.locator('#prompt').focus();
    expect(await seen()).toEqual(chords.map(([chord, , inField]) => [chord, inField]));
  });

  test('every chord that is shown acts wherever one types, unless the place has its own use for it', async () => {
    await openAssistant();
    await page.evaluate(() => frame.addTypingPlaces());
    const chords = Object.entries(await page.evaluate(() => frame.chordsShown()));
    // Returns the chords that did not run the command they are shown for, each with what ran
    // instead. An empty result would mean that all act at this place.
    const others = async (place: string) => {
      const found: string[] = [];
      for (const [command, chord] of chords) {
        // Set again for each chord, since the one before may have moved it.
        await page.locator(place).focus();
        // Turns the label into Playwright's spelling: `Ctrl+Shift+V` becomes `Control+Shift+v`.
        // The capital has to go because it would be sent as one even without Shift; `F9` and
        // `PageDown` do not end in a capital and stay.
        await page.keyboard.press(
          chord.replace('Ctrl', 'Control').replace(/[A-Z]$/, (key) => key.toLowerCase()),
        );
        // Judges by the first command alone; when none has run the default says so.
        const [did = 'nothing'] = await ran();
        if (did !== command) found.push(`${chord}: ${did}`);
      }
      return found;
    };
    // An entry names the command that answered in place of the one the chord is shown for. From
    // the prompt and the editor Ctrl+PageDown goes through the editors; in the shell it goes
    // through the terminals.
    const ofTerminals = [
      'Ctrl+`: show-terminal',
      'Ctrl+PageDown: next-editor',
      'Ctrl+PageUp: previous-editor',
    ];
    // There it pastes.
    const paste = 'Ctrl+Shift+V: nothing';
    expect((await others('#prompt')).sort()).toEqual(['Ctrl+W: close-chat', paste, ...ofTerminals].sort());
    // The component has a search of its own.
    const ofEditor = ['Ctrl+W: close-editor', 'Ctrl+F: nothing', 'Ctrl+H: nothing', ...ofTerminals];
    // Compared without sorting, so the order of `chordsShown` counts here: the ids in `OTHERS`
    // come before the menu rows, which puts Ctrl+W first.
    expect(await others('#editor .native-edit-context')).toEqual(ofEditor);
    // Keys that a shell needs for itself. Ctrl+W is in the expected list a second time because
    // both `close-chat` and `close-editor` show it, and neither may act here.
    const ofShell = 'B L W Q F H \\'.split(' ').map((key) => `Ctrl+${key}`);
    const inShell = await others('#shell textarea');
    expect(inShell.map((found) => found.replace(': nothing', '')).sort()).toEqual(
      [
        ...ofShell,
        'Ctrl+W',
        'Ctrl+`: toggle-terminal',
        'Ctrl+Alt+E',
        'Alt+Z',
        'Ctrl+Shift+V',
        'Ctrl+PageDown: next-terminal',
        'Ctrl+PageUp: previous-terminal',
        'F9',
      ].sort(),
    );
    // An editor in the terminal saves and completes its own text.
    await page.evaluate(() => shell.print('\x1b[?1049h').then(shell.got));
    // The focus is still in the terminal from the last round of `others`. What the shell got
    // before has been emptied by `got` right after the print.
    await page.keyboard.press('Control+s');
    await page.keyboard.press('Control+p');
    await page.keyboard.press('Control+l');
    // A terminal sends Ctrl and a letter as the lower five bits of its code: S is 0x53 and becomes
    // 0x13, P becomes 0x10 and L 0x0c, the form feed.
    expect([await ran(), await page.evaluate(() => shell.got())]).toEqual([[], '\x13\x10\f']);
    // A pager that leaves its text there goes up and down with these.
    await page.evaluate(() => shell.print('\x1b[?1049l\x1b[?1h').then(shell.got));
    await page.keyboard.press('Control+p');
    await page.keyboard.press('Control+n');
    await page.keyboard.press('Control+/');
    // The program is back on the normal screen, yet Ctrl+P, Ctrl+N and Ctrl+/ still reach it, as
    // 0x10, 0x0e and 0x1f, and no command runs.
    expect([await ran(), await page.evaluate(() => shell.got())]).toEqual([[], '\x10\x0e\x1f']);
  });

  test('over a picker only the chords act that lead to another one or save', async () => {
    // `void` drops the promise, which settles when the dialog closes; returned, it would hold up
    // `evaluate` and with it the test.
    await page.evaluate(() => void frame.openDialog(() => 'Files', { kind: 'window' }));
    await page.keyboard.press('Control+p');
    expect(await ran(), 'behind a dialog nothing moves').toEqual([]);
    // The dialog stays the same one. This mark on its content is all that makes the keys treat it
    // as a picker.
    await page.getByText('Files').evaluate((body) => body.setAttribute('data-picker', ''));
    await page.keyboard.press('Control+p');
    await page.keyboard.press('Control+s');
    expect(await ran()).toEqual(['quick-open', 'save']);
  });

  test('Ctrl+B hides the side bar, and shows it from within a field too', async () => {
    // Runs the frame's real command, as page.ts leaves the ids in `OWN` alone until `chordsShown`
    // is called. Therefore the test looks at the side bar and not at the noted commands.
    await page.keyboard.press('Control+b');
    expect(await page.locator('.sidebar').isVisible()).toBe(false);
    await openAssistant();
    await page.locator('#prompt').focus();
    await page.keyboard.press('Control+b');
    expect(await page.locator('.sidebar').isVisible()).toBe(true);
  });

  test('a changed chord holds at once, in the menu too', async () => {
    await page.evaluate(() => frame.setKeybindings({ quickOpen: 'Ctrl+Shift+E' }));
    // The old chord is pressed first: if it still worked, the list would hold two entries.
    await page.keyboard.press('Control+p');
    await page.keyboard.press('Control+Shift+E');
    expect(await ran()).toEqual(['quick-open']);
    await expect.poll(() => page.locator('.command-centre').textContent()).toContain('Ctrl+Shift+E');
  });

  test('what nobody uses stays from the browser, but editing and enlarging text does not', async () => {
    await openAssistant();
    await page.evaluate(() => {
      const left: string[] = [];
      Object.assign(window, { left });
      // Added after the page's own handlers, so it sees whether one of them has prevented the
      // default. Modifiers are left out because Playwright sends a keydown for each of them too.
      window.addEventListener('keydown', (event) => {
        if (!event.defaultPrevented && !/^(Control|Shift|Alt)$/.test(event.key)) left.push(event.key);
      });
    });
    await page.locator('#prompt').focus();
    for (const key of ['Control+r', 'Control+u', 'F3', 'Alt+ArrowLeft', 'Control+Shift+t']) {
      await page.keyboard.press(key);
    }
    await page.keyboard.type('ab');
    for (const key of ['Control+a', 'Control+c', 'Control+ArrowLeft', 'Control+z', 'F12', 'Control+=']) {
      await page.keyboard.press(key);
    }
    const left = await page.evaluate(() => (window as unknown as { left: string[] }).left);
    // The five chords of the first loop are missing, so all of them were kept from the browser.
    // From `a` and `b` on, every key pressed is there.
    expect(left).toEqual(['a', 'b', 'a', 'c', 'ArrowLeft', 'z', 'F12', '=']);
  });
});

describe('questions', () => {
  test('wait for one another, each gets its own answer, and the focus goes back', async () => {
    await openAssistant();
    await page.locator('#prompt').focus();
    // Not awaited yet: the three promises stay open while the test answers the dialogs one after
    // another.
    const answers = page.evaluate(() =>
      Promise.all([
        frame.confirm({ title: 'First?', message: '' }),
        frame.confirmWithRemember('Second?', '', 'second'),
        frame.confirm({ title: 'Third?', message: '' }),
      ]),
    );
    await page.getByRole('dialog', { name: 'First?' }).waitFor();
    expect(await page.getByRole('dialog').count()).toBe(1);
    await page.keyboard.press('Escape');
    await page.getByRole('heading', { name: 'Second?' }).waitFor();
    await page.getByRole('button', { name: 'OK', exact: true }).click();
    await page.getByRole('heading', { name: 'Third?' }).waitFor();
    // A trial click waits until the button could be hit and then does not press it. A fresh
    // question ignores the pointer for a moment, and the real click beside it has to come after
    // that.
    await page.getByRole('button', { name: 'OK', exact: true }).click({ trial: true });
    await page.mouse.click(5, 500);
    // Escape and a click beside the dialog both count as no; just the second question was
    // confirmed.
    expect(await answers).toEqual([false, true, false]);
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('prompt');
  });

  test('show over a window like the settings, and under the picker that they open themselves', async () => {
    const shown = () => page.getByRole('dialog').allTextContents();
    // Text and kind go along as an argument, since a callback that runs in the page cannot see
    // variables of the test.
    const open = (text: string, kind: string) =>
      page.evaluate(([text, kind]) => void frame.openDialog(() => text, { kind }), [text, kind] as const);
    // Asks what is painted in the middle of the window, which the order of the dialogs in the
    // document would not tell.
    const top = () =>
      page.evaluate(
        () => document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.closest('dialog')?.textContent,
      );
    await open('Settings', 'window');
    await open('Question', 'question');
    await open('Late window', 'window');
    await open('Picker', 'over');
    // A window opened while a question waits is held back until that is answered, whereas the
    // picker opens at once. So Late window is missing here and turns up in the loop after
    // Question.
    await expect.poll(shown).toEqual(['Settings', 'Question', 'Picker']);
    for (const text of ['Picker', 'Question', 'Late window', 'Settings']) {
      await expect.poll(top).toBe(text);
      await page.keyboard.press('Escape');
    }
    await expect.poll(shown).toEqual([]);
  });

  test('a click that comes together with a question does not answer it, the next one does', async () => {
    const answer = page.evaluate(() => frame.confirm({ title: 'Now?', message: '' }));
    // Runs within the page, because a round trip to the test would take longer than the moment in
    // question. It looks once per animation frame until the button exists and sends the events
    // straight away.
    const isHit = await page.evaluate(async () => {
      const button = () => document.querySelector('dialog .primary');
      while (!button()) await new Promise(requestAnimationFrame);
      const dialog = button()!.closest('dialog')!;
      for (const type of ['pointerdown', 'click']) dialog.dispatchEvent(new Event(type, { bubbles: true }));
      const { x, y } = button()!.getBoundingClientRect();
      // Five pixels inside the button a pointer still meets something else, so a click under way
      // at this moment cannot press it.
      return document.elementFromPoint(x + 5, y + 5) === button();
    });
    expect(isHit).toBe(false);
    // Playwright waits until the button can be hit, so this click comes late enough to count.
    await page.getByRole('button', { name: 'OK', exact: true }).click();
    expect(await answer).toBe(true);
  });

  test('a key that was meant for a text never answers, and a ticked box answers the next time', async () => {
    const ask = () =>
      page.evaluate(() => frame.confirmWithRemember('Run this?', 'rm -r build', 'run', { unasked: true }));
    const first = ask();
    await page.getByRole('heading', { name: 'Run this?' }).waitFor();
    // Neither key may press a button. That the box can still be ticked afterwards shows that the
    // question is still open.
    await page.keyboard.press('Enter');
    await page.keyboard.press('Space');
    await page.getByRole('checkbox').check();
    await page.getByRole('button', { name: 'Cancel' }).click();
    expect(await first).toBe(false);
    // Cancel with the box ticked has stored a no under the key `run`, so the second call gives it
    // back. If a dialog opened instead, nobody would answer it and the test would time out.
    expect(await ask(), 'without a dialog').toBe(false);
  });
});

test('the developer log opens over a question, keeps the newest lines and closes with Escape', async () => {
  await page.evaluate(() => {
    for (let n = 1; n <= 530; n++) frame.logDev({ ts: 0, message: `line ${n}` });
    void frame.confirm({ title: 'Still here?', message: '' });
  });
  await page.getByRole('heading', { name: 'Still here?' }).waitFor();
  // Pressed while a question is open, so this key has to work where the other chords are held
  // back.
  await page.keyboard.press('Control+Shift+I');
  const log = page.getByRole('dialog', { name: 'Developer Log' });
  // 530 entries went in and 520 are kept, so the oldest left is 530 - 520 + 1 = 11. The time 0 is
  // the start of 1970.
  const lines = (await log.locator('pre').textContent())!.split('\n---\n');
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([
    520,
    '[1970-01-01 00:00:00] log\nline 11',
    '[1970-01-01 00:00:00] log\nline 530',
  ]);
  await page.keyboard.press('Escape');
  // Escape closes the dialog on top and no more: the question under the log is still open.
  expect(await page.getByRole('dialog').count()).toBe(1);
});
