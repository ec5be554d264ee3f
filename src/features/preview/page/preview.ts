/**
 * The live preview: a page of the open folder, or what the project's development server shows. Here is what it shows
 * and why not; the panel draws it. Of two navigations the newer decides.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { WebViewEvent } from '../../../shell/channels.ts';
import { whenNobodyTypes } from '../../../ui/typing.ts';
import { withNumbers } from '../../../unseen.ts';
import { currentDocument, documentAt } from '../../editor/page/documents.ts';
import { focusEditor } from '../../editor/page/go-to.ts';
import { saveDocument } from '../../editor/page/saving.ts';
import { saveSettings, settings } from '../../preferences/page/settings.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { createExtent } from '../../workbench/page/extent.ts';
import { windowSize } from '../../workbench/page/layout.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import { isHtmlPath } from '../pages.ts';
import {
  asShown,
  BLOCKED,
  complete,
  devServer,
  findDevServer,
  findWay,
  forgetServers,
  isFileUrl,
  isOfProject,
  isThere,
  knowServerOfProject,
  movedPage,
  type Problem,
  readable,
} from './ways.ts';

export const isOpen = signal(false);
/** The address on show or tried last; of a page of the folder its file address. */
const currentUrl = signal('');
const field = signal('');
/** What stands in the address field. */
export const typed: ReadonlySignal<string> = field;
/** The person is writing another address into it: that stays, whatever the frame does meanwhile. */
let isBeingTyped = false;
/** The line at the foot of the panel. */
export const footText = signal('Ready');
export const isLoading = signal(false);
/** Why no page shows. */
export const problem = signal<Problem | undefined>({ kind: 'empty' });
/** What the frame is to show; another object for each order. */
export const order = signal<Order>({ address: 'about:blank' });

export interface Order {
  readonly address: string;
  /** The page on show, wherever its links have led, loads again instead. */
  readonly isAnew?: boolean;
  /** Nobody has asked for that: what the person has entered there stays. */
  readonly isUnasked?: boolean;
}

const MIN_WIDTH = 280;
const MAX_WIDTH_RATIO = 0.72;
export const width = createExtent({
  start: settings.peek().livePreview.width,
  least: MIN_WIDTH,
  most: () => Math.floor(windowSize.value.width * MAX_WIDTH_RATIO),
  keep: () => keep(),
});

/** The person has asked for the development server, wherever that is: the preview goes along when it turns up elsewhere. */
let isFollowing = false;

const inFolder = () => ({ workspace: folder.peek() });

// ---- opening

export async function toggle(): Promise<void> {
  if (isOpen.peek()) hide();
  else await openBestPreview();
}

export function hide(): void {
  lastTurn++;
  // What stands in a frame gives the keyboard to nobody when it goes.
  const hadKeyboard = document.activeElement?.matches('iframe');
  isOpen.value = isLoading.value = isBeingTyped = false;
  if (hadKeyboard) focusEditor();
  // It would go on playing, and asking its server.
  order.value = { address: 'about:blank' };
  keep();
}

function show(): void {
  isOpen.value = true;
  keep();
}

/** A later turn takes over from an earlier one that still waits for its answers. */
let lastTurn = 0;
function begin(): number {
  isLoading.value = true;
  footText.value = 'Loading…';
  return ++lastTurn;
}

/** A project that brings its own server up, and then has an address. What it throws the panel tells. */
export interface KnownProject {
  /** What the person reads meanwhile. */
  readonly starting: string;
  readonly start: () => Promise<string>;
}

let findProject = async (_folder: string): Promise<KnownProject | undefined> => undefined;
/** Takes what knows such projects by their folder. */
export const knowProjects = (find: typeof findProject): void => void (findProject = find);

/** The one whose server has come up last. */
let known: KnownProject | undefined;

