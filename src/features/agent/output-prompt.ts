/** The prompts that ask about what a run or a debug session has said. */
import type { OutputSubject } from '../prompt/subject.ts';
import { scrubPart } from '../secrets/texts.ts';
import { basename } from '../workspace/paths.ts';

/**
 * `hasFailed` is left out because `subjectOf` works it out; a caller cannot hand in one that
 * contradicts the output.
 */
export interface OutputQuestion extends Omit<OutputSubject, 'hasFailed'> {
  /** As one reads it, without colours. */
  readonly output: string;
  /** Where a debug session waits. */
  readonly paused?: { readonly file: string; readonly line: number } | undefined;
}

/**
 * Characters, counted back from the end of the trimmed output.
 */
const MOST_OUTPUT = 8_000;

/** "0 failed" is good news. */
const SIGNS_OF_FAILURE = /\[error\]|Error:|Exception|Traceback|(?<!\b0 )\bfailed\b|Thrown/i;

/**
 * An exit code decides alone: 139 is a failure, and 0 is none even if "Error:" was printed.
 * Without one the text decides: "0 failed" does not count, while "3 failed" and "10 failed" do,
 * since the 0 must be a number of its own.
 */
const hasFailed = ({ exitCode, output }: OutputQuestion): boolean =>
  exitCode === undefined ? SIGNS_OF_FAILURE.test(output) : exitCode !== 0;

/**
 * Picks the fields by name, so that the output and the place of a pause do not travel with the
 * subject.
 */
export function subjectOf(question: OutputQuestion): OutputSubject {
  const { kind, state, runtime, targetPath, exitCode } = question;
  return { kind, state, hasFailed: hasFailed(question), runtime, targetPath, exitCode };
}

/** Its end, as much as the agent gets of it. What the columns of a long table hold, its head alone tells. */
export function tailOf(output: string): string {
  const text = output.trim();
  // Takes the whole text and a range, not a slice, so that a secret that begins before the range
  // can still be recognised. For 9,000 characters the range is 1,000 to 9,000; for 300 the
  // `Math.max` makes it start at 0.
  return scrubPart(text, Math.max(0, text.length - MOST_OUTPUT), text.length);
}

export function buildAskQavPromptFromOutput(question: OutputQuestion): string {
  const { kind, runtime, targetPath, exitCode, paused } = question;
  // What is quoted is the scrubbed tail, but `templateFor` judges the full output: an error
  // printed long before the tail still brings the failure template.
  const output = tailOf(question.output);
  // A fact that is unknown adds no line at all. The exit code is compared with `undefined` because
  // 0 has to be told, too.
  return [
    templateFor(question),
    '',
    ...(runtime ? [`Runtime: ${runtime}`] : []),
    ...(targetPath ? [`Target: ${targetPath}`, `File: ${basename(targetPath)}`] : []),
    ...(exitCode === undefined ? [] : [`Exit code: ${exitCode}`]),
    ...(kind === 'debug' && paused ? [`Paused file: ${paused.file}`, `Paused line: ${paused.line}`] : []),
    '',
    'Output:',
    '```',
    output || '(no output captured)',
    '```',
  ].join('\n');
}

function templateFor(question: OutputQuestion): string {
  // Failure goes before state: a paused session with a traceback gets `debug failed`, not
  // `paused`, and a stopped run that printed an error gets `run failed`.
  return hasFailed(question) ? TEMPLATES[`${question.kind} failed`] : TEMPLATES[question.state];
}

/**
 * Has to stand above the texts that include it, as they are put together when the module loads.
 */
const FORBIDDEN = `Strictly forbidden:
- Unrelated topics such as auth, login, sellers or ecommerce
- Rewriting unrelated files
- Generic marketing or product guidance`;

/**
 * Shared by `running` and `stopped`, which differ in their first line alone; it brings `FORBIDDEN`
 * with it.
 */
const UNFINISHED = `Do not implement anything. Do not create or edit files.

Please do ALL of the following:
1) Say in plain English how far it came, quoting real lines of the output when useful
2) Say whether it runs as it should, waits for something or hangs, and why
3) Suggest what would tell more

${FORBIDDEN}`;

/**
 * Keys are either a state or a kind followed by ` failed`, just as `templateFor` builds them. A
 * new state or kind needs its entry here.
 */
const TEMPLATES = {
  paused: `[QAV_DEBUG_MODE]
I paused a debug session in QAV IDE. Explain what is happening at this pause.

Please do ALL of the following:
1) Say which file and line the session paused on (from the console and from context.debug_session if present)
2) Explain in plain English what the next line will do
3) Note useful variable or state hints from the console or watches
4) Suggest the next debugger step (Cont / Over / Into) and why
5) Propose a file edit only for a clear bug, otherwise stay explanatory

Strictly forbidden:
- Unrelated topics such as auth, login, sellers or ecommerce
- Scaffolding projects or rewriting unrelated files`,

  ended: `[QAV_ASK_RUN_SUCCESS]
[ASK MODE — READ ONLY] Summarize this successful QAV IDE run only.
Do not implement anything. Do not create or edit files.

Reply with ONLY these three parts:
1) One line: Run succeeded.
2) 2–4 short bullets summarising the printed output, quoting real lines when useful
3) One line naming the file and the runtime used

Strictly forbidden in this reply:
- Auth, login, sellers, ecommerce or unrelated product features
- Inventing new files, APIs or next-step feature work
- Long tutorials or generic advice`,

  running: `[ASK MODE — READ ONLY] Explain this QAV IDE run. It has not ended: the program is still running.
${UNFINISHED}`,

  stopped: `[ASK MODE — READ ONLY] Explain this QAV IDE run. It did not end by itself: I have stopped it.
${UNFINISHED}`,

  'debug failed': `[QAV_ASK_RUN_FAILURE]
[QAV_DEBUG_MODE]
Diagnose this debug/run failure and propose a targeted fix.

Please do ALL of the following:
1) Quote the exact error lines from the console
2) Form 1–3 root-cause hypotheses and pick the most likely
3) Explain the root cause in plain English in 2–3 sentences
4) Propose a minimal file edit for the implicated files only (Review & Apply)
5) Do not scaffold projects or rewrite unrelated files

${FORBIDDEN}`,

  'run failed': `[QAV_ASK_RUN_FAILURE]
I ran a run in QAV IDE and it FAILED. Help me fix this specific failure.

Please do ALL of the following:
1) Quote the exact error lines from the output
2) Explain the root cause in plain English in 2–3 sentences
3) Propose a concrete fix for the target file only
4) Keep any prepared file edits limited to fixing this failure

${FORBIDDEN}`,
} as const;
