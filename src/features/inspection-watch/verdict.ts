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
  const safety = found.safety ?? (found.status && found);
  return {
    summary: (wordsOf(found.summary) || text).slice(0, MAX_SUMMARY_LENGTH),
    safety: isJsonObject(safety) ? readSafety(safety) : inferSafetyFromText(text),
    readings: listOf(found.readings),
    objects: listOf(found.objects),
    ...about,
    live_watch: true,
  };
}

const listOf = (value: unknown) => (Array.isArray(value) ? value : []);

// ---- safety in plain words; `verdicts.txt` has examples

/** "Compliant: …", "Status: watch", or such a word as a sentence of its own; not "Hazard: none". */
const VERDICT =
  /(?:^|[.:;!?\n–—]|\s-)[^\p{L}\p{N}{]*(compliant|watch|hazard)[\s*"`_]*(?=$|[.,:;!?\n–—)\]}-])(?!:\s*(?:no|none|false)\s*(?:$|[.,;\n]))/gu;
const DANGER = /\bhazard|danger|unsafe|blocked/;
/** Also parts of names, like an emergency exit: a verdict of the model's own says which it is. */
const ALARM = /\bhazard|danger|unsafe|blocked|emergency|critical/;
/** What is said not to be so: "Spills: none", "hazard-free", "no spills, blocked paths, or hazards". */
const DENIED =
  /[^.,;!?\n]*: *(?:none\b(?! of)|\[\])|\S+-free\b|(?:\b(?:no|not|non|without|free|zero|never|neither|none|nothing|nobody)\b|n['’]t\b)(?:(?!\bbut\b)[^.,:;!?\n]|,(?=[^.:;!?\n]*\bn?or\b))*/g;

/**
 * The model is told to state its verdict. Only what it has stated is fine: a hall can be "clear" of people and on fire. Where
 * it says nothing of the kind, and no plain danger either, a person has to look.
 */
export function inferSafetyFromText(text: string): Safety {
  const words = text.toLowerCase();
  const stated = [...words.matchAll(VERDICT)].map(([, word]) => word);
  const isAlarming = (stated.length ? DANGER : ALARM).test(words.replace(DENIED, ''));
  if (stated.includes('hazard') || (!stated.length && isAlarming)) {
    const [first = ''] = text.trim().split(/[.!?\n]/);
    const hazard = first.trim().slice(0, MAX_HAZARD_LENGTH);
    return { status: 'hazard', hazards: hazard ? [hazard] : [] };
  }
  const isFine = stated.length > 0 && !stated.includes('watch') && !isAlarming;
  return { status: isFine ? 'compliant' : 'watch', hazards: [] };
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
