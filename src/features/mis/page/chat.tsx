/** Business questions in plain English, answered from the figures on show and what was imported. */
import './chat.css';
import { signal, useSignal } from '@preact/signals';
import { Sparkles } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isText, openStoredList } from '../../../ui/stored-list.ts';
import { signIn } from '../../account/page/account.ts';
import { sanitizeContext } from '../../context/redact.ts';
import type { EnterpriseDatasetManifest } from '../../datasets/channels.ts';
import { nameKey } from '../../datasets/names.ts';
import { bridgeInfo, followDatasets, lookInto } from '../../datasets/page/datasets.ts';
import { sumsToTell } from '../../datasets/summary.ts';
import { readWish } from '../../prompt/wish.ts';
import { showStatus } from '../../status/page/status.ts';
import { dedupeDatasets, nameOf } from '../imported.ts';
import { activeModule, view } from './dashboard.ts';

/**
 * One entry of the chat log. The greeting and the user's questions carry no optional field; `fail`
 * sets `failed` and perhaps `needsSignIn`, and a successful answer sets `kept`. `Chat` looks at
 * `failed` and `needsSignIn` of the last entry alone, so older failures lose their buttons, while
 * `answerTo` reads `kept` of the whole history with each new question.
 */
interface Message {
  readonly role: 'user' | 'model';
  readonly text: string;
  /** The question that could not be answered. */
  readonly failed?: string;
  /** It can be once somebody has signed in again. */
  readonly needsSignIn?: boolean;
  /** What was kept here as it was answered: all else it may quote. */
  readonly kept?: readonly string[];
}

const GREETING: Message = {
  role: 'model',
  text: "Ask about production, inventory, logistics, supply chain, or finance. Answers use the live MIS snapshot and any Data Bridge imports you've added locally.",
};

/** Whoever looks something up on another page finds it again. */
const question = signal('');

/**
 * A question runs from `askTyped` or the Retry button through `ask` to `answerTo`, which gathers
 * the context, calls the bridge and gives back the next entry of the log. Messages live in the
 * component and are gone when it unmounts; the typed text and the list of what stays here live
 * outside it.
 */
export function Chat() {
  const messages = useSignal<readonly Message[]>([GREETING]);
  const isPending = useSignal(false);
  const log = useRef<HTMLDivElement>(null);
  // Made in the effect below and aborted on unmount. `ask` hands its signal on, so it relies on
  // the effect having run, which it has before anybody can submit.
  const left = useRef<AbortController>(undefined);
  useEffect(() => {
    left.current = new AbortController();
    return () => left.current?.abort();
  }, []);
  // Runs after the log has been drawn with the new entry or the "Thinking…" line, so the height it
  // scrolls to includes them.
  useEffect(() => log.current?.scrollTo(0, log.current.scrollHeight), [messages.value, isPending.value]);

  async function askTyped(): Promise<void> {
    // One question at a time: `ask` takes its history when it starts, and a second call in between
    // would not know the first answer.
    if (isPending.peek()) return;
    const message = question.peek().trim();
    if (!message) return showStatus('Enter a business question for QAV Enterprise AI.');
    // Emptied before the wait, so that what is typed meanwhile is not wiped when the answer comes.
    // If the question fails, its text lives on in `failed`.
    question.value = '';
    await ask(message);
  }

  async function ask(message: string): Promise<void> {
    // Taken before the question is added, because `answerTo` sends the question and the history
    // separately; otherwise it would go out twice.
    const history = messages.peek();
    messages.value = [...history, { role: 'user', text: message }];
    isPending.value = true;
    const answer = await answerTo(message, history, left.current!.signal);
    // Whoever has left the page gets a new chat when they come back.
    if (!answer) return;
    // Reads the list again, since `history` lacks the question that was added above.
    messages.value = [...messages.peek(), answer];
    isPending.value = false;
  }

  // The list starts with the greeting and only grows, so there is a last entry to read.
  const { failed, needsSignIn } = messages.value.at(-1)!;
  return (
    <aside class="mis-chat" aria-label="QAV Enterprise AI">
      <header class="row">
        <h2 class="row">
          <Sparkles size={16} />
          QAV Enterprise AI
        </h2>
        <span class="business-chip aside">Powered by Gemini</span>
        <p>Ask about production, inventory, logistics, supply chain, or finance in plain English.</p>
      </header>
      <div ref={log} id="evMisAiLog" class="mis-log" role="log" aria-live="polite">
        {messages.value.map(({ role, text }, at) =>
          role === 'user' ? (
            <p key={at} class="mis-asked">
              {text}
            </p>
          ) : (
            <div key={at} class="mis-answer">
              {formatEnterpriseAiMarkdown(text)}
            </div>
          ),
        )}
        {needsSignIn && !isPending.value && (
          <button
            type="button"
            class="button mis-retry"
            onClick={() => signIn('Opening browser for sign-in…')}
          >
            Login
          </button>
        )}
        {failed !== undefined && !isPending.value && (
          <button type="button" class="button mis-retry" onClick={() => ask(failed)}>
            Retry
          </button>
        )}
        {isPending.value && <p class="mis-thinking">Thinking…</p>}
      </div>
      <GoesAlong />
      <form onSubmit={() => void askTyped()}>
        <input
          id="evMisAiInput"
          type="text"
          autocomplete="off"
          aria-label="Business question"
          placeholder="e.g. Why is Pack Line B below target? Show inventory ageing risks."
          value={question.value}
          onInput={(event) => {
            question.value = event.currentTarget.value;
          }}
        />
        <button id="evMisAiAskBtn" type="submit" class="primary" disabled={isPending.value}>
          Ask
        </button>
      </form>
    </aside>
  );
}

