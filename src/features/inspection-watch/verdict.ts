/** What a model that watches a camera says in plain words, as a result; and which results are worth an alert. */
import { isJsonObject, parseJson, recordOf, wordsOf } from '../../json.ts';
import {
  type RoboticsErAnalysis,
  readSafety,
  resultFingerprint,
  type Safety,
  safetyRank,
} from '../inspection/analysis.ts';

const MAX_SUMMARY_LENGTH = 500;
const MAX_HAZARD_LENGTH = 120;

type About = Pick<RoboticsErAnalysis, 'playbook' | 'plant_name'>;

/** Undefined for an empty text. */
export function parseLiveWatchText(given: string, about: About): RoboticsErAnalysis | undefined {
  const text = given.trim();
  if (!text) return undefined;
  const json = parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  const found = recordOf(json);
  return {
    summary: (wordsOf(found.summary) || text).slice(0, MAX_SUMMARY_LENGTH),
    safety: isJsonObject(found.safety) ? readSafety(found.safety) : inferSafetyFromText(text),
    readings: listOf(found.readings),
    objects: listOf(found.objects),
    ...about,
    live_watch: true,
  };
}

const listOf = (value: unknown) => (Array.isArray(value) ? value : []);

// ---- safety in plain words; `verdicts.txt` has examples

const DANGER = /\bhazard\b|danger|unsafe|blocked/;
/** Also parts of names, like an emergency exit: a milder verdict of the model's own says which it is. */
const ALARM = /emergency|critical|\bhazards\b/;
const FINE = /\b(compliant|clear|safe|ok)\b/;
/** "Status: watch", or that word as a sentence of its own. */
const VERDICT = /(?:^|[.:!?\n–—]|(?:^|\s)-)[\s*"]*(compliant|watch)[\s*"]*(?:$|[.,:;!?\n–—}-])/;

export function inferSafetyFromText(text: string): Safety {
  const { claimed, denied } = splitByDenial(text.toLowerCase());
  const verdict = VERDICT.exec(text.toLowerCase())?.[1];
  if (DANGER.test(claimed) || (!verdict && ALARM.test(claimed))) {
    const [first = ''] = text.trim().split(/[.!?\n]/);
    const hazard = first.trim().slice(0, MAX_HAZARD_LENGTH);
    return { status: 'hazard', hazards: hazard ? [hazard] : [] };
  }
  const isFine = verdict !== 'watch' && FINE.test(claimed) && !FINE.test(denied);
  return { status: isFine ? 'compliant' : 'watch', hazards: [] };
}

const DENIAL = /^(no|not|non|without|free|zero|never|neither|nor|none|nothing|nobody|cannot|\w+n['’]t)$/;
/** Where what is denied ends: "No helmet is a hazard" denies the helmet alone. */
const END =
  /^([.:;!?,()\n–—]|is|are|was|were|has|have|and|but|which|that|so|because|if|though|while|\w+(tes|ses|kes))$/;

/** What a text says, and what it says is not so. */
function splitByDenial(text: string): { claimed: string; denied: string } {
  const plain = text
    .replace(/([\w ]+): *(none|nothing|n\/a)\b/g, 'no $1;')
    .replace(/(\w+)-free\b/g, 'no $1;')
    // "No exit is blocked" denies that one is; "no guard is a danger" does not.
    .replace(/ (is|are|was|were)(?= (\w+ly )?blocked| in (\w+ )?danger)/g, '');
  const words = plain.match(/[\w'’]+|[.:;!?,()\n–—]/g) ?? [];
  const claimed: string[] = [];
  const denied: string[] = [];
  for (let at = 0; at < words.length; at++) {
    if (!DENIAL.test(words[at]!)) {
      claimed.push(words[at]!);
      continue;
    }
    const end = endOfDenial(words, at + 1);
    denied.push(...words.slice(at + 1, end));
    at = end - 1;
  }
  return { claimed: claimed.join(' '), denied: denied.join(' ') };
}

/** A list goes on over its commas: "no spills, blocked paths, or hazards". */
function endOfDenial(words: readonly string[], from: number): number {
  let end = from;
  while (end < words.length && !END.test(words[end]!)) end++;
  if (words[end] !== ',') return end;
  let last = end;
  while (last < words.length && (words[last] === ',' || !END.test(words[last]!))) last++;
  const or = words.slice(end, last).findLastIndex((word) => word === 'or' || word === 'nor');
  return or < 0 ? end : endOfDenial(words, end + or + 1);
}

// ---- alerts

export interface SafetyAlert {
  /** "hazard", "watch", "compliant", or another word of a model's. */
  readonly level: string;
  readonly message: string;
}

/** Undefined where the newer result says the same, or is the first. */
export function alertOf(
  earlier: RoboticsErAnalysis | null,
  result: RoboticsErAnalysis,
  plant: string,
): SafetyAlert | undefined {
  if (!earlier || isSame(earlier, result)) return undefined;
  const { status, hazards } = readSafety(result.safety);
  const isWorse = safetyRank(status) > safetyRank(readSafety(earlier.safety).status);
  const isHazard = safetyRank(status) === 2;
  const what = hazards.length ? ` — ${hazards.slice(0, 2).join('; ')}` : '';
  return {
    level: isHazard ? 'hazard' : isWorse ? 'watch' : status.toLowerCase(),
    message: `${plant || 'Plant'}: safety → ${status}${what}`,
  };
}

/** One hazard is told in other words each time: of what a live watch says, the status alone counts. */
function isSame(earlier: RoboticsErAnalysis, result: RoboticsErAnalysis): boolean {
  if (!result.live_watch) return resultFingerprint(earlier) === resultFingerprint(result);
  const [before, now] = [earlier, result].map(({ safety }) => readSafety(safety).status.toLowerCase());
  return before === now;
}
