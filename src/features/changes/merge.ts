/** Brings two texts together that were made from the same one: the person's and the agent's. */
import { type LineChange, lineChanges } from '../editor/line-changes.ts';

export interface Merged {
  readonly text: string;
  /** Both have changed the same lines. There the agent's stand, and what the person has written is gone. */
  readonly takesOut: boolean;
}

export function mergeTexts(base: string, mine: string, agents: string): Merged {
  // Where the breaks are not all alike, they stay what they are: a part of their lines.
  const isMixed = /\r\n/.test(mine) && /(?<!\r)\n/.test(mine);
  const end = !isMixed && mine.includes('\r\n') ? '\r\n' : '\n';
  const linesOf = (text: string) => text.split(isMixed ? '\n' : /\r?\n/);
  const from = linesOf(base);
  const [own, other] = [mine, agents].map((text) => lineChanges(from, linesOf(text))) as [Changes, Changes];

  const lines: string[] = [];
  let takesOut = false;
  let at = 0;
  while (own.length || other.length) {
    const { ofOwn, ofOther, first, last } = nextPlace(own, other);
    const [here, there] = [ofOwn, ofOther].map((changes) => changed(from, first, last, changes));
    const isSame = here!.join('\n') === there!.join('\n');
    takesOut ||= ofOwn.length > 0 && ofOther.length > 0 && !isSame;
    lines.push(...from.slice(at, first), ...(ofOther.length ? there! : here!));
    at = last;
  }
  return { text: [...lines, ...from.slice(at)].join(end), takesOut };
}

type Changes = LineChange[];

/** Takes the first changes off both lists, with all that reach into one another. */
function nextPlace(own: Changes, other: Changes) {
  const ofOwn: Changes = [];
  const ofOther: Changes = [];
  const isFirst = (one: LineChange | undefined, two: LineChange | undefined) =>
    !!one && (!two || one.from < two.from || (one.from === two.from && one.to <= two.to));
  const begin = isFirst(own[0], other[0]) ? own[0]! : other[0]!;
  const first = begin.from;
  let last = begin.to;
  const reachesIn = (one: LineChange | undefined) =>
    !!one && (one === begin || (one.from < last && first < one.to));
  for (;;) {
    const [list, taken] = reachesIn(own[0]) ? [own, ofOwn] : reachesIn(other[0]) ? [other, ofOther] : [];
    if (!list) return { ofOwn, ofOther, first, last };
    const next = list.shift()!;
    taken!.push(next);
    last = Math.max(last, next.to);
  }
}

/** The lines `first` to before `last` with changes that lie among them. */
function changed(lines: readonly string[], first: number, last: number, changes: Changes): string[] {
  let at = first;
  const parts = changes.flatMap(({ from, to, put }) => {
    const before = lines.slice(at, from);
    at = to;
    return [...before, ...put];
  });
  return [...parts, ...lines.slice(at, last)];
}