async function openProject(turn: number, project: KnownProject): Promise<void> {
  const { starting } = project;
  problem.value = { kind: 'starting', text: starting };
  // What the frame shows ends with its server, and what the engine says instead does not load again.
  order.value = { address: 'about:blank' };
  showStatus(starting, 0);
  await bringUp(project, turn, (url) => navigate(url, { isSilent: true }));
}

/** Its server reads its code only as it starts, and starts anew where that has changed since. */
async function bringUp(project: KnownProject, turn: number, show: (url: string) => unknown): Promise<void> {
  known = project;
  try {
    const url = await project.start();
    knowServerOfProject(url);
    if (turn === lastTurn) await show(url);
  } catch (error) {
    const text = (error as Error).message;
    if (turn === lastTurn) fail({ kind: 'project', text }, 'Could not load preview');
    showFailure(text);
  }
}

/**
 * What the project's own server shows; else the HTML file at `page`, else a server that somebody has started in the folder, else
 * the folder's own page, else the development server where one runs.
 */
export async function openBestPreview(page = pageInEditor()): Promise<void> {
  show();
  const turn = begin();
  const project = await findProject(folder.peek());
  if (turn !== lastTurn) return;
  if (project) return openProject(turn, project);
  const { url, isRunning } = await findDevServer();
  const own = page ? await openPage(page) : await desktopIDE.findWorkspacePreview(inFolder());
  if (turn !== lastTurn) return;
  // Its server may only be started now, and without that the page shows no data.
  const isFollowed = !page || (own.ok && own.isTemplate);
  if (own.ok && !own.needsServer && !(isFollowed && isRunning)) return navigate(own.url, { isFollowed });
  const isUp = isRunning || (await isThere(url));
  if (turn !== lastTurn) return;
  // Who has hidden a page of it goes on there.
  const shown = currentUrl.peek().startsWith(url) ? currentUrl.peek() : url;
  if (isUp) return navigate(shown, { isSilent: true, isFollowed: true });
  if (!isBeingTyped) field.value = '';
  isFollowing = true;
  fail({ kind: 'nothing', url }, 'No preview target');
}

function pageInEditor(): string {
  const document = currentDocument.peek();
  return document && !document.isUntitled && isHtmlPath(document.path) ? document.path : '';
}

async function openPage(filePath: string) {
  const document = documentAt(filePath);
  // Where that fails, the page shows as it was last saved.
  if (document?.isDirty) await saveDocument(document);
  const answer = await desktopIDE.resolveLivePreviewUrl({ ...inFolder(), filePath });
  if (!answer.ok) showFailure(answer.message, 'Could not open local HTML preview.');
  return answer;
}

/** Who presses into a terminal only to stop its server may hit the line that names it: the page of it that shows stays then. */
export async function openServer(url: string, isAsked = true): Promise<void> {
  const isIt = (shown: string) => new URL(shown).port === new URL(complete(url)).port;
  if (!isAsked && isShowingPage() && isIt(currentUrl.peek())) return;
  show();
  await navigate(url);
}

export async function openDevServer({ isSilent = false } = {}): Promise<void> {
  show();
  const { url } = await findDevServer();
  await navigate(url, { isSilent, isFollowed: true });
}

export async function openDevServerInBrowser(): Promise<void> {
  const answer = await desktopIDE.openDevServerUrl();
  if (answer.ok) showStatus(`Opened ${answer.url} in the system browser`);
  else showFailure(answer.message);
}

// ---- going somewhere

export function typeAddress(text: string): void {
  isBeingTyped = true;
  field.value = text;
}

/** "toys.html" is a page where the folder has one of that name, and else an address. */
export async function goToTyped(): Promise<void> {
  isBeingTyped = false;
  const filePath = typed.peek().trim();
  const page = isHtmlPath(filePath) && (await desktopIDE.resolveLivePreviewUrl({ ...inFolder(), filePath }));
  return navigate(page && page.ok ? page.url : filePath);
}

