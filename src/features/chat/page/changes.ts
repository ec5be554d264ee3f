/** The card below the transcript that offers a turn's file changes, or to undo them once they are applied. */
import { type ReadonlySignal, signal } from '@preact/signals';
import type { ChangedFile } from '../../changes/actions.ts';
import { running } from '../../composer/page/composer.ts';

export type ProposedChanges = {
  /** How many changes are offered, or how many files were changed. */
  readonly count: number;
  readonly files: readonly ChangedFile[];
} & (
  | {
      readonly state: 'proposed';
      /** Ends when the review has ended. */
      readonly review: () => Promise<unknown>;
    }
  | { readonly state: 'applied'; readonly undo: () => Promise<unknown> }
);

const card = signal<ProposedChanges | null>(null);
export const proposedChanges: ReadonlySignal<ProposedChanges | null> = card;

let latest = 0;

/**
 * Shows the card that `prepare` makes, which may have to read files first; null for none. Of several, the last
 * one asked for stays; none shows while a run is active.
 */
export async function offerChanges(prepare: () => Promise<ProposedChanges | null>): Promise<void> {
  clearChanges();
  if (running.peek()) return;
  const mine = latest;
  const made = await prepare().catch(() => null);
  if (mine === latest && !running.peek()) card.value = made;
}

/** Takes the card away, also one that is still being prepared. A new run does so by itself. */
export function clearChanges(): void {
  latest += 1;
  card.value = null;
}

running.subscribe((isRunning) => {
  if (isRunning) clearChanges();
});
