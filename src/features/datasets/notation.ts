/**
 * How the figures of a table are written. A cell is read in every way that it allows, and all the cells of the table
 * together decide which one holds: what stands in texts, remarks or names, tells nothing.
 */

/** What stands before decimals. */
export type Mark = '.' | ',';
const other = (mark: Mark): Mark => (mark === '.' ? ',' : '.');

/** What a cell holds that says nothing but a figure and its unit. */
export interface Figure {
  /** By the mark before its decimals; nearly always the same. */
  readonly value: Readonly<Record<Mark, number>>;
  /** The mark that its form proves. */
  readonly proven?: Mark | undefined;
  /** The mark that may stand before decimals or thousands: "1.020". */
  readonly open?: Mark | undefined;
  readonly decimals: number;
  /** Something stands between its thousands, whatever the mark before decimals. */
  readonly isGrouped: boolean;
  readonly unit: string;
  /** Kilograms or thousands follow it; without them it would be another figure. */
  readonly isScaled: boolean;
}

/** In tables the same cells stand again and again. */
export function remembered<T>(read: (cell: string) => T): (cell: string) => T {
  const known = new Map<string, T>();
  return (cell) => {
    const found = known.get(cell);
    if (found !== undefined || known.has(cell)) return found as T;
    if (known.size === MOST_REMEMBERED) known.clear();
    const result = read(cell);
    known.set(cell, result);
    return result;
  };
}
const MOST_REMEMBERED = 50_000;

const CODES = new Set(Intl.supportedValuesOf('currency'));
/** CHF */
export const isCode = (text: string): boolean => CODES.has(text);
const isCurrency = (text: string) => /^\p{L}{0,2}\p{Sc}$|^(?:rs|kr|fr)$/iu.test(text) || isCode(text);

