/**
 * What the columns of a table hold, and how their figures are written. Each column looks at its own cells; what these
 * leave open the other columns decide, and then the person. What stands in remarks or names tells nothing.
 */
import { IS_AMOUNT } from './alone.ts';
import {
  HOUR,
  isDate,
  isEmpty,
  type Kind,
  type Mark,
  other,
  readFigure,
  readTime,
  type Time,
} from './notation.ts';

/**
 * What a column looks like by itself: a `time` may be one of day or a duration, and figures that are `mixed` have several
 * units: nobody adds these up.
 */
type Look = Kind | 'time' | 'mixed';

const commonDivisor = (one: number, other: number): number =>
  other ? commonDivisor(other, one % other) : one;

/** What the cells of one column tell together. */
export function lookAt(name: string, isFirst: boolean, cells: readonly string[]) {
  let filled = 0;
  let dates = 0;
  const figures = {
    count: 0,
    percents: 0,
    decimals: 0,
    proven: { '.': 0, ',': 0 },
    open: { '.': '', ',': '' },
    hundreds: 0,
    isGrouped: false,
    /** What they all are multiples of, in thousandths. */
    unit: { '.': 0, ',': 0 },
  };
  const times = {
    count: 0,
    most: 0,
    first: '',
    last: Number.NEGATIVE_INFINITY,
    isRising: true,
    sum: 0,
    /** The last is the sum of the others: nobody adds up times of day. */
    endsWithSum: false,
    hasSeconds: false,
    tells: undefined as Time['tells'],
  };
  const others = new Set<string>();
  /** Below amounts there may be their shares, which are none. */
  const unitsOf = () => (figures.percents * 2 > figures.count ? new Set([...others, '%']) : others);
  let isUnitMissing = false;
  const labels = new Set<string>();

  function take(cell: string): void {
    if (isEmpty(cell)) return;
    filled++;
    if (labels.size <= MOST_LABELS) labels.add(cell);
    if (isDate(cell)) dates++;
    const time = readTime(cell);
    if (time) {
      times.first ||= cell;
      times.isRising &&= time.seconds >= times.last;
      times.last = time.seconds;
      times.endsWithSum = times.count > 1 && time.seconds === times.sum;
      times.sum += time.seconds;
      times.count++;
      times.most = Math.max(times.most, time.seconds);
      times.hasSeconds ||= time.hasSeconds;
      times.tells ??= time.tells;
      return;
    }
    const figure = readFigure(cell);
    if (!figure) return;
    figures.count++;
    if (figure.unit === '%') figures.percents++;
    else if (figure.unit && others.size < 9) others.add(figure.unit);
    isUnitMissing ||= !figure.unit && figure.value['.'] !== 0;
    if (figure.proven) figures.proven[figure.proven]++;
    if (figure.open) figures.open[figure.open] ||= cell;
    else figures.decimals = Math.max(figures.decimals, figure.decimals);
    if (!figure.open && !figure.proven && Math.abs(figure.value['.']) >= 100) figures.hundreds++;
    figures.isGrouped ||= figure.isGrouped;
    for (const mark of ['.', ','] as const)
      figures.unit[mark] = commonDivisor(figures.unit[mark], Math.round(Math.abs(figure.value[mark]) * 1000));
  }

  /** `isGrouped`: in this table something stands between thousands. */
  function look(isGrouped: boolean): Look {
    const most = filled / 2;
    const units = unitsOf();
    if (dates === filled) return 'text';
    if (times.count > most) return lookOfTimes();
    // "100 Production" and "200 Sales" are names.
    const areNames = units.size > MOST_UNITS || (units.size > 2 && units.size === figures.count);
    if (figures.count <= most || areNames) return 'text';
    // 800 beside 950 kg are kilograms as well, but beside 1.5k they are no thousands.
    if (units.size > 1 || (isUnitMissing && MULTIPLES.test([...units].join()))) return 'mixed';
    return lookOfNumbers(isGrouped) ?? 'amount';
  }

  function lookOfTimes(): Look {
    if (times.tells) return times.tells;
    if (times.endsWithSum) return 'duration';
    // What happened stands one after the other.
    if (times.isRising && times.count >= A_LOG) return 'clock';
    return times.most < 5 * HOUR ? 'duration' : times.most >= 12 * HOUR ? 'clock' : 'time';
  }

  /** Whether they number something, as those of accounts and orders do. */
  function lookOfNumbers(isGrouped: boolean): Look | undefined {
    // "Total 10001" says nothing of them.
    const numbers = [...labels].filter((label) => /^\d/.test(label) || readFigure(label));
    if (!numbers.every((label) => /^\d+$/.test(label))) return undefined;
    // 00123 is no figure, and what stands below it none either.
    if (isNumbering(name) || numbers.some((label) => /^0\d/.test(label))) return 'number';
    const greatest = Math.max(...numbers.map(Number));
    const isAlike = figures.count > 1 && numbers.every(({ length }) => length === numbers[0]!.length);
    const areYears = numbers.every((label) => /^(?:19|20)\d\d$/.test(label)) && !IS_AMOUNT.test(name);
    // Customers and companies come again and again; of ungrouped thousands only round amounts do.
    const odd = numbers.filter((label) => !label.endsWith('0'));
    const isRepeated = figures.count >= 2 * numbers.length && (isGrouped || odd.length > 9);
    if (isAlike && (areYears || (greatest >= 1000 && isRepeated))) return 'number';
    // So long, and all of one length: what stands on labels and orders. Beside 1,200 a 4100 is an account.
    if (isAlike && greatest >= (isGrouped ? 1000 : 1e8)) {
      // Long numbers that begin alike count nothing.
      const beginnings = new Set(numbers.map((label) => label.slice(0, 2)));
      return isFirst || greatest >= (beginnings.size > 1 ? 1e7 : 1e5) ? 'number' : undefined;
    }
    const isRising = numbers.every((label, at) => !at || Number(label) > Number(numbers[at - 1]));
    return isFirst && isRising && numbers.length > 2 ? 'number' : undefined;
  }

  /** What its own figures say of the mark before decimals. */
  function mark(): Mark | undefined {
    const { proven, open, hundreds } = figures;
    // Beside 950, 1.020 is a thousand.
    const votesFor = (one: Mark) => proven[one] + (open[other(one)] ? hundreds : 0);
    for (const one of ['.', ','] as const) if (votesFor(one) > 4 * votesFor(other(one))) return one;
    return undefined;
  }

  const hasProof = () => figures.proven['.'] + figures.proven[','] > 0;

  /** One of those that may be read in two ways. Who separates cells by commas would not write decimals so. */
  function openCell(delimiter: string): string {
    const { open, proven } = figures;
    return open['.'] || (delimiter === ',' && !proven[','] ? '' : open[',']);
  }

  /** Each label stands once, and below most of them others have none. The last may be a total. */
  const isMerged = (rowCount: number) => labels.size === filled && rowCount + 1 >= 2 * filled;

  for (const cell of cells) take(cell);
  return {
    name,
    look,
    mark,
    hasProof,
    openCell,
    isMerged,
    figures,
    times,
    labels,
    get units() {
      return unitsOf();
    },
  };
}
export type ColumnCells = ReturnType<typeof lookAt>;

