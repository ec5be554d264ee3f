/**
 * How figures, times and dates are written. A cell is read in every way that it allows; which one holds, all the cells
 * of a table decide together (`columns.ts`).
 */

/** What stands before decimals. */
export type Mark = '.' | ',';
export const other = (mark: Mark): Mark => (mark === '.' ? ',' : '.');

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

/** In tables the same cells stand again and again, but for amounts and numbers of orders: these push out none of the others. */
export function remembered<T>(read: (cell: string) => T): (cell: string) => T {
  const known = new Map<string, T>();
  return (cell) => {
    const found = known.get(cell);
    if (found !== undefined || known.has(cell)) return found as T;
    const result = read(cell);
    if (known.size < MOST_REMEMBERED) known.set(cell, result);
    return result;
  };
}
const MOST_REMEMBERED = 50_000;

const CODES = new Set(Intl.supportedValuesOf('currency'));
/** CHF */
export const isCode = (text: string): boolean => CODES.has(text);
const isCurrency = (text: string) => /^\p{L}{0,2}\p{Sc}$|^(?:rs|kr|fr)$/iu.test(text) || isCode(text);

const PARTS = /^([^\d.,]*)([\d.,'’\s]*\d)[.,]?(e[+-]\d+)?([^\d]*)$/i;
/** Thousands, and the lakhs of India. */
const IS_GROUPED = /^[1-9]\d{0,2}([.,'’\s])(?:\d{2,3}\1)*\d{3}$/;

const PLAIN = { decimals: 0, isGrouped: false, unit: '', isScaled: false };

/** +4930123456 is somebody's telephone. */
const IS_TELEPHONE = /^\+\d{8,}$/;

export const readFigure = remembered((cell): Figure | undefined => {
  // The fast way for most cells.
  if (/^[1-9]\d*$/.test(cell)) return { ...PLAIN, value: { '.': Number(cell), ',': Number(cell) } };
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

/** Both readings of a number: one that fails proves the other, and two that differ leave it open. */
function readDigits(text: string): Omit<Figure, 'unit' | 'isScaled'> | undefined {
  const byPoint = readWith('.', text);
  const byComma = readWith(',', text);
  const one = byPoint ?? byComma;
  if (!one) return undefined;
  const value = { '.': (byPoint ?? one).value, ',': (byComma ?? one).value };
  const isOpen = value['.'] !== value[','];
  return {
    value,
    open: isOpen ? (text.includes('.') ? '.' : ',') : undefined,
    proven: byPoint && byComma ? undefined : byPoint ? '.' : ',',
    decimals: isOpen ? 3 : one.decimals,
    isGrouped: !isOpen && one.isGrouped,
  };
}

/** `mark` stands before the decimals, if there are any. */
function readWith(mark: Mark, text: string) {
  const [whole = '', decimals = '', ...others] = text.split(mark);
  const isGrouped = IS_GROUPED.test(whole);
  if (others.length || /\D/.test(decimals) || !(isGrouped || /^(?:0|[1-9]\d*)?$/.test(whole)))
    return undefined;
  return { value: Number(`${whole.replace(/\D/g, '')}.${decimals}`), decimals: decimals.length, isGrouped };
}

/** In seconds; `tells` where the cell itself says whether something took so long or happened then. */
export interface Time {
  readonly seconds: number;
  readonly hasSeconds: boolean;
  readonly tells?: 'duration' | 'clock' | undefined;
}

const TIME =
  /^([-−+])?(\d{1,5})(?::(?=\d\d)|\s?h\s?)([0-5]?\d)(?::([0-5]\d)(?:[.,]\d+)?)?\s*(?:([ap])\.?m\.?|(uhr)|(h|hrs?|std\.?|m|min)\.?)?$/i;

export const readTime = remembered((cell): Time | undefined => {
  const [, sign, hours, minutes, seconds, half, clock, unit] = TIME.exec(cell) ?? [];
  if (!hours) return undefined;
  const value = (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds ?? 0);
  const tells = half || clock ? 'clock' : unit || sign || value >= DAY ? 'duration' : undefined;
  return { seconds: sign && sign !== '+' ? 0 - value : value, hasSeconds: seconds !== undefined, tells };
});

export const HOUR = 3600;
const DAY = 24 * HOUR;

const IS_DATE =
  /^(?:(?:19|20)\d\d(?:[-/]\d{1,2}|[-/.]\d{1,2}[-/.]\d{1,2})|\d{1,2}[-/.]\d{1,2}[-/.](?:\d{4}|\d{2})|(?:0?[1-9]|1[0-2])[./](?:19|20)\d\d)(?!\d)/;
export const isDate = remembered((cell) => IS_DATE.test(cell));

/** "-" and "—" stand for nothing, "####" for what had no room in its column. */
export const isEmpty = remembered((cell) => !/[\p{L}\p{N}#]/u.test(cell));

/** What a column holds. Only amounts and durations are added up; what merely numbers things is a name. */
export type Kind = 'amount' | 'duration' | 'clock' | 'number' | 'text';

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
      minimumFractionDigits: decimals === 2 ? 2 : 0,
      maximumFractionDigits: Math.min(decimals, 20),
    });
  formats.set(decimals, format);
  return format;
}
