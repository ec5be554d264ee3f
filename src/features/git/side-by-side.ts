/** A difference as two columns: what belongs together stands beside each other. */
import { type DiffLine, foldEqualLines } from '../changes/aligned-diff.ts';

/**
 * The lines of a folded or same stretch serve both columns. In a changed one either side may be
 * empty, as after a pure addition.
 */
export type Stretch =
  /** Folded away until somebody asks for it. */
  | { readonly kind: 'folded'; readonly lines: readonly DiffLine[] }
  | { readonly kind: 'same'; readonly lines: readonly DiffLine[] }
  | { readonly kind: 'changed'; readonly old: readonly DiffLine[]; readonly now: readonly DiffLine[] };

export function sideBySide(lines: readonly DiffLine[]): Stretch[] {
  return foldEqualLines(lines).flatMap((part): Stretch[] => {
    if (part.isFolded) return [{ kind: 'folded', lines: part.lines }];
    const runs: DiffLine[][] = [];
    for (const line of part.lines) {
      const last = runs.at(-1);
      // Only same or not same splits a run, so removed and added lines share one: same, removed,
      // added, added, same becomes runs of 1, 3 and 1, the middle with one old and two new lines.
      if (last && (last[0]!.kind === 'same') === (line.kind === 'same')) last.push(line);
      else runs.push([line]);
    }
    return runs.map((run) =>
      run[0]!.kind === 'same'
        ? { kind: 'same', lines: run }
        : {
            kind: 'changed',
            old: run.filter(({ kind }) => kind === 'removed'),
            now: run.filter(({ kind }) => kind === 'added'),
          },
    );
  });
}
