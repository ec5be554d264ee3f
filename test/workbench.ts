/**
 * The whole workbench, drawn and used inside the test's own process: a test costs a fraction of a second where a
 * browser takes several. `page` finds and uses what a person sees, in the words of the browser's own `Page`, so that a
 * test can change sides. There is no layout, no editor component and no way of the focus by keyboard.
 */
import { join } from 'node:path';
import { queryAllByLabelText, queryAllByRole } from '@testing-library/dom';
import { afterAll, afterEach, vi } from 'vitest';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { eventually } from './eventually.ts';
import { type HostOptions, openHost } from './in-process.ts';

vi.doMock('../src/bridge/page/connect.ts', () => ({}));
// The editor component never comes.
vi.doMock('../src/features/editor-component/page/component.ts', () => new Promise(() => {}));

// On a busy machine a prompt would go without what takes long to find, and requests would end too early.
const { timeout } = AbortSignal;
AbortSignal.timeout = (ms) => timeout.call(AbortSignal, ms * 20);

// Tips and menus show in a layer that only an engine has.
Object.assign(HTMLElement.prototype, { showPopover() {}, hidePopover() {} });

export type Workbench = Awaited<ReturnType<typeof openWorkbench>>;

interface WorkbenchOptions extends HostOptions {
  /** Somebody is signed in there. */
  readonly platform?: Platform;
}

export async function openWorkbench({ platform, env, ...options }: WorkbenchOptions = {}) {
  const account = platform && { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' };
  const host = await openHost({ ...options, env: { ...account, ...env } });
  // What an earlier one has drawn is gone with its window.
  document.body.replaceChildren();
  const { desktopIDE, onAsked } = await host.openWindow(async () => {
    await import('../src/page.tsx');
    const { wholePage } = await import('../src/ui/whole-page.ts');
    await wholePage();
    return {};
  });
  await eventually(() => document.querySelector('.workbench'), 'the workbench');
  return {
    home: host.home,
    bridge: host.bridge,
    page,
    desktopIDE,
    onAsked,
    close: host.kill,
    /** Opens a folder of the home with these files, and gives its path. */
    async openProject(name: string, files: Readonly<Record<string, string>> = {}) {
      for (const [path, text] of Object.entries(files)) host.home.write(`${name}/${path}`, text);
      const folderPath = join(host.home.folder, name);
      await desktopIDE.openWorkspace({ folderPath });
      await page.getByText(name).first().waitFor();
      return folderPath;
    },
  };
}

/** A workbench and its platform for all tests of a file. */
export async function openWithPlatform(options: HostOptions = {}) {
  const platform = await startPlatform();
  const app = await openWorkbench({ ...options, platform });
  afterAll(async () => {
    await app.close();
    await platform.close();
  });
  return { app, platform };
}

const page = {
  getByRole(role: string, { name = '', exact = false } = {}) {
    const fits = (own: string) => (exact ? own === name : holds(own, name));
    return located(`the ${role} "${name}"`, () =>
      queryAllByRole(document.body, role, { name: fits, hidden: true }),
    );
  },
  getByLabel: (label: string) => located(label, () => queryAllByLabelText(document.body, label)),
  getByText: (text: string | RegExp) => located(String(text), () => withText(text)),
};

export const button = (name: string) => page.getByRole('button', { name, exact: true });
/** Resolves once it stands somewhere. */
export const says = (text: string | RegExp) => page.getByText(text).last().waitFor();

/** The next test, or try, would wait for a word on what the agent still does. */
afterEach(({ task }) => {
  if (task.result?.state === 'fail') document.querySelector<HTMLElement>('[data-stop]')?.click();
});

/** Sends a prompt to the agent. */
export async function ask(prompt: string): Promise<void> {
  await page.getByLabel('Prompt').fill(prompt);
  await page.getByLabel('Prompt').press('Enter');
}

/** Each step waits until there is an element for it. */
function located(what: string, find: () => HTMLElement[]) {
  const one = () => eventually(() => find()[0], what);
  const enabled = () => eventually(() => find().find((element) => !element.matches(':disabled')), what);
  return {
    first: () => located(what, () => find().slice(0, 1)),
    last: () => located(what, () => find().slice(-1)),
    waitFor: async () => void (await one()),
    count: async () => find().length,
    inputValue: async () => ((await one()) as HTMLInputElement).value,
    isDisabled: async () => (await one()).matches(':disabled'),
    evaluate: async <T>(run: (element: HTMLElement) => T) => run(await one()),
    async click() {
      const element = await enabled();
      element.focus();
      element.click();
    },
    async fill(text: string) {
      const field = (await enabled()) as HTMLInputElement;
      field.focus();
      field.value = text;
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    },
    async press(key: string) {
      const element = await one();
      for (const type of ['keydown', 'keyup']) {
        element.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true, cancelable: true }));
      }
    },
  };
}

const holds = (whole: string, part: string) => whole.toLowerCase().includes(part.toLowerCase());

/** The smallest elements that hold the text; letter case counts only in a pattern. */
function withText(text: string | RegExp): HTMLElement[] {
  const fits = ({ textContent }: Element) => {
    const own = (textContent ?? '').replace(/\s+/g, ' ').trim();
    return typeof text === 'string' ? holds(own, text) : text.test(own);
  };
  const all = [...document.body.querySelectorAll<HTMLElement>('*')].filter(fits);
  return all.filter((element) => ![...element.children].some(fits));
}
