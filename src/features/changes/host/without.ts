/** What a file would read like had one batch not changed it: the others and the person have gone on from there. */
import { mergeTexts } from '../../editor/merge.ts';
import type { BatchTexts } from '../channels.ts';

interface Without<T> {
  /** As the last batch has left it, and as that would have. */
  readonly after: string;
  readonly before: string;
  /** What the later ones would have found and left. */
  readonly later: readonly (BatchTexts & { readonly step: T })[];
}

/** `steps` are the changes from the first one of that batch on. Undefined where a later one has changed the same lines. */
export function textsWithout<T extends BatchTexts>(
  steps: readonly T[],
  isLeftOut: (step: T) => boolean,
): Without<T> | undefined {
  let [is, would] = [steps[0]!.before, steps[0]!.before];
  let isClear = true;
  const go = (next: string): string => {
    const { text, takesOut } = mergeTexts(is, would, next);
    isClear &&= !takesOut;
    is = next;
    would = text;
    return text;
  };
  const later = steps.flatMap((step) => {
    const before = go(step.before);
    if (!isLeftOut(step)) return { step, before, after: go(step.after) };
    is = step.after;
    return [];
  });
  return isClear ? { after: is, before: would, later } : undefined;
}
