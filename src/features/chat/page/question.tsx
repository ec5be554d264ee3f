/**
 * What the agent asks the person: above the prompt, where it takes neither the keyboard nor the view of anything.
 * It is answered with its buttons, or with Escape from inside it.
 */
import './question.css';
import { computed, signal } from '@preact/signals';
import { CircleHelp, type LucideIcon } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { markWindow } from '../../../shell/page/window.ts';
import { WholeText } from '../../../ui/whole-text.tsx';
import { Answers } from '../../dialogs/page/dialogs.tsx';
import {
  persistSuppressedChoiceForDialog,
  readSuppressedDialogChoice,
} from '../../dialogs/page/remembered.tsx';

export interface Question {
  readonly title: string;
  readonly icon?: LucideIcon;
  /** What it is about, and what each answer does. */
  readonly lead: string;
  /** The command or query itself, whole. */
  readonly subject: string;
  readonly detail: string;
  /** What else there is to see before one answers, below the subject. */
  readonly more?: ComponentChildren;
  /** Under this name the answer can be remembered; without one it is asked each time. */
  readonly remember?: string;
  /** Calls it off. */
  readonly signal: AbortSignal;
}

interface Asked extends Question {
  readonly key: number;
  readonly answer: (isYes: boolean) => void;
}

const waiting = signal<readonly Asked[]>([]);
let lastKey = 0;
const current = computed(() => waiting.value[0]);
/** The agent waits for the person. */
export const isAsking = computed(() => current.value !== undefined);

isAsking.subscribe(markWindow);

/** False also when it is called off. */
export function askPerson(question: Question): Promise<boolean> {
  const remembered = question.remember ? readSuppressedDialogChoice(question.remember) : undefined;
  if (remembered !== undefined) return Promise.resolve(remembered);
  if (question.signal.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    const answer = (isYes: boolean) => {
      waiting.value = waiting.peek().filter((other) => other !== asked);
      resolve(isYes);
    };
    const asked: Asked = { ...question, key: ++lastKey, answer };
    question.signal.addEventListener('abort', () => answer(false), { once: true });
    waiting.value = [...waiting.peek(), asked];
  });
}

export function AgentQuestion() {
  const question = current.value;
  if (!question) return null;
  const { title, icon: Icon = CircleHelp, lead, subject, detail, more, remember, key, answer } = question;
  // Read when the question closes.
  let isTicked = false;
  const close = (isYes: boolean) => {
    if (isTicked && remember) persistSuppressedChoiceForDialog(remember, isYes);
    answer(isYes);
  };
  return (
    <section
      key={key}
      class="agent-question"
      role="alertdialog"
      aria-labelledby="agentQuestionTitle"
      aria-describedby="agentQuestionText"
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        event.stopPropagation();
        close(false);
      }}
    >
      <h3 id="agentQuestionTitle" class="row">
        <Icon size={16} />
        {title}
      </h3>
      {/* It takes no keyboard: who hears the screen is told what is asked. */}
      <div id="agentQuestionText" role="alert">
        <p>{lead}</p>
        <WholeText text={subject} />
        {more}
      </div>
      <Answers>
        <p>{detail}</p>
        <button type="button" onClick={() => close(false)}>
          Cancel
        </button>
        <button type="button" class="primary" onClick={() => close(true)}>
          OK
        </button>
      </Answers>
      {remember && (
        <label class="aside">
          <input type="checkbox" onChange={(event) => (isTicked = event.currentTarget.checked)} />
          Remember my choice (reset via Settings → General → Don’t ask again dialogs)
        </label>
      )}
    </section>
  );
}