/** The datasets that no question takes along, by `nameKey`: what comes in their place stays here, too. */
const keptHere = openStoredList('qav_ev_mis_kept_here', isText);

/**
 * Shows a tick for each dataset whose key is not in `keptHere`. The list holds the exceptions, so
 * a dataset that has just been imported goes along until somebody takes its tick away.
 */
function GoesAlong() {
  useEffect(followDatasets, []);
  const datasets = dedupeDatasets(bridgeInfo.value?.datasets ?? []);
  const kept = keptHere.now.value;
  // Works on the list that `change` passes in rather than on `kept`, which is only as fresh as the
  // last drawing.
  const toggle = (key: string) =>
    keptHere.change((all) => (all.includes(key) ? all.filter((one) => one !== key) : [...all, key]));
  // Has to stay below the hooks: they must run in every rendering, with datasets or without.
  if (!datasets.length) return null;
  return (
    <fieldset class="business-choice business-choices aside">
      <legend>Each question takes along sums and first rows of</legend>
      {datasets.map((dataset) => (
        <label key={dataset.id}>
          <input
            type="checkbox"
            checked={!kept.includes(nameKey(dataset))}
            onChange={() => void toggle(nameKey(dataset))}
          />
          {nameOf(dataset)}
        </label>
      ))}
    </fieldset>
  );
}

/** "Never send payroll_june": to the rule that reads it this is a file. Whoever says it in other words sees the tick. */
function keepNamed(said: string, datasets: readonly EnterpriseDatasetManifest[]): void {
  // The id makes the file name unique to its dataset, so a hit in the wish can be traced back to
  // it below.
  const fileOf = ({ id }: EnterpriseDatasetManifest) => `${id}.csv`;
  // Longer names are replaced first because one may contain another. With "sales" and "sales
  // june", starting with "sales" would turn "never send sales june" into "<id>.csv june", and the
  // wrong dataset would stay here.
  const longestFirst = datasets.toSorted((a, b) => nameOf(b).length - nameOf(a).length);
  const text = longestFirst.reduce(
    (text, dataset) => text.replaceAll(nameOf(dataset).toLowerCase(), fileOf(dataset)),
    said.toLowerCase(),
  );
  // A wish may have several parts; only the files of those marked hidden count, so naming a
  // dataset in another part does not hold it back.
  const hidden = readWish(text).parts.flatMap(({ isHidden, files }) => (isHidden ? files : []));
  const named = datasets.filter((dataset) => hidden.includes(fileOf(dataset)));
  if (!named.length) return;
  // Adds to what is kept and takes nothing away. The set avoids double keys when a dataset is
  // named again, as it is on Retry.
  keptHere.change((all) => [...new Set([...all, ...named.map(nameKey)])]);
  // "Top customers in sales except Acme" sounds like it, too.
  showStatus(`Stays here: ${named.map((dataset) => nameOf(dataset)).join(', ')}. Tick it to send it along.`);
}

