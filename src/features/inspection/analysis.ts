/**
 * What the platform's model says of a picture. Models write these records: a field may be missing or be something
 * else than it should. They are kept and handed on as they came, and read with `readAnalysis`.
 */
import { isJsonObject, type JsonObject, recordOf, wordsOf } from '../../json.ts';

/** The fields that somebody reads; a record may hold more. */
export interface RoboticsErAnalysis extends JsonObject {
  /** One line for the operator. */
  readonly summary?: string;
  readonly safety?: Safety;
  readonly readings?: readonly Reading[];
  readonly objects?: readonly LocatedObject[];
  /** How many frames it covers; absent for one. */
  readonly frame_count?: number;
  readonly plant_name?: string;
  readonly playbook?: string;
  readonly model?: string;
  readonly schema_version?: string;
  /** Made from the text of a live watch. */
  readonly live_watch?: true;
  /** Made by an edge gateway. */
  readonly edge_camera?: true;
  /** When that was found, in UTC. */
  readonly inspected_at?: string;
}

export interface Safety {
  /** "compliant", "watch" or "hazard". */
  readonly status?: string;
  readonly hazards?: readonly string[];
}

/** What an instrument shows. */
interface Reading {
  /** For example "psi". */
  readonly type?: string;
  readonly value?: string | number;
  readonly unit?: string;
  /** 0 to 1, as in an object. */
  readonly confidence?: number;
}

interface LocatedObject {
  readonly label?: string;
  /** [y, x], each from 0 at the top left to 1000, or from 0 to 1. */
  readonly point?: readonly [number, number];
  readonly confidence?: number;
  /** The frame in which it was seen, from 0. */
  readonly frame_index?: number;
}

/** A record as it can be shown. */
export interface Findings {
  readonly summary: string;
  readonly status: string;
  readonly hazards: readonly string[];
  readonly readings: readonly {
    readonly type: string;
    readonly value: string;
    readonly confidence: string;
  }[];
  readonly objects: readonly FoundObject[];
  readonly plantName: string;
}

export interface FoundObject {
  readonly label: string;
  /** Across and down the picture, 0 to 1; it may lie outside. Undefined when the record names no place. */
  readonly at: { readonly x: number; readonly y: number } | undefined;
  /** "97 %", or empty. */
  readonly confidence: string;
  /** The frame in which it was seen, from 0; undefined when the record does not say. */
  readonly frame: number | undefined;
}

export function readAnalysis(record: RoboticsErAnalysis): Findings {
  const { status, hazards } = readSafety(record.safety);
  return {
    summary: wordsOf(record.summary),
    status,
    hazards,
    readings: recordsOf(record.readings, 'value').map(({ type, value, unit, confidence }) => ({
      type: wordsOf(type) || 'Reading',
      value: [wordsOf(value) || '–', wordsOf(unit)].filter(Boolean).join(' '),
      confidence: percent(confidence),
    })),
    objects: recordsOf(record.objects, 'label').map(({ label, point, confidence, frame_index }, index) => ({
      label: wordsOf(label) || `obj ${index + 1}`,
      at: placeOf(point),
      confidence: percent(confidence),
      frame: Number.isInteger(frame_index) ? (frame_index as number) : undefined,
    })),
    plantName: wordsOf(record.plant_name),
  };
}

/**
 * Without a status a scene is to be watched, and so is one that is called fine and has a hazard. Some models say the status
 * alone, and a hazard as a record of its own. Edge gateways read it the same way.
 */
export function readSafety(safety: unknown): { status: string; hazards: readonly string[] } {
  const { status, hazards } = isJsonObject(safety) ? safety : { status: VERDICT.exec(wordsOf(safety))?.[0] };
  const found = [hazards].flat().map(hazardOf).filter(Boolean);
  const said = wordsOf(status) || 'watch';
  return { status: found.length && /^compliant$/i.test(said) ? 'watch' : said, hazards: found };
}

const VERDICT = /^(compliant|watch|hazard)$/i;

const hazardOf = (given: unknown): string =>
  isJsonObject(given) ? Object.values(given).filter(isText).join(' · ') : wordsOf(given);

const isText = (value: unknown) => typeof value === 'string';

/** A record whose safety the projects made of it can show, too. */
export const withReadableSafety = (record: JsonObject): JsonObject =>
  'safety' in record
    ? { ...record, safety: { ...recordOf(record.safety), ...readSafety(record.safety) } }
    : record;

/** Two results with the same fingerprint tell an operator the same about safety. */
export function resultFingerprint(result: RoboticsErAnalysis | null): string {
  const { status, hazards } = readSafety(result?.safety);
  return `${status}::${hazards.join('|')}`;
}

/** The higher, the worse. What a model calls in words of its own is not fine. */
export function safetyRank(status: string): 0 | 1 | 2 {
  const word = status.toLowerCase();
  if (word === 'hazard') return 2;
  return word === 'compliant' ? 0 : 1;
}

/** A list of records. Some models list plain texts instead: each is taken for that field. */
export const recordsOf = (list: unknown, field: string): JsonObject[] =>
  Array.isArray(list) ? list.map((one) => (isJsonObject(one) ? one : { [field]: one })) : [];

const percent = (share: unknown): string =>
  typeof share === 'number' && share >= 0 && share <= 1 ? `${Math.round(share * 100)} %` : '';

function placeOf(point: unknown): FoundObject['at'] {
  if (!Array.isArray(point) || point.length < 2) return undefined;
  const [y, x] = point.slice(0, 2).map((part) => (wordsOf(part) ? Number(part) : Number.NaN)) as [
    number,
    number,
  ];
  if (!Number.isFinite(x) || !Number.isFinite(y)) return undefined;
  // Some models answer in fractions of the picture.
  const whole = x <= 1 && y <= 1 ? 1 : 1000;
  return { x: x / whole, y: y / whole };
}
