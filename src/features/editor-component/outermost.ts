type Node<Inner extends string> = { [key in Inner]?: Node<Inner>[] };

const MOST = 5_000;

/**
 * The first thousands of an outline, from the outside in. The page takes in the whole outline after each pause in
 * typing: in a lock file of some megabytes it would stand still for half a second.
 */
export function outermost<Inner extends string, Item extends Node<Inner>>(
  items: Item[],
  inner: Inner,
): Item[] {
  const kept = items.slice(0, MOST);
  const all: Node<Inner>[] = [...kept];
  for (const item of all) {
    item[inner] = item[inner]?.slice(0, MOST - all.length);
    all.push(...(item[inner] ?? []));
  }
  return kept;
}
