/** How a pane of the settings dialog looks: a titled group of rows. */
import type { ComponentChildren } from 'preact';

interface CardProps {
  readonly title: string;
  /** A line under the title. */
  readonly about?: ComponentChildren;
  readonly children: ComponentChildren;
}

export function Card({ title, about, children }: CardProps) {
  return (
    <section class="settings-card" aria-label={title}>
      <h3>{title}</h3>
      {about && <p class="settings-about aside">{about}</p>}
      {children}
    </section>
  );
}

interface RowProps {
  readonly label: ComponentChildren;
  readonly hint?: ComponentChildren;
  readonly children: ComponentChildren;
}

/** A line with a control at its right end; a control that is labelled takes the label from `for`. */
export function Row({ label, hint, id, children }: RowProps & { readonly id?: string }) {
  return (
    <div class="settings-row row">
      <label for={id}>
        {label}
        {hint && <small>{hint}</small>}
      </label>
      {children}
    </div>
  );
}
