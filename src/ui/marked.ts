/** Who presses on something there, or marks words or has marked some, needs them where they are. */
export const isMarked = (area: Element): boolean =>
  area.matches(':active') || (String(getSelection()) !== '' && area.contains(getSelection()!.anchorNode));
