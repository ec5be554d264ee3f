/**
 * Takes the steps of git that somebody has pressed, one after another, asks for what one lacks, and tells how each went. The panel
 * then shows the repository as it is.
 */
import { computed, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { asName, someOf } from '../../../text.ts';
import type { MayAsk } from '../../consent/channels.ts';
import { askToAllow } from '../../consent/page/ask.tsx';
import { askText, confirm } from '../../dialogs/page/dialogs.tsx';
import { report, showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { GitRefusal, Staged } from '../channels.ts';
import { listOf } from '../status.ts';
import { lookAgain, repository } from './state.ts';

/** Above the buttons for a commit, or at the foot of the changed files. */
export type Place = 'commit' | 'files';

interface Problem {
  readonly text: string;
  readonly at: Place;
}

/** Why the last step failed, in git's own words; they are often too long for the status line. */
export const problem = signal<Problem | undefined>();
// Who has gone to another folder since, or in a terminal to another branch, has dealt with it.
computed(() => repository.value?.branch).subscribe(() => void (problem.value = undefined));

interface Answer extends MayAsk, GitRefusal, Staged {
  readonly ok: boolean;
  readonly message?: string;
}

interface Step<A> {
  /** All that it has to do with. What only needs the files here goes on beside what only talks with a server. */
  readonly only?: 'files' | 'server';
  /** Says what goes on, for what may take a while. */
  readonly doing?: string;
  readonly done: string | ((answer: Extract<A, { readonly ok: true }>) => string);
  readonly failed: string;
  /** Says that files are left for the person to settle. */
  readonly conflict?: string;
}

interface Press {
  readonly at: Place;
  readonly in: string;
}

/** Near to what somebody has pressed last. */
let nearest: Place = 'commit';
export function followPresses({ target }: Event): void {
  nearest = (target as Element).closest('.git-changes, .git-changes ~ *') ? 'files' : 'commit';
}

/** What hooks say has no room above the buttons. */
const MOST_LETTERS = 200;
const tellBeside = (text: string, { at }: Press): void =>
  void (problem.value = { text, at: text.length > MOST_LETTERS ? 'files' : at });

interface Pressed extends Pick<Step<never>, 'only' | 'doing'> {
  /** Whether it went well. */
  readonly end: Promise<boolean>;
}

/** Steps that are under way or wait for their turn, by their words, the first one first. */
const pressed = new Map<string, Pressed>();
const AT_WORK = 'Git is still at work…';

const endOf = async (steps: readonly Pressed[]): Promise<boolean> =>
  (await Promise.all(steps.map(({ end }) => end))).every(Boolean);

/** Resolves once the steps that were pressed until now have changed what they change here. */
export const isDoneHere = (): Promise<boolean> =>
  endOf([...pressed.values()].filter(({ only }) => only !== 'server'));

/** How many steps git itself has in hand: others wait for the person's answer. */
let atWork = 0;

/** In ms. Most steps are over by then, and nobody need be asked. */
const SOON_MS = 2000;

/** Who commits or pushes last of all closes the window at once: the steps that would end with it, a sentence each. */
export async function stillAtWork(): Promise<readonly string[]> {
  const soon = new Promise((resolve) => setTimeout(resolve, SOON_MS));
  await Promise.race([endOf([...pressed.values()]), soon]);
  return [...(atWork ? pressed.values() : [])].map(({ doing }) =>
    doing ? `Git is still at work: ${doing}` : AT_WORK,
  );
}

/** `sure` is what the person has agreed to lose. */
type Ask<A> = (sure?: string) => Promise<A>;

/**
 * One step at a time. What is pressed while git works comes next, as in a large project one goes on before it is done; but
 * not the same step twice, and nothing after a step that has failed.
 */
export async function act<A extends Answer>(step: Step<A>, ask: Ask<A>): Promise<A | undefined> {
  const press = { at: nearest, in: folder.peek() };
  const { doing, done, failed, only } = step;
  const words = [doing, failed, typeof done === 'string' && done].join();
  if (pressed.has(words)) return void showStatus(doing ?? AT_WORK);
  // In a tunnel a server does not answer for minutes, and a commit must not take what one writes by then.
  const before = [...pressed.values()].filter((one) => only !== 'files' || one.only !== 'server');
  if (before[0]) showStatus(`${before[0].doing ?? AT_WORK} Your next step waits for that.`, 0);
  const run = endOf(before)
    .then((isWell) =>
      isWell ? take(step, ask, press) : void showStatus(`${failed}, as the step before it did`),
    )
    .finally(() => pressed.delete(words));
  const end = run.then(
    (answer) => answer?.ok === true,
    () => false,
  );
  pressed.set(words, { only, doing, end });
  return run;
}

async function take<A extends Answer>(
  step: Step<A>,
  ask: Ask<A>,
  press: Press,
  sure?: string,
): Promise<A | undefined> {
  problem.value = undefined;
  if (step.doing) showStatus(step.doing, 0);
  // The host knows it first. There the same step would commit or publish what nobody has shown.
  if ((await desktopIDE.getActiveWorkspace()).workspace !== press.in) {
    return void showFailure(`${step.failed}: another folder was opened first`);
  }
  atWork++;
  const answer = await ask(sure).finally(() => atWork--);
  const { doubt } = answer;
  const again = (agreed = sure) => take(step, ask, press, agreed);
  if (answer.asks && (await askToAllow(answer.asks))) return again();
  if (answer.hasNoAuthor && (await askAuthor())) return again();
  if (answer.signInAt && (await askSignIn(answer.signInAt))) return again();
  if (doubt && (await confirm(doubt))) return again(doubt.message);
  if (answer.ok) {
    showStatus(typeof step.done === 'string' ? step.done : step.done(answer as Extract<A, { ok: true }>));
    const left = sayLeft(answer);
    if (left) tellBeside(left, press);
  } else if (answer.conflict && step.conflict) showFailure(step.conflict);
  // Somebody has said no to that.
  else if (doubt) showStatus(answer.message ?? step.failed);
  else {
    const text = [answer.message || step.failed, listOf(answer.conflicts ?? [])].filter(Boolean).join(': ');
    showFailure(text, step.failed);
    tellBeside(text, press);
  }
  lookAgain();
  return answer;
}

export const namesOf = (files: readonly string[]): string => someOf(files.map(asName));

function sayLeft({ left = [], inner = [] }: Staged): string {
  const said = [
    left.length &&
      `Not staged, as they may hold secrets or can be made again: ${namesOf(left)}. "Stage" beside such a file adds it all the same.`,
    inner.length && `Not staged, as repositories of their own would reach others empty: ${namesOf(inner)}.`,
  ];
  return said.filter(Boolean).join(' ');
}

/** Git commits in somebody's name, and on a new machine it does not know whose. */
async function askAuthor(): Promise<boolean> {
  const hint = 'Git writes it into each of your commits, in all your repositories.';
  const name = await askText({ title: 'Who commits?', label: 'Your name', hint, confirmLabel: 'Next' });
  const email = name && (await askText({ title: 'Who commits?', label: 'Your e-mail address', hint }));
  return !!name && !!email && report(await desktopIDE.gitSetAuthor({ name, email }), { failed: 'Not kept' });
}

async function askSignIn(address: string): Promise<boolean> {
  const title = `Sign in at ${new URL(address).host}`;
  const hint = 'Kept until Quorvia ends, and sent to this host alone.';
  const username = await askText({ title, label: 'Username', confirmLabel: 'Next' });
  const label = 'Access token / App password';
  const password = username && (await askText({ title, label, hint, secret: true, confirmLabel: 'Sign in' }));
  if (!username || !password) return false;
  return report(await desktopIDE.gitSignIn({ address, username, password }), { failed: 'Not signed in' });
}
