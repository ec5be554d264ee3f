/**
 * The terminals of this page: which are open and which one shows. While the bottom panel is open there is at
 * least one; hidden they run on. Where more than a shell would end, the person is asked first.
 */
import { batch, computed, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { dropKeys } from '../../../ui/early-keys.ts';
import { readText, writeText } from '../../../ui/storage.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { bottomPanel, showPanel, wasTerminalShownIn } from '../../workbench/page/panel.ts';
import { folder } from '../../workspace/page/folder.ts';
import { PROFILES } from '../profiles.ts';
import { createSession, loadScreens, runningPrograms, type Session, type Terminal } from './session.ts';

const all = signal<readonly Session[]>([]);
const activeId = signal('');
const active = computed(() => all.value.find(({ id }) => id === activeId.value));
/** The active one comes first, behind it the one before. */
let used: readonly string[] = [];
/** Another folder was opened, and no terminal chosen since. */
let hasMoved = false;
activeId.subscribe((id) => {
  used = [id, ...used.filter((other) => other !== id)];
  hasMoved = false;
});
const lastUsed = (fits: (session: Session) => boolean): string =>
  used.find((id) => all.peek().some((session) => session.id === id && fits(session))) ?? '';
const isHere = (session: Session) => session.isOf(folder.peek());
folder.subscribe((now) => {
  hasMoved = true;
  // Who comes back finds the terminal there that showed before.
  if (!bottomPanel.peek() && wasTerminalShownIn(now) && lastUsed(isHere)) showPanel('terminal');
});

/** In the order in which they were opened, but those that show beside each other together. */
export const terminals: ReadonlySignal<readonly Terminal[]> = all;
export const activeTerminal: ReadonlySignal<Terminal | undefined> = active;

const TERMINAL_DEFAULT_PROFILE_KEY = 'kuv.ide.terminalDefaultProfile';
const stored = readText(TERMINAL_DEFAULT_PROFILE_KEY);
const profileInUse = signal(PROFILES.find(({ id }) => id === stored)?.id ?? 'bash');
/** The profile of a terminal for which none is asked. */
export const defaultProfile: ReadonlySignal<string> = profileInUse;

export function setDefaultProfile(id: string): void {
  profileInUse.value = id;
  writeText(TERMINAL_DEFAULT_PROFILE_KEY, id);
}

/** Opens a terminal and shows it. Where the panel has opened for something else, one waits there that nobody has seen. */
export function openTerminal(profile = profileInUse.peek()): Terminal {
  const isWaiting = (session: Session) => session.run() === 0 && session.profile === profile;
  const waiting = bottomPanel.peek() === 'terminal' ? undefined : all.peek().find(isWaiting);
  const terminal = waiting ?? add(profile);
  activeId.value = terminal.id;
  showPanel('terminal');
  terminal.focus();
  return terminal;
}

/** Opens a terminal beside the active one, which shows then too. */
export function splitTerminal(profile = profileInUse.peek()): void {
  const terminal = add(profile, active.peek());
  showPanel('terminal');
  terminal.focus();
}

/** Whether a terminal shows: the active one does, with those that were split from it. */
export const isOnShow = ({ id }: Terminal): boolean => groupOf(id) === groupOf(activeId.value);

/** The first terminal of those that show beside each other, by each of the others. */
const splitFrom = new Map<string, string>();
const groupOf = (id: string): string => splitFrom.get(id) ?? id;

/** Shows the active terminal, also where another folder was opened meanwhile; else the one to open with. */
export function showTerminal(): Terminal {
  const shown = bottomPanel.peek() === 'terminal' ? active.peek() : undefined;
  const terminal = shown ?? terminalToOpen();
  showPanel('terminal');
  terminal.focus();
  return terminal;
}

export function selectTerminal(terminal: Terminal): void {
  activate(terminal);
  terminal.focus();
}

/** To be called when the person goes to one that shows already. */
export const activate = ({ id }: Terminal): void => void (activeId.value = id);

/** The one below or above it in the list; behind the last comes the first. */
export function showTerminalBeside(step: 1 | -1): void {
  const ids = all.peek().map(({ id }) => id);
  selectTerminal(all.peek().at((ids.indexOf(activeId.peek()) + step) % ids.length)!);
}

/** Ends a terminal with its shell. The one that showed before shows again, a new one after the last. */
export async function closeTerminal(terminal = activeTerminal.peek()): Promise<void> {
  const session = all.peek().find((one) => one === terminal);
  if (!session) return;
  const [message] = await stillRunning([session]);
  const question = { title: 'End what is running?', confirmLabel: 'End', danger: true, unasked: true };
  if (message && !(await confirm({ ...question, message }))) return;
  if (!all.peek().includes(session)) return;
  const hadFocus = session.hasFocus();
  leave(session);
  if (hadFocus) active.peek()?.focus();
}

/** Whether something would end with the page, as far as that can be said at once. */
export const areTerminalsBusy = (): boolean => all.peek().some((session) => session.isBusy());

/** What would end with these terminals beside their shells: nothing, or one sentence. */
export async function stillRunning(sessions = all.peek()): Promise<string[]> {
  const used = sessions.filter((session) => session.isUsed());
  const programs = (await Promise.all(used.map(({ id }) => runningPrograms(id)))).flat();
  if (programs.length === 0) return [];
  const names = programs.map((program) => (program.length > 100 ? `${program.slice(0, 99)}…` : program));
  const are = names.length === 1 ? 'is' : 'are';
  return [`${new Intl.ListFormat('en').format(names)} ${are} still running in the terminal.`];
}

/** What the panel opens with: the terminal that showed last, after a change of folder the last of the new folder. */
export function terminalToOpen(): Terminal {
  if (hasMoved) activeId.value = lastUsed(isHere);
  hasMoved = false;
  return active.peek() ?? add();
}

/** The panel has hidden, perhaps before it could show a terminal that had just been asked for. */
export function releaseKeyboard(): void {
  for (const session of all.peek()) session.releaseKeyboard();
}

let lastNumber = 0;

function add(profile = profileInUse.peek(), beside?: Terminal): Terminal {
  const session = createSession(`t-${++lastNumber}`, profile);
  if (beside) splitFrom.set(session.id, groupOf(beside.id));
  const isSeen = () => isOnShow(session) && bottomPanel.peek() !== '';
  loadScreens().then(
    () => all.peek().includes(session) && !isSeen() && session.beginUnseen(),
    () => {
      for (const session of all.peek()) session.close();
      all.value = [];
      showStatus('Terminal runtime missing');
    },
  );
  batch(() => {
    const others = all.peek();
    const last = beside ? others.findLastIndex(({ id }) => groupOf(id) === groupOf(beside.id)) : -1;
    all.value = others.toSpliced(last < 0 ? others.length : last + 1, 0, session);
    activeId.value = session.id;
  });
  return session;
}

function leave(session: Session): void {
  session.close();
  batch(() => {
    all.value = all.peek().filter((other) => other !== session);
    if (!active.peek()) activeId.value = before(session);
    if (bottomPanel.peek() && !active.peek()) add();
  });
}

/** Which one was used before another: of those beside that if there are any, else in the open folder. */
const before = ({ id }: Session): string =>
  lastUsed((other) => groupOf(other.id) === groupOf(id)) || lastUsed(isHere) || lastUsed(() => true);

function onShellEnd(session: Session): void {
  const { isMeant } = session.onShellEnd();
  // The next one would start in the folder that is open by now, which nobody has asked for.
  const isUnasked = all.peek().length === 1 && !session.isOf(folder.peek());
  // Who looks away while a shell ends by itself would type on into another one.
  if (!isMeant || isUnasked) return session.waitForEnter();
  const hadFocus = session.hasFocus();
  leave(session);
  if (hadFocus) dropKeys('Terminal', () => active.peek()?.focus());
}

/** The terminal that a shell belongs to; none when the terminal was closed meanwhile. */
const ofShell = (sessionId: string, run: number | undefined) =>
  all.peek().find((session) => session.id === sessionId && session.run() === run);

desktopIDE.onTerminalData(({ sessionId, run, chunk }) => ofShell(sessionId, run)?.show(chunk));
/** Each piece that a terminal's programs write, escape sequences included. */
export const onTerminalOutput = (listener: (terminal: Terminal, chunk: string) => void): (() => void) =>
  desktopIDE.onTerminalData(({ sessionId, run, chunk }) => {
    const terminal = ofShell(sessionId, run);
    if (terminal) listener(terminal, chunk);
  });
desktopIDE.onTerminalExit(({ sessionId, run }) => {
  const session = ofShell(sessionId, run);
  if (session) onShellEnd(session);
});