/** Undefined once nobody waits for it any more. */
async function answerTo(
  message: string,
  history: readonly Message[],
  signal: AbortSignal,
): Promise<Message | undefined> {
  // Turns a refusal or an exception into an entry that keeps the question for Retry. An empty
  // reason becomes a general sentence, and after an abort there is neither an entry nor a status
  // message.
  function fail(said: string, needsSignIn?: boolean): Message | undefined {
    if (signal.aborted) return undefined;
    const text = said.trim() || 'Enterprise AI request failed.';
    showStatus(text);
    return { role: 'model', text, failed: message, ...(needsSignIn && { needsSignIn }) };
  }
  try {
    // Comes before the kept list is read, because building the context can add datasets that this
    // very question wants to stay here.
    const context = await buildEnterpriseAiContext(message, history);
    const kept = keptHere.now.peek();
    // True if something is kept now that was not when the answer was given. With "a" and "b" kept
    // now and only "a" then, the answer may quote "b", so its text is replaced. Entries without
    // `kept` fall back to the present list and pass unchanged.
    const isKeptSince = (before = kept) => kept.some((key) => !before.includes(key));
    const told = history.map(({ role, text, kept: before }) => ({
      role,
      text: isKeptSince(before) ? '(This answer may quote data that is to stay with the user by now.)' : text,
    }));
    const asked = { message, context, history: told, agent: 'gemini3_flash' };
    const answer = await desktopIDE.enterpriseMisAiChat(asked, signal);
    if (!answer.ok) return fail(answer.message, answer.requires_login);
    // Shown as a status message beside the answer, so it does not enter the history that later
    // questions send.
    if (answer.latency_notice) showStatus(answer.latency_notice);
    return { role: 'model', text: answer.text.trim() || 'No answer returned.', kept };
  } catch (error) {
    return fail((error as Error).message);
  }
}

/**
 * These three limit the size of a question: up to 10 datasets are described, each with up to 24
 * columns and 12 first rows. Datasets and columns beyond that are still mentioned, by name or by
 * number.
 */
const MOST_DATASETS = 10;
const MOST_COLUMNS = 24;
const MOST_ROWS = 12;

async function buildEnterpriseAiContext(message: string, history: readonly Message[]): Promise<object> {
  // Peeks, as this runs in answer to a question and not while drawing. The plant and module are
  // those on show at the moment of asking.
  const { COMPANY, PLANTS, activePlantName, ...figures } = view.peek();
  // If the imports cannot be read, the question still goes out with the dashboard's own figures.
  // One dataset that fails is enough to leave them all out.
  const imported = await describeImports(message, history).catch(() => ({}));
  return sanitizeContext({
    company_name: COMPANY.name,
    period_label: COMPANY.periodLabel,
    active_module: activeModule.peek(),
    active_plant: activePlantName,
    plants: PLANTS.map(({ name }) => name),
    mis_snapshot: {
      active_plant: activePlantName,
      executive: figures.EXECUTIVE,
      manufacturing: figures.MANUFACTURING,
      inventory: figures.INVENTORY,
      logistics: figures.LOGISTICS,
      supply_chain: figures.SUPPLY_CHAIN,
      finance: figures.FINANCE,
      alerts: figures.ALERTS,
      ai_insights: figures.AI_INSIGHTS,
    },
    ...imported,
  });
}