/** Shows an address as it was typed; without one, that on show or the default. */
export async function navigate(given: string, { isSilent = false, isFollowed = false } = {}): Promise<void> {
  isFollowing = isFollowed;
  const notice = (text: string) => {
    if (!isSilent) showStatus(text);
  };
  const address = complete(given.trim() || currentUrl.peek() || devServer.peek().url);
  if (!/^(https?|file):/i.test(address)) return notice('Preview URL must be http, https, or file');
  // A sentence that was meant for the agent takes no page away.
  if (!URL.canParse(address) || new URL(address).host.includes('%20')) return notice('Invalid preview URL.');
  const turn = begin();
  const way = await findWay(address);
  if (turn !== lastTurn) return;
  keep();
  if ('problem' in way) {
    follow(way.problem.kind === 'blocked' ? '' : address);
    fail(way.problem, way.foot);
    return notice(way.notice);
  }
  follow(way.shown);
  problem.value = undefined;
  order.value = { address: way.frame };
  notice(`Live preview: ${readable(way.shown)}`);
}

/** For who reads there and has nothing to type into: F5 and Ctrl+W mean the page, and the next press on the address all of it. */
export const focusPreview = (): void => document.querySelector<HTMLElement>('.preview-foot')?.focus();

function fail(why: Problem, foot: string): void {
  problem.value = why;
  isLoading.value = false;
  footText.value = foot;
  order.value = { address: 'about:blank' };
  void keepTrying();
}

const AGAIN_MS = 1000;

/** A server may still be starting: while the message shows, it is asked again. */
async function keepTrying(): Promise<void> {
  const why = problem.peek();
  if (!why || !('url' in why)) return;
  const isWaiting = () => problem.peek() === why && isOpen.peek();
  while (isWaiting()) {
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
    const { url } = isFollowing && isWaiting() ? await findDevServer() : why;
    if (!isWaiting() || !(await isThere(url))) continue;
    // A page may take the keyboard.
    return whenNobodyTypes(() => {
      if (isWaiting()) void navigate(url, { isSilent: true, isFollowed: isFollowing });
    });
  }
}

/** So often another server gets the time to answer that a program has just named. */
const MOST_TRIES = 10;

/**
 * A program has named a server. The page on show may be another project's, which only answered where ours was expected; and
 * an address that was refused may be the project's own after all.
 */
export async function hearOfServer(): Promise<void> {
  const [shown, why] = [currentUrl.peek(), problem.peek()];
  const isRefused = why?.kind === 'blocked';
  const isStrange = !why && isFollowing && !devServer.peek().isOwn;
  if (!isRefused && !isStrange) return;
  const isSame = () => isOpen.peek() && problem.peek() === why && currentUrl.peek() === shown;
  for (let tries = 0; tries < MOST_TRIES && isSame(); tries++) {
    const { url, isOwn } = await findDevServer();
    const show = () => void (isSame() && navigate(url, { isSilent: true, isFollowed: true }));
    if (isOwn) return whenNobodyTypes(show);
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
  }
}

export const isShowingPage = (): boolean =>
  isOpen.peek() && currentUrl.peek() !== '' && problem.peek() === undefined;

/** Whether the address on show may mean this file: "/contact" is "contact.php", and "/" any "index". */
export function isAddressed(path: string): boolean {
  const { pathname } = new URL(currentUrl.peek() || 'about:blank');
  const titleOf = (name: string) => name.replace(/\.\w+$/, '').toLowerCase();
  return titleOf(basename(pathname) || 'index') === titleOf(encodeURI(basename(path)));
}

/** Loads the page on show again. */
export function reloadCurrent({ isSilent = false, isUnasked = false } = {}): void {
  if (problem.peek()?.kind === 'project') return void openBestPreview();
  if (!isOpen.peek() || !currentUrl.peek()) return;
  // What could not be shown may be there by now.
  if (problem.peek())
    return void (isFollowing ? openDevServer({ isSilent }) : navigate(currentUrl.peek(), { isSilent }));
  const load = () => {
    order.value = { address: order.peek().address, isAnew: true, isUnasked };
    if (!isSilent) showStatus('Live preview refreshed');
  };
  if (known && isOfProject(currentUrl.peek())) void bringUp(known, begin(), load);
  else load();
}

