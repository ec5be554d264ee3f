import { patternFor } from '../text.ts';

/** Text in which what was searched for stands out. */
interface MatchedProps {
  readonly text: string;
  /** In any letter case; blank marks nothing. */
  readonly query: string;
  /** Marks no match that begins before this character. */
  readonly from?: number;
}

export function Matched({ text, query, from = 0 }: MatchedProps) {
  const wanted = query.trim();
  const match = wanted ? patternFor(wanted).exec(text.slice(from)) : null;
  if (!match) return text;
  const at = from + match.index;
  const end = at + match[0].length;
  return (
    <>
      {text.slice(0, at)}
      <mark>{text.slice(at, end)}</mark>
      {text.slice(end)}
    </>
  );
}
