/** Text in which what was searched for stands out. */
interface MatchedProps {
  readonly text: string;
  /** In any letter case; blank marks nothing. */
  readonly query: string;
  /** Marks no match that begins before this character. */
  readonly from?: number;
}

export function Matched({ text, query, from = 0 }: MatchedProps) {
  const wanted = query.trim().toLowerCase();
  const lower = text.toLowerCase();
  // A few letters of other scripts have a longer lower case, and places would differ.
  const at = wanted && lower.length === text.length ? lower.indexOf(wanted, from) : -1;
  if (at < 0) return text;
  const end = at + wanted.length;
  return (
    <>
      {text.slice(0, at)}
      <mark>{text.slice(at, end)}</mark>
      {text.slice(end)}
    </>
  );
}