export const openInSystemBrowser = (): Promise<void> =>
  openOutside(complete(currentUrl.peek() || typed.peek().trim() || devServer.peek().url));

/** Opens a page in the person's own browser. */
export async function openOutside(url: string): Promise<void> {
  const answer = await desktopIDE.openPreviewUrl({ url });
  if (!answer.ok) showFailure(answer.message, 'Could not open the page in the browser');
}

// ---- what the frame tells

/** At these the engine shows nothing, however often it loads them. */
const OF_PROGRAMS = /^(?!https?:|data:|blob:|about:|chrome-error:)[a-z][\w+.-]*:/;

export function hear(event: WebViewEvent): void {
  if (event.kind === 'stopped') isLoading.value = false;
  if (problem.peek()) return;
  switch (event.kind) {
    case 'started':
      isLoading.value = true;
      footText.value = 'Loading…';
      break;
    case 'moved': {
      const [scheme] = OF_PROGRAMS.exec(event.address) ?? [];
      if (scheme) {
        const text = `A link for another program (${scheme}) leads nowhere here. Press Refresh to show the page again.`;
        fail({ kind: 'other', text }, 'No page');
      } else if (event.address !== 'about:blank') follow(asShown(event.address));
      break;
    }
    case 'stopped':
      footText.value = readable(currentUrl.peek()) || 'Ready';
      break;
    case 'kept':
      footText.value = 'Kept with what you entered — Refresh shows what is new';
      break;
    case 'titled':
      // Else it could read like a word of the workbench's.
      footText.value = `“${withNumbers(event.title)}”`;
      break;
    case 'unsaved':
      showStatus(`Live Preview: "${event.name}" is not saved, as nobody has pressed anything in the page`);
      break;
    case 'saved':
      showStatus(`Live Preview: saved as ${event.path}`, 8_000);
      break;
    case 'failed':
      hearFailure(event.code, asShown(event.address));
  }
}

function follow(address: string): void {
  currentUrl.value = address;
  followAddress();
}

/** What one types would go on behind another address that comes while one is in the field: it waits until one has left. */
export function followAddress(): void {
  const isThere = document.activeElement?.matches('.preview-address input');
  if (!isBeingTyped && !isThere) field.value = readable(currentUrl.peek());
}

const isInPage = () => document.activeElement?.matches('.preview iframe') === true;

const ABORTED = -3;
const MAY_NOT_SHOW = -20;
const ERR_CONNECTION_REFUSED = -102;
const PASSWORD_MISSING = -338;

function hearFailure(code: number, url: string): void {
  if (code === ABORTED) return;
  // The frame hides, and gives the keyboard to nobody.
  if (isInPage()) focusPreview();
  if (code === MAY_NOT_SHOW) {
    follow('');
    fail({ kind: 'blocked' }, BLOCKED);
    return keep();
  }
  follow(url);
  if (code === ERR_CONNECTION_REFUSED && isOfProject(url)) void openBestPreview();
  else if (code === ERR_CONNECTION_REFUSED) {
    fail({ kind: 'refused', url }, 'Connection refused — server not running');
    showStatus('Live Preview: start your dev server first');
  } else if (code === PASSWORD_MISSING) {
    const text =
      'This page asks for a name and a password. Open it in the system browser, with the button above.';
    fail({ kind: 'other', text }, 'Sign-in needed');
  } else fail({ kind: 'failed', code }, `Failed to load (${code})`);
}

// ---- staying true

