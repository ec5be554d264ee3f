/**
 * Turns that follow the person's by themselves. When the agent has broken a file it mends that, at most twice; when
 * the person wants its work verified and nothing has shown it yet, one check runs. Each shows in the chat as what it is.
 */
import { counted } from '../../../text.ts';
import { EMPTY } from '../../changes/actions.ts';
import { commandsIn, kindOfCommand } from '../../chat/facts.ts';
import { addFollowUp, chatOf } from '../../chat/page/chats.ts';
import { addNotes, type WrittenBatch } from '../../chat/page/turn.ts';
import { addContextSource } from '../../context/page/sources.ts';
import type { LintDiagnostic } from '../../problems/diagnostic.ts';
import { scrubText } from '../../secrets/texts.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import {
  asksForCheck,
  checkPrompt,
  fixPrompt,
  preferredVerificationCommandsForPaths,
  preview,
} from '../checks.ts';
import { askAnew } from './attempts.ts';
import { newFaults } from './faults.ts';
import { earlierTurnsAreDone } from './finish.ts';
import { currentRun, Run } from './run.ts';

const MOST_FIXES = 2;
/** So long, in ms, the editor may take to look at files that have changed. */
const SETTLED = 700;

/** What the next request is to show of the files' faults. */
let shown: readonly LintDiagnostic[] = [];
addContextSource('lint fixes', async () =>
  shown.length ? { fields: { lint_diagnostics: shown } } : undefined,
);

/** A run has ended well. */
export async function followUp(run: Run): Promise<void> {
  const { errand } = run;
  const hasWritten = () => writtenBy(run).length > 0;
  const isDue = () =>
    !currentRun.peek() &&
    run.mode === 'agent' &&
    run.folder === folder.peek() &&
    (hasWritten() || run.followUp === 'fix');
  if (!isDue()) return;
  await new Promise((resolve) => setTimeout(resolve, SETTLED));
  if (!isDue()) return;
  const faults = await newFaults(errand);
  if (!isDue()) return;

  const errors = faults.filter(({ severity }) => severity === 'error');
  const commands = preferredVerificationCommandsForPaths(
    [...errand.faultsBefore.keys()].map((path) => relativePath(folder.peek(), path)),
  );
  const wantsCheck = asksForCheck(errand.order);
  if (errors.length && hasWritten() && errand.fixes < MOST_FIXES) {
    errand.fixes++;
    const title = `${counted(errors.length, 'error')} in what the agent wrote: it corrects that (${errand.fixes} of ${MOST_FIXES})…`;
    const prompt = fixPrompt(errors, wantsCheck ? commands : null);
    await begin(run, 'fix', prompt, `${title}\n\n${preview(errors)}`, faults);
  } else if (errors.length) {
    addNotes(run.turn, `${counted(errors.length, 'error')} left`);
  } else if (wantsCheck && hasWritten() && !errand.isChecked && !wasChecked(run)) {
    errand.isChecked = true;
    const title = 'You asked for a check, and none has run yet: the agent runs one.';
    await begin(run, 'check', checkPrompt(commands), title);
  }
}

/** Files that are still empty have nothing to be looked at. */
const writtenBy = ({ turn }: Run): readonly WrittenBatch[] =>
  turn.batches.peek().filter(({ files }) => files.some(({ note }) => note !== EMPTY));

/** Whether a check has ended since the last change, well or not. */
function wasChecked(run: Run): boolean {
  const written = Math.max(...writtenBy(run).map(({ at }) => at));
  return commandsIn(run.log).some(
    ({ command, at, end }) =>
      at >= written && end !== 'did not run' && /test|check/.test(kindOfCommand(command)),
  );
}

async function begin(
  before: Run,
  followUp: Run['followUp'],
  prompt: string,
  title: string,
  faults: readonly LintDiagnostic[] = [],
): Promise<void> {
  const chat = chatOf(before.turn);
  if (!chat) return;
  const run = new Run({
    prompt: scrubText(prompt),
    mode: 'agent',
    errand: before.errand,
    followUp,
  });
  run.begin();
  addFollowUp(chat, title, run.turn);
  await earlierTurnsAreDone();
  // What its script has filled a table with, or somebody has written since, nobody has shown it: this goes without.
  const seen = before.errand.asked.shown;
  for (const path of seen) if (!(await before.given.isUnchanged(path))) seen.delete(path);
  before.errand.asked = { ...before.errand.asked, said: new Map() };
  shown = faults;
  if (run.isActive) await askAnew(run);
  shown = [];
}
