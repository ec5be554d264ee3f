/** Something that others hear of: `tell` runs what `on` was given, in its order. */
export function openNews<Told extends unknown[] = []>() {
  const listeners: ((...told: Told) => void)[] = [];
  return {
    on: (listener: (...told: Told) => void): void => void listeners.push(listener),
    tell(...told: Told): void {
      for (const listener of listeners) listener(...told);
    },
  };
}