/** What was named last goes along before what is merely new. */
async function describeImports(message: string, history: readonly Message[]): Promise<object> {
  const info = await desktopIDE.enterpriseBridgeGetInfo();
  const known = info.ok ? dedupeDatasets(info.datasets) : [];
  // Must come before the filter, which reads the list that this adds to.
  keepNamed(message, known);
  const newestFirst = known.filter((dataset) => !keptHere.now.peek().includes(nameKey(dataset)));
  if (!newestFirst.length) return {};
  // The new message stands last, so a name in it beats the same search in anything said earlier.
  // Answers count as well as questions.
  const said = [...history.map(({ text }) => text), message].join('\n').toLowerCase();
  const mentionOf = (dataset: EnterpriseDatasetManifest) => said.lastIndexOf(nameOf(dataset).toLowerCase());
  // With "sales by day" said before and "and stock?" asked now, stock is found at 17 and sales at
  // 0, so stock comes first. Names that were never mentioned give -1 and keep their order behind
  // them, since the sort is stable.
  const all = newestFirst.toSorted((a, b) => mentionOf(b) - mentionOf(a));
  // Of 13 datasets, 10 are described and 3 only named, so the model can tell that there are more.
  // Those kept here were filtered out before and are not in this list.
  const others = all.slice(MOST_DATASETS).map((dataset) => nameOf(dataset));
  return {
    imported_datasets: await Promise.all(all.slice(0, MOST_DATASETS).map(describe)),
    ...(others.length && { imported_datasets_not_sent: others }),
  };
}

/**
 * Without a summary the row count comes from the manifest and `all_rows` is left out. Of 27
 * columns, 24 are sent and `columns_not_sent` says 3.
 */
async function describe(dataset: EnterpriseDatasetManifest): Promise<object> {
  const { id, module, format, rowCount, importedAt, columns } = dataset;
  const { previewRows, summary } = await lookInto(dataset, MOST_ROWS);
  return {
    id,
    name: nameOf(dataset),
    module,
    format,
    rowCount: summary?.rowCount ?? rowCount,
    importedAt,
    columns: columns.slice(0, MOST_COLUMNS),
    ...(columns.length > MOST_COLUMNS && { columns_not_sent: columns.length - MOST_COLUMNS }),
    ...(summary && { all_rows: sumsToTell(summary) }),
    ...(previewRows.length && {
      preview_rows: previewRows,
      preview_rows_are:
        'the first rows as they stand in the file: take sums, counts and extremes from all_rows',
    }),
  };
}

/** Headings, lists, rules, bold and code; everything else shows as it stands. */
function formatEnterpriseAiMarkdown(text: string): ComponentChildren {
  // Finished blocks collect here, while list items wait in `items` until a line that is not an
  // item closes the list. Text goes in as children, so markup in an answer shows as characters.
  const blocks: ComponentChildren[] = [];
  let items: ComponentChildren[] = [];
  const endList = () => {
    if (items.length) blocks.push(<ul key={blocks.length}>{items}</ul>);
    items = [];
  };
  for (const line of text.split('\n').map((line) => line.trim())) {
    // "## Stock" gives the mark "##" and the rest "Stock". A mark needs a space after it, so
    // "**Total** 5" does not match and becomes a paragraph, with `rest` falling back to the whole
    // line.
    const [, mark = '', rest = line] = /^(###|##|\*)\s+(.*)$/.exec(line) ?? [];
    if (mark === '*') {
      items.push(<li key={items.length}>{formatInline(rest)}</li>);
      continue;
    }
    // Any other line ends the list, even an empty one, so items with a blank line between them
    // become separate lists.
    endList();
    // Read after `endList`, which may have added a block; before it, the list and this block would
    // share a key.
    const key = blocks.length;
    if (line === '---') blocks.push(<hr key={key} />);
    else if (mark === '##') blocks.push(<h3 key={key}>{formatInline(rest)}</h3>);
    else if (mark === '###') blocks.push(<h4 key={key}>{formatInline(rest)}</h4>);
    else if (line) blocks.push(<p key={key}>{formatInline(line)}</p>);
  }
  // An answer may end with a list that no further line has closed.
  endList();
  return blocks;
}

/**
 * The brackets in the pattern make `split` keep what it matched: "a **b** c" becomes "a ", "**b**"
 * and " c". Matches therefore stand at odd places, even if the line starts with one, as an empty
 * part then comes first.
 */
const formatInline = (line: string): ComponentChildren =>
  line.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((part, at) => {
    if (at % 2 === 0) return part;
    return part.startsWith('`') ? (
      <code key={at}>{part.slice(1, -1)}</code>
    ) : (
      <strong key={at}>{part.slice(2, -2)}</strong>
    );
  });
