/**
 * What is said to a debugger and what it says. Questions of ours wait for the prompt, one after another, and neither they nor their
 * answers show in the output.
 */
import { oneByOne } from '../../../in-turn.ts';
import type { Stream } from '../../processes/host/pace.ts';
import { type Debugger, MARKER } from './debugger.ts';

interface Question {
  heard: string;
  complaints: string;
  isAnswered?: true;
  readonly answer: (answer: Answer) => void;
}

interface Answer {
  readonly json: string;
  /** What came along with it. */
  readonly said: string;
}

interface Ways {
  readonly write: (line: string) => void;
  /** A promise that it gives back holds up the program's output. */
  readonly show: (text: string) => Promise<unknown> | undefined;
  /** Whether the program stands: what is said then is not about it. */
  readonly isPaused: () => boolean;
  /** Hears what has been said since the program went on, up to the prompt. */
  readonly onPrompt: (said: string) => void;
}

/** The next turn brings what was written to the other stream before. */
const whenAllIsHeard = (then: () => void) => void setImmediate(() => setImmediate(then));

/** Enough for the sign of a stop or of the end. */
const MOST_KEPT = 20_000;

export function openTalk(debug: Debugger, { write, show: showPlain, isPaused, onPrompt }: Ways) {
  /** Since the program went on. */
  let said = '';
  let question: Question | undefined;
  let mark = '';
  const inTurn = oneByOne();

  const isAsking = (output: string) =>
    debug.goesOn ? output.includes(debug.prompt) : output.endsWith(debug.prompt);
  /** The prompt is shown where a command follows it. */
  const withoutPrompts = (text: string) =>
    text
      .replace(debug.filler ?? '', '')
      .replaceAll(debug.prompt, '')
      .replaceAll('\b', '');
  const show = (text: string) => {
    const chunk = withoutPrompts(text);
    return chunk ? showPlain(chunk) : undefined;
  };
  const tell = (line: string) => write(mark + line);

  /** Goes by what it has said so far, or by another text in its place. */
  function judge(heard = said): void {
    said = heard;
    if (!question && isAsking(said)) onPrompt(said);
  }

  function hear(text: string, stream: Stream): Promise<unknown> | undefined {
    if (question) return void hearAnswer(question, text, stream);
    if (isPaused()) return show(text);
    // What it complains of may come after the prompt that follows it.
    const isLate = stream === 'stderr' && said.endsWith(debug.prompt);
    const at = said.length - (isLate ? debug.prompt.length : 0);
    said = said.slice(0, at) + text + said.slice(at);
    const inner = debug.findInner?.(said) ?? -1;
    const end = debug.findEnd(said)?.index ?? (inner < 0 ? undefined : inner);
    const shown = end === undefined ? text : said.slice(at, Math.max(at, end));
    if (said.length > 2 * MOST_KEPT) said = said.slice(-MOST_KEPT);
    if (isAsking(said)) whenAllIsHeard(judge);
    return show(shown);
  }

  function hearAnswer(asked: Question, text: string, stream: Stream): void {
    if (stream === 'stderr') asked.complaints += text;
    else asked.heard += text;
    const { heard } = asked;
    if (asked.isAnswered || !isAsking(heard)) return;
    const start = heard.indexOf(MARKER);
    const end = heard.indexOf('\n', start);
    if (start >= 0 && end >= 0) whenAllIsHeard(() => take(asked, start, end));
    else if (debug.findEnd(asked.complaints)) whenAllIsHeard(() => giveUp(asked));
    else return;
    asked.isAnswered = true;
  }

  /** What the program says meanwhile shows like everything else. */
  function take({ heard, complaints, answer }: Question, start: number, end: number): void {
    question = undefined;
    said = heard.slice(end + 1);
    const others = complaints + withoutPrompts(heard.slice(0, start) + said);
    answer({ json: heard.slice(start + MARKER.length, end), said: others });
    const rest = others.replace(debug.noise ?? '', '');
    if (rest.trim()) void show(rest);
  }

  /** The program had ended before it was asked: word of it came late. */
  function giveUp({ heard, complaints, answer }: Question): void {
    question = undefined;
    said = complaints + heard;
    answer({ json: 'null', said: '' });
  }

  return {
    hear,
    judge,
    show,
    tell,
    /** The program goes on with that: what was said before is over. */
    goOn(line: string): void {
      said = '';
      tell(line);
    },
    ask: (line: string): Promise<Answer> =>
      inTurn(
        () =>
          new Promise((answer) => {
            question = { heard: '', complaints: '', answer };
            tell(line);
            mark = debug.mark ?? '';
          }),
      ),
  };
}
