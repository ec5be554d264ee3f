/**
 * Holds what is typed for a part of the page that still loads. Without it the keys would go to whatever had the
 * focus before: a command meant for a terminal into the open file.
 */
export function holdKeys(label: string): () => HeldKeys {
  const field = document.createElement('textarea');
  field.className = 'early-keys';
  field.ariaLabel = label;
  document.body.append(field);
  field.focus();
  return () => {
    const held = { text: field.value, isInUse: document.activeElement === field };
    field.remove();
    return held;
  };
}

export interface HeldKeys {
  readonly text: string;
  /** The person is still there, not somewhere else on the page. */
  readonly isInUse: boolean;
}
