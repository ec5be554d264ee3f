/**
 * The engine's own dialogs. Each stops its page until it is answered: where a page holds on to its window, that is at once,
 * and the page asks the person in its own way.
 */
import type { Pipe } from './pipe.ts';

export interface OpenWindow {
  readonly name: string;
  readonly target: string;
  readonly session: string;
  /** The page has agreed to go: the engine's own question is answered for it. */
  mayGo: boolean;
  /** When its page did so last, on the clock of this process. */
  crashedAt?: number;
}

export interface Answering {
  /** Asks the page of a window whether it may go. */
  mayLeave(name: string): Promise<boolean>;
  /** Whether somebody types there, or has only paused. Then they are told what a page has said. */
  isTyping(name: string, said: string): Promise<boolean>;
  /** Of a page's session, while it is open. */
  windowOf(session?: string): OpenWindow | undefined;
  /** False where the keyboard stands in none. */
  reloadFrame(window: OpenWindow): Promise<boolean>;
}

export function answerDialogs(pipe: Pipe, { windowOf, mayLeave, isTyping, reloadFrame }: Answering): void {
  /** Frames on their way to another page. The page that is still there may ask to stay: no window closes by that. */
  const loading = new Set<string>();
  pipe.on('Page.frameRequestedNavigation', ({ frameId }) => void loading.add(frameId));
  pipe.on('Page.frameStartedNavigating', ({ frameId }) => void loading.add(frameId));
  pipe.on('Page.frameStoppedLoading', ({ frameId }) => void loading.delete(frameId));
  // Not before: the engine asks once more on the way to a page that was let go.
  pipe.on('Page.frameNavigated', ({ frame }, session) => {
    const window = windowOf(session);
    if (window && frame.id === window.target) window.mayGo = false;
  });
  pipe.on('Page.javascriptDialogOpening', ({ type, frameId, message }, session) => {
    const window = windowOf(session);
    if (!window) return;
    if (type !== 'beforeunload') return void keepTyping(window, message);
    const isReloading = loading.has(window.target);
    const isWindow = frameId === window.target || isReloading || window.mayGo || !loading.size;
    // A page that stays is on its way nowhere.
    loading.clear();
    void (isWindow ? answerLeave(window, isReloading) : keepTyping(window, ''));
  });

  /** A page in a frame asks something: what is typed for the workbench would be its answer. */
  async function keepTyping({ name, session }: OpenWindow, said: string): Promise<void> {
    if (!(await isTyping(name, said))) return;
    await pipe.send('Page.handleJavaScriptDialog', { accept: false }, session).catch(() => {});
  }

  const asked = new Set<OpenWindow>();

  async function answerLeave(window: OpenWindow, isReloading: boolean): Promise<void> {
    const { mayGo, name, session, target } = window;
    await pipe.send('Page.handleJavaScriptDialog', { accept: mayGo }, session);
    if (mayGo || asked.has(window)) return;
    if (isReloading && (await reloadFrame(window))) return;
    asked.add(window);
    const agreed = await mayLeave(name);
    asked.delete(window);
    if (!agreed || !windowOf(session)) return;
    window.mayGo = true;
    if (isReloading) await pipe.send('Page.reload', undefined, session);
    else await pipe.send('Target.closeTarget', { targetId: target });
  }
}