const PARTS = /^([^\d.,]*)([\d.,'’\s]*\d)[.,]?(e[+-]\d+)?([^\d]*)$/i;
/** Of the marks within a number: thousands, and the lakhs of India. */
const IS_GROUPED = /^[1-9]\d{0,2}(?:([.,'’\s])\d{2,3}(?:\1\d{2,3})*?(?<=\1\d{3})|)$/;

/** +4930123456 is somebody's telephone. */
const IS_TELEPHONE = /^\+\d{8,}$/;

export const readFigure = remembered((cell): Figure | undefined => {
  if (!/\d|[٠-٩۰-۹]/.test(cell) || IS_TELEPHONE.test(cell)) return undefined;
  // The point of "Rs." is no decimal point.
  const text = cell
    .replace(/[٠-٩۰-۹]/g, (digit) => `${digit.charCodeAt(0) & 15}`)
    .replace(/(?<=\p{L})\./gu, '');
  const [, before = '', written = '', exponent = '', after = ''] = PARTS.exec(text) ?? [];
  if (!written) return undefined;
  const currency = before.replace(/[-−–+(\s]/g, '');
  // Books write what is below zero as "(1,200)" or "1,200-".
  const isNegative = /[-−–(]/.test(before) || /^\s*-\s*$/.test(after);
  const suffix = after.replace(/^\s*-\s*$|\)/g, '').trim();
  if ((currency && !isCurrency(currency)) || !/^(?:\S{1,12}(?: \p{Sc})?)?$/u.test(suffix)) return undefined;
  const number = readDigits(written.trim());
  if (!number) return undefined;
  const signed = (value: number) => (isNegative ? 0 - value : value) * Number(`1${exponent}`);
  return {
    ...number,
    value: { '.': signed(number.value['.']), ',': signed(number.value[',']) },
    decimals: Math.max(0, number.decimals - Number(exponent.slice(1))),
    unit: unitOf([currency, suffix].join(' ')),
    isScaled: /\p{L}/u.test(suffix) && !isCurrency(suffix),
  };
});

/** "5 Pcs." and "1 pc" are one unit. */
const unitOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/(?<=\p{L}\p{L})s$/u, '');

function readDigits(text: string): Omit<Figure, 'unit' | 'isScaled'> | undefined {
  const same = (value: number, proven?: Mark, decimals = 0, whole = text) => ({
    value: { '.': value, ',': value },
    proven,
    decimals,
    isGrouped: /\D/.test(whole),
  });
  // The fast way for most cells.
  if (/^\d+$/.test(text)) return /^0\d/.test(text) ? undefined : same(Number(text));
  const at = Math.max(text.lastIndexOf('.'), text.lastIndexOf(','));
  const whole = text.slice(0, Math.max(0, at));
  const rest = text.slice(at + 1);
  const mark = text[at] as Mark | undefined;
  const isGrouped = IS_GROUPED.test(text);
  if (!mark) return isGrouped ? same(Number(text.replace(/\D/g, ''))) : undefined;
  const isDecimal =
    /^\d+$/.test(rest) &&
    (/^(?:0|[1-9]\d*)?$/.test(whole) || (IS_GROUPED.test(whole) && !whole.includes(mark)));
  const asDecimal = isDecimal ? Number(`${whole.replace(/\D/g, '')}.${rest}`) : Number.NaN;
  const asGrouped = Number(text.replace(/\D/g, ''));
  if (!isGrouped) return isDecimal ? same(asDecimal, mark, rest.length, whole) : undefined;
  if (!isDecimal) return same(asGrouped, other(mark));
  const value = mark === '.' ? { '.': asDecimal, ',': asGrouped } : { '.': asGrouped, ',': asDecimal };
  return { value, open: mark, decimals: rest.length, isGrouped: false };
}

/** In seconds; `tells` where the cell itself says whether something took so long or happened then. */
export interface Time {
  readonly seconds: number;
  readonly hasSeconds: boolean;
  readonly tells?: 'duration' | 'clock' | undefined;
}

const TIME =
  /^([-−])?(\d{1,5})(?::(?=\d\d)|\s?h\s?)([0-5]?\d)(?::([0-5]\d)(?:[.,]\d+)?)?\s*(?:([ap])\.?m\.?|(uhr)|(h|hrs?|std\.?|m|min)\.?)?$/i;

export const readTime = remembered((cell): Time | undefined => {
  const [, minus, hours, minutes, seconds, half, clock, unit] = TIME.exec(cell) ?? [];
  if (!hours) return undefined;
  const value = (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds ?? 0);
  const tells = half || clock ? 'clock' : unit || minus || value >= DAY ? 'duration' : undefined;
  return { seconds: minus ? 0 - value : value, hasSeconds: seconds !== undefined, tells };
});

const HOUR = 3600;
const DAY = 24 * HOUR;

const IS_DATE =
  /^(?:(?:19|20)\d\d(?:[-/]\d{1,2}|[-/.]\d{1,2}[-/.]\d{1,2})|\d{1,2}[-/.]\d{1,2}[-/.](?:\d{4}|\d{2})|(?:0?[1-9]|1[0-2])[./](?:19|20)\d\d)(?!\d)/;
export const isDate = remembered((cell) => IS_DATE.test(cell));

/** "-" and "—" stand for nothing. */
export const isEmpty = remembered((cell) => !/[\p{L}\p{N}]/u.test(cell));

/** What a column holds. Only amounts and durations are added up; what merely numbers things is a name. */
export type Kind = 'amount' | 'duration' | 'percent' | 'mixed' | 'clock' | 'number' | 'text';

/** What the cells of one column tell together. */
export function openColumn(name: string, isFirst: boolean) {
  let filled = 0;
  let dates = 0;
  const figures = {
    count: 0,
    decimals: 0,
    proven: { '.': 0, ',': 0 },
    open: { '.': '', ',': '' },
    hundreds: 0,
    isGrouped: false,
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
  const units = new Set<string>();
  let isScaled = false;
  /** Figures without a unit; a total below the others may do without. */
  let bare = 0;
  let isLastBare = false;
  /** While each is a whole number, one more than the one before. */
  let next: number | undefined;
  let isCounting = true;
  let isWhole = true;
  /** 00123 is no figure, and what stands below it none either. */
  let hasCodes = false;
  const lengths = new Set<number>();
  let hasGaps = false;
  const labels = new Set<string>();

  function take(cell: string): void {
    if (isEmpty(cell)) {
      hasGaps = true;
      return;
    }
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
    hasCodes ||= !figure && /^0\d+$/.test(cell);
    if (!figure) return;
    figures.count++;
    if (figure.unit && units.size < 9) units.add(figure.unit);
    isScaled ||= figure.isScaled;
    isLastBare = !figure.unit && figure.value['.'] !== 0;
    bare += Number(isLastBare);
    if (figure.proven) figures.proven[figure.proven]++;
    if (figure.open) figures.open[figure.open] ||= cell;
    else figures.decimals = Math.max(figures.decimals, figure.decimals);
    const isPlain = /^\d+$/.test(cell);
    const value = figure.value['.'];
    if (!figure.open && !figure.proven && Math.abs(value) >= 100) figures.hundreds++;
    figures.isGrouped ||= figure.isGrouped;
    isWhole &&= isPlain;
    isCounting &&= isPlain && (next === undefined || next === value);
    next = value + 1;
    if (lengths.size < 2) lengths.add(cell.length);
  }

  /** `isGrouped`: in this table something stands between thousands. */
  function kind(isGrouped = false): Kind | 'time' | 'serial' {
    const most = filled / 2;
    if (dates === filled) return 'text';
    if (times.count > most) return 'time';
    if (figures.count <= most || units.size > MOST_UNITS) return 'text';
    const isCounter = isFirst && isCounting && figures.count > 2;
    if (hasCodes || (isWhole && (isNumbering(name) || isCounter))) return 'number';
    // So long, and all of one length: what stands on labels and orders. Beside 1,200 a 4100 is an account.
    const isAlike = isWhole && figures.count > 1 && lengths.size === 1;
    if (isAlike && next! > (isGrouped ? 1000 : 1e8)) return 'serial';
    // "VAT 20%" holds amounts.
    if (
      units.has('%') ||
      units.has('°c') ||
      /(?<!\d\s?)%|°|pct|percent|prozent|pourcent|por ?ciento/i.test(name)
    )
      return 'percent';
    const isMissing = isScaled && bare > Number(isLastBare && !MULTIPLES.test([...units].join()));
    return units.size > 1 || isMissing ? 'mixed' : 'amount';
  }

  /** Whole figures in each row, no years and no long numbers that begin alike, may count something as well. */
  function mayCount(): boolean {
    const beginnings = new Set([...labels].map((label) => label.slice(0, 2)));
    const isYear = next! < 2100 && [...beginnings].every((two) => two === '19' || two === '20');
    return !isFirst && !hasGaps && !isYear && next! < (beginnings.size > 1 ? 1e7 : 1e5);
  }

  /** What its own figures say of the mark before decimals. */
  function mark(): Mark | undefined {
    const { proven, open, hundreds } = figures;
    // Beside 950, 1.020 is a thousand.
    const votesFor = (one: Mark) => proven[one] + (open[other(one)] ? hundreds : 0);
    for (const one of ['.', ','] as const) if (votesFor(one) > 4 * votesFor(other(one))) return one;
    return undefined;
  }

  return { name, take, kind, mark, mayCount, figures, times, labels, units };
}
export type ColumnCells = ReturnType<typeof openColumn>;

/** A column with more has no sums by label. */
export const MOST_LABELS = 400;
const MOST_UNITS = 3;
const MULTIPLES = /(?:^| )(?:k|m|mio|mrd|tsd|bn|cr|lakh)$/;
/** Headings of what names or numbers things, and does not count them as "Number of stops" does. */
const NUMBERS = [
  /(?:^|[^\p{L}])(?:id|no|nr|num|n[°º]|code|sku|ean|zip|plz|number|numéro|número)[.\s]*$|(?:nummer|nr|klasse)\.?$|^(?:id|nr|n[°º](?! ?de ))[^\p{L}]/iu,
  /^(?:line|shift|machine|station|plant|order|batch|lot|date|year|month|week|day|hour)$/i,
  /^(?:linie|schicht|maschine|anlage|werk|auftrag|charge|datum|jahr|monat|woche|kw|tag|pos)\.?$/i,
  /^(?:ligne|équipe|année|mois|semaine|jour|línea|turno|máquina|fecha|año|mes|semana|día)$/i,
];
const isNumbering = (name: string) => {
  const words = name.trim().replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ');
  return NUMBERS.some((form) => form.test(words));
};

export interface Notation {
  readonly kinds: readonly Kind[];
  readonly marks: readonly Mark[];
  /** What the cells leave open: one of them, and what it may be, the likelier first. */
  readonly questions: readonly Question[];
  /** How cells are read that others would read differently, where nobody has said it. */
  readonly examples: readonly string[];
  /** Columns of figures that nobody adds up, though they look like it. */
  readonly leftOut: readonly string[];
}

export interface Question {
  readonly about: 'table' | 'mark' | 'times' | 'numbers';
  readonly cell: string;
  readonly readings: readonly { readonly answer: string; readonly text: string }[];
}
/** What the person has said about it, by what it is about. */
export type Answers = Readonly<Partial<Record<Question['about'], string>>>;

/** Where no figure tells what stands before decimals: who needs the comma for it puts something else between cells. */
function likelyMark(delimiter: string): Mark {
  if (delimiter === ',' || delimiter === ';') return delimiter === ',' ? '.' : ',';
  return (1.5).toLocaleString().includes(',') ? ',' : '.';
}

/** `delimiter`: what stands between cells. */
export function decide(columns: readonly ColumnCells[], delimiter: string, answers: Answers): Notation {
  const likely = likelyMark(delimiter);
  const questions: Question[] = [];
  const isGrouped = columns.some(({ figures, mark }) => {
    const own = mark();
    return figures.isGrouped || (own && figures.open[other(own)]);
  });
  const looks = columns.map((column) => column.kind(isGrouped));
  const counts = columns.filter((column, at) => looks[at] === 'serial' && column.mayCount());
  if (counts.length)
    questions.push({
      about: 'numbers',
      cell: counts.map(({ name }) => name).join(', '),
      readings: Object.entries(NUMBERINGS).map(([answer, text]) => ({ answer, text })),
    });
  const isCounted = (column: ColumnCells) => counts.includes(column) && answers.numbers !== 'number';
  const leftOut = columns.filter(
    (column, at) => looks[at] === 'mixed' || (looks[at] === 'serial' && !counts.includes(column)),
  );
  const kinds = decideTimes(
    columns,
    looks.map((look, at) => (look !== 'serial' ? look : isCounted(columns[at]!) ? 'amount' : 'number')),
    answers,
    questions,
  );
  const isFigure = (at: number) => /amount|percent|mixed/.test(kinds[at]!);
  const own = columns.map((column, at) => (isFigure(at) ? column.mark() : undefined));
  const told = new Set(own.filter((mark) => mark !== undefined));
  const [common] = told.size === 1 ? told : [];
  const openIn = ({ figures: { open } }: ColumnCells) => open['.'] || open[','];
  const isAsked = (column: ColumnCells) => openIn(column) && !(delimiter === ',' && isThousands(column));
  const asked = columns.find((column, at) => isFigure(at) && !own[at] && !common && isAsked(column));
  const answer = answers.mark === '.' || answers.mark === ',' ? answers.mark : likely;
  if (asked)
    questions.push({ about: 'mark', cell: openIn(asked), readings: readingsOf(openIn(asked), likely) });
  const marks = own.map((mark) => mark ?? common ?? answer);
  const isTold = ({ figures: { proven } }: ColumnCells) => proven['.'] + proven[','] > 0;
  const shown = columns.findIndex((column, at) => isFigure(at) && isAsked(column) && !isTold(column));
  const examples = questions
    .filter(({ about }) => about !== 'mark' && !answers[about])
    .map(({ cell, readings }) => `${cell} is read as ${readings[0]!.text}.`);
  if (shown >= 0 && !(asked && answers.mark)) {
    const cell = openIn(columns[shown]!);
    const mark = marks[shown]!;
    examples.push(`${cell} is read as ${readAs(cell, mark)}, not ${readAs(cell, other(mark))}.`);
  }
  return { kinds, marks, questions, examples, leftOut: leftOut.map(nameWithUnits) };
}

/** Several units tell why nobody adds them up. */
const nameWithUnits = ({ name, units }: ColumnCells) =>
  units.size > 1 ? `${name} (${[...units].join(', ')})` : name;

/** Who separates cells by commas would not write decimals so. */
const isThousands = ({ figures: { open, proven } }: ColumnCells) => !open['.'] && !proven[','];

const readAs = (cell: string, mark: Mark) => String(readFigure(cell)!.value[mark]);
const readingsOf = (cell: string, likely: Mark) =>
  [likely, other(likely)].map((answer) => ({ answer, text: readAs(cell, answer) }));

/** So many times in their order are no chance. */
const A_LOG = 8;

/** People write from when, until when, and then how long. */
function decideTimes(
  columns: readonly ColumnCells[],
  looks: readonly (Kind | 'time')[],
  answers: Answers,
  questions: Question[],
): Kind[] {
  const told = looks.map((kind, at) => {
    if (kind !== 'time') return kind;
    const { tells, most, isRising, endsWithSum, count } = columns[at]!.times;
    if (!tells && endsWithSum && most > 0) return 'duration';
    // What happened stands one after the other.
    if (!tells && isRising && count >= A_LOG) return 'clock';
    return tells ?? (most < 5 * HOUR ? 'duration' : most >= 12 * HOUR ? 'clock' : 'time');
  });
  const kinds: Kind[] = [];
  for (const [at, kind] of told.entries()) {
    const before = kinds.filter((one) => one === 'clock').length;
    if (kind !== 'time') kinds.push(kind);
    else if (before > 1) kinds.push('duration');
    else if (!before && told.includes('clock', at)) kinds.push('clock');
    else {
      const likely = before || columns[at]!.times.isRising ? 'clock' : 'duration';
      const cell = columns[at]!.times.first;
      const readings = [likely, likely === 'clock' ? 'duration' : 'clock'].map((answer) => ({
        answer,
        text: TIMES[answer]!,
      }));
      if (!questions.some(({ about }) => about === 'times'))
        questions.push({ about: 'times', cell, readings });
      kinds.push(answers.times === 'clock' || answers.times === 'duration' ? answers.times : likely);
    }
  }
  return kinds;
}
const NUMBERINGS = { amount: 'amounts', number: 'numbers of accounts, articles or the like' };
const TIMES: Readonly<Record<string, string>> = { duration: 'a duration', clock: 'a time of day' };

export interface Form {
  readonly kind: Kind;
  readonly decimals: number;
  /** What follows each figure. */
  readonly sign?: '%' | '' | undefined;
}

/** How an amount is written for people; a duration as tables have it, 4:14. */
export function written(value: number, { kind, decimals, sign = '' }: Form): string {
  if (kind !== 'duration') return numbers(decimals).format(value) + sign;
  const seconds = Math.round(Math.abs(value));
  const parts = [Math.floor(seconds / 60) % 60, ...(decimals ? [seconds % 60] : [])];
  const rest = parts.map((part) => String(part).padStart(2, '0')).join(':');
  return `${value < 0 ? '-' : ''}${Math.floor(seconds / HOUR)}:${rest}`;
}

/** Made once: a card holds hundreds of figures. Amounts of money, as most with two decimals are, keep both. */
const formats = new Map<number, Intl.NumberFormat>();
function numbers(decimals: number): Intl.NumberFormat {
  const format =
    formats.get(decimals) ??
    new Intl.NumberFormat(undefined, {
      minimumFractionDigits: decimals < 3 ? decimals : 0,
      maximumFractionDigits: Math.min(decimals, 20),
    });
  formats.set(decimals, format);
  return format;
}