/** What another session or another window has left. */
export const followWidth = (): void =>
  void effect(() => {
    const { width: kept } = settings.value.livePreview;
    if (kept >= MIN_WIDTH) width.resize(kept);
  });

/** Another folder is another project. */
export function forget(): void {
  lastTurn++;
  isOpen.value = isLoading.value = isBeingTyped = isFollowing = false;
  follow('');
  forgetServers();
  problem.value = { kind: 'empty' };
  footText.value = 'Ready';
  order.value = { address: 'about:blank' };
}

/** Files were saved here, or rewritten, since the page on show has heard of a change. */
let areSaved = false;

/**
 * A file of the page on show has changed, whoever did it. Data that a program goes on writing the page itself reads again when it
 * wants to. A page may begin with a question, which takes the keyboard.
 */
export function hearFiles({ isData }: { readonly isData: boolean }): void {
  if (isData && !areSaved) return;
  areSaved = false;
  whenNobodyTypes(() => {
    // Who fills in a form there has saved nothing: others have.
    const isUnasked = isInPage();
    if (isFileUrl(currentUrl.peek())) reloadCurrent({ isSilent: true, isUnasked });
  });
}

const OF_THIS_MACHINE = /^https?:\/\/(?:localhost|127\.[\d.]+|\[::1\])(?:[:/]|$)/;
/** So long, in ms, many a server needs to begin anew with what was changed. */
const RESTART_MS = 1_200;
let refreshing: ReturnType<typeof setTimeout> | undefined;

/**
 * Files were saved, or a server has begun anew. What a server writes by itself does not count: a page that loads again may be
 * why it does.
 */
export function refreshSoon(): void {
  areSaved = true;
  clearTimeout(refreshing);
  refreshing = setTimeout(() => {
    if (!isShowingPage() || !OF_THIS_MACHINE.test(currentUrl.peek())) return;
    order.value = { address: order.peek().address, isAnew: true, isUnasked: true };
  }, RESTART_MS);
}

/** The person has renamed the file of the page on show, or a folder around it: the preview goes along. */
export async function followMoved(move: { readonly from: string; readonly to: string }): Promise<void> {
  const filePath = isOpen.peek() && movedPage(currentUrl.peek(), move);
  if (!filePath) return;
  const answer = await desktopIDE.resolveLivePreviewUrl({ ...inFolder(), filePath });
  if (answer.ok && isOpen.peek()) await navigate(answer.url, { isSilent: true });
}

/** The server of the page on show, on this machine. */
const shownServer = computed(() => {
  const isShown = isOpen.value && !problem.value && OF_THIS_MACHINE.test(currentUrl.value);
  return isShown ? new URL(currentUrl.value).origin : '';
});
/** It has ended: what stands there still is no longer alive. It loads again once that is back, where nothing is lost by it. */
export const hasEnded = signal(false);
effect(() => {
  const { address } = order.value;
  const url = shownServer.value;
  if (!url) return undefined;
  const watch = new AbortController();
  const follow = async () => {
    const answer = await desktopIDE.awaitServerEnd({ url }, watch.signal);
    hasEnded.value = answer.ok && answer.hasEnded;
    while (hasEnded.peek() && !(await isThere(url)))
      await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
    if (hasEnded.peek()) order.value = { address, isAnew: true, isUnasked: true };
  };
  // Nobody waits for that any more, or the host has gone.
  follow().catch(() => {});
  return () => {
    watch.abort();
    hasEnded.value = false;
  };
});

const KEEPS_AFTER = 400;
let keeping: ReturnType<typeof setTimeout> | undefined;

/** Keeps how the preview was left, once that has settled. */
function keep(): void {
  clearTimeout(keeping);
  keeping = setTimeout(() => {
    const url = currentUrl.peek() || devServer.peek().url;
    const livePreview = { open: isOpen.peek(), url, width: width.now.peek() };
    // The next change tries again.
    saveSettings({ livePreview }).catch(() => {});
  }, KEEPS_AFTER);
}
