/** The lines (1-based) after a change of their text: what stood on them before stands on them still. */
export function followLines(lines: readonly number[], before: string, after: string): number[] {
  const old = before.split('\n');
  const now = after.split('\n');
  const most = Math.min(old.length, now.length);
  let above = 0;
  while (above < most && old[above] === now[above]) above++;
  let below = 0;
  while (below < most - above && old.at(-1 - below) === now.at(-1 - below)) below++;
  const last = now.length - below;
  const moved = lines.flatMap((line) => {
    if (line <= above) return line;
    if (line > old.length - below) return line + now.length - old.length;
    return last > above ? Math.min(line, last) : [];
  });
  return [...new Set(moved)];
}