/** A column with more has no sums by label. */
export const MOST_LABELS = 400;
const MOST_UNITS = 3;
const MULTIPLES = /(?:^| )(?:k|m|mio|mrd|tsd|bn|cr|lakh)$/;
/** So many times in their order are no chance. */
const A_LOG = 8;

/** Headings of what names or numbers things, and does not count them as "Number of stops" does. */
const NUMBERS = [
  /(?:^|[^\p{L}])(?:id|no|nr|num|n[°º]|code|sku|ean|zip|plz|number|numéro|número)[.\s]*$|(?:nummer|nr|klasse|konto|kosten(?:stelle|art)|kst)\.?(?: \(|$)|^(?:id|nr|n[°º](?! ?de ))[^\p{L}]/iu,
  /^(?:line|shift|machine|station|plant|account|cost cent(?:er|re)|order|batch|lot|date|year|month|week|day|hour)$/i,
  /^(?:linie|schicht|maschine|anlage|werk|auftrag|charge|datum|jahr|monat|woche|kw|tag|pos(?:ition)?)\.?$/i,
  /^(?:ligne|équipe|année|mois|semaine|jour|línea|turno|máquina|fecha|año|mes|semana|día)$/i,
];
const isNumbering = (name: string) => {
  const words = name
    .replace(/ \(\d+\)$/, '')
    .trim()
    .replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ');
  return NUMBERS.some((form) => form.test(words));
};

export interface Notation {
  readonly kinds: readonly Kind[];
  readonly marks: readonly Mark[];
  /** What the cells leave open. */
  readonly questions: readonly Question[];
  /** How cells are read that others would read differently. */
  readonly notes: readonly string[];
}

export interface Question {
  readonly about: 'table' | 'mark';
  /** How it is read. */
  readonly says: string;
  /** One of the cells that leave it open. */
  readonly cell: string;
  /** What it may be; the first is how it is read. */
  readonly readings: readonly { readonly answer: string; readonly text: string }[];
}
/** What the person has said about it, by what it is about. */
export interface Answers extends Readonly<Partial<Record<Question['about'], string>>> {
  /** Whether a column of this name is added up, where the person has changed it. */
  readonly changed?: Readonly<Record<string, boolean>>;
  /** Of datasets of before `changed`: here all columns stand, and most ticks were nobody's. */
  readonly sums?: Readonly<Record<string, boolean>>;
}
export function isAddedUp({ changed = {}, sums = {} }: Answers, name: string): boolean | undefined {
  if (Object.hasOwn(changed, name)) return changed[name];
  return Object.hasOwn(sums, name) && !sums[name] ? false : undefined;
}

/** Where no figure tells what stands before decimals: who needs the comma for it puts something else between cells. */
function likelyMark(delimiter: string): Mark {
  if (delimiter === ',' || delimiter === ';') return delimiter === ',' ? '.' : ',';
  return (1.5).toLocaleString().includes(',') ? ',' : '.';
}

/** `delimiter`: what stands between cells. */
export function decide(columns: readonly ColumnCells[], delimiter: string, answers: Answers): Notation {
  const isGrouped = columns.some(({ figures, mark }) => {
    const own = mark();
    return figures.isGrouped || (own && figures.open[other(own)]);
  });
  const looks = columns.map((column) => column.look(isGrouped));
  const kinds: Kind[] = [];
  /** People write from when, until when, and then how long. */
  function isDuration(at: number): boolean {
    const before = kinds.filter((kind) => kind === 'clock').length;
    if (before > 1 || looks.includes('clock', at)) return before > 1;
    return !before && !columns[at]!.times.isRising;
  }
  for (const [at, look] of looks.entries()) {
    const isAdded = isAddedUp(answers, columns[at]!.name);
    if (look === 'time' || look === 'clock')
      kinds.push((isAdded ?? (look === 'time' && isDuration(at))) ? 'duration' : 'clock');
    else if (look === 'number') kinds.push(isAdded ? 'amount' : 'number');
    else kinds.push(look === 'mixed' ? 'text' : look);
  }

  const own = columns.map((column, at) => (kinds[at] === 'amount' ? column.mark() : undefined));
  const told = new Set(own.filter((mark) => mark !== undefined));
  const [common] = told.size === 1 ? told : [];
  const likely = likelyMark(delimiter);
  const readAs = (cell: string, mark: Mark) => String(readFigure(cell)!.value[mark]);
  const open = columns.map((column, at) => (kinds[at] === 'amount' ? column.openCell(delimiter) : ''));
  const asked = common ? undefined : open.find((cell, at) => cell && !own[at]);
  const answer = asked && (answers.mark === '.' || answers.mark === ',') ? answers.mark : likely;
  const marks = own.map((mark) => mark ?? common ?? answer);

  const mixed = columns.filter((_, at) => looks[at] === 'mixed').map(nameWithUnits);
  const notes = mixed.length ? [`Not added up: ${mixed.join(', ')}.`] : [];
  const shown = open.findIndex((cell, at) => cell && !columns[at]!.hasProof());
  const cell = asked ?? open[shown];
  if (!cell) return { kinds, marks, notes, questions: [] };
  const mark = asked ? answer : marks[shown]!;
  const readings = [mark, other(mark)].map((answer) => ({ answer, text: readAs(cell, answer) }));
  const says = `${cell} is read as ${readings[0]!.text}, not ${readings[1]!.text}.`;
  if (asked) return { kinds, marks, notes, questions: [{ about: 'mark', says, cell, readings }] };
  return { kinds, marks, notes: [...notes, says], questions: [] };
}

/** Several units tell why nobody adds them up. */
const nameWithUnits = ({ name, units }: ColumnCells) =>
  units.size > 1 ? `${name} (${[...units].join(', ')})` : name;
