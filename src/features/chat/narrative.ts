/**
 * What a reply tells of its own course: status lines with their details, and what was changed. They stand on
 * lines of their own, and are shown before the rest of the reply.
 */

/** "[status: Reading `a.py`]" with the lines below it that belong to it. */
export interface NarrativeStatus {
  summary: string;
  details: string[];
}

/** "[fix: Login]" with its bullets. */
export interface NarrativeFix {
  /** May be blank. */
  title: string;
  bullets: string[];
}

export interface Narrative {
  statuses: NarrativeStatus[];
  fixes: NarrativeFix[];
  /** The reply without them. */
  remainder: string;
}

/** `isTold` says which lines already stand above the reply. */
export function parseNarrativeMarkers(text: string, isTold: (line: string) => boolean): Narrative {
  const lines = text.split(/(?<=\n)/);
  const statuses: NarrativeStatus[] = [];
  const fixes: NarrativeFix[] = [];
  const kept: string[] = [];
  let at = 0;
  /** The lines from here on that `belongs` accepts; blank ones among them are dropped. */
  const take = (belongs: RegExp): string[] => {
    const taken: string[] = [];
    for (; at < lines.length; at++) {
      const line = lines[at]!;
      if (!line.trim()) continue;
      if (MARKER.test(line) || !belongs.test(line)) break;
      taken.push(line.replace(/^\s*[-*>]?\s*/, '').trim());
    }
    return taken;
  };
  while (at < lines.length) {
    const line = lines[at++]!;
    const summary = insideMarker(line, '[status:').trim();
    const title = insideMarker(line, '[fix:');
    if (summary) statuses.push({ summary, details: take(DETAIL) });
    else if (title) fixes.push({ title: title.trim(), bullets: take(BULLET) });
    else if (!isTold(line)) kept.push(line);
  }
  return { statuses, fixes, remainder: kept.join('') };
}

const MARKER = /^\s*\[(?:status|fix):/i;
const DETAIL = /^(?: {2}|\s*[-*>]\s)/;
const BULLET = /^\s*[-*]\s/;

function insideMarker(line: string, opening: string): string {
  const marker = line.trim();
  const isMarker = marker.slice(0, opening.length).toLowerCase() === opening && marker.endsWith(']');
  return isMarker ? marker.slice(opening.length, -1) : '';
}

/** A line of the narrative: plain text, and what stands out in it as code. */
export type NarrativePart = string | { code: string };

/** What stands in backticks, an extension (".py") or a flag ("--force", but not the end of "built-in"). */
const CODE = /`([^`]+)`|\.[A-Za-z_][\w-]*|(?<![\w-])--?[a-z][a-z\d-]*/g;

export function narrativeParts(line: string): NarrativePart[] {
  const parts: NarrativePart[] = [];
  let end = 0;
  for (const { 0: found, 1: quoted, index } of line.matchAll(CODE)) {
    if (index > end) parts.push(line.slice(end, index));
    parts.push({ code: quoted ?? found });
    end = index + found.length;
  }
  return end < line.length ? [...parts, line.slice(end)] : parts;
}
