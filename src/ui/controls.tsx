/** Small controls that every feature shares. Their looks are in `controls.css`. */
import type { LucideIcon } from 'lucide-preact';
import type { ComponentChildren, JSX, TargetedEvent } from 'preact';
import { useId } from 'preact/hooks';
import { recordOf } from '../json.ts';
import { readStored, writeStored } from './storage.ts';

type ButtonProps = Omit<JSX.IntrinsicElements['button'], 'icon' | 'label' | 'type'>;

interface IconButtonProps extends ButtonProps {
  readonly icon: LucideIcon;
  /** What it does: read aloud, and shown as its tip. */
  readonly label: string;
  /** Shown in the label's place. */
  readonly tip?: string;
  /** A key chord, added to the tip. */
  readonly chord?: string;
  readonly size?: number;
}

/** A button that is only an icon. `aria-pressed` and `aria-expanded` show as they are set. */
export function IconButton({ icon: Icon, label, tip = label, chord, size = 16, ...props }: IconButtonProps) {
  return (
    <button
      type="button"
      {...props}
      class={`icon-button ${props.class ?? ''}`}
      aria-label={label}
      data-tip={chord ? `${tip} (${chord})` : tip}
    >
      <Icon size={size} />
    </button>
  );
}

interface LabelButtonProps extends ButtonProps {
  readonly icon: LucideIcon;
  readonly label: string;
}

/** A button with an icon before its words. */
export const LabelButton = ({ icon: Icon, label, ...props }: LabelButtonProps) => (
  <button type="button" {...props}>
    <Icon size={14} />
    {label}
  </button>
);

export type Tone = 'muted' | 'accent' | 'info' | 'ok' | 'warn' | 'danger';

/** One line that says in what state something is. */
export function Chip({ tone = 'muted', children }: { tone?: Tone; children?: ComponentChildren }) {
  return (
    <span class="chip" data-tone={tone}>
      {children}
    </span>
  );
}

interface FoldProps {
  readonly title: string;
  /** Page-storage key of the panel; with `name` it remembers whether the section is open. */
  readonly storageKey?: string;
  readonly name?: string;
  /** Until the person folds or unfolds it. */
  readonly open?: boolean;
  /** At the right end of its head: says how things stand, so that it can stay folded. */
  readonly state?: ComponentChildren;
  readonly children?: ComponentChildren;
}

/** A section that folds. */
export function Fold({ title, storageKey = '', name = title, open = true, state, children }: FoldProps) {
  const isOpen = () => loadFoldState(storageKey)[name] ?? open;
  // One that is open from the start tells of that, too, which nobody has chosen.
  const follow = ({ currentTarget }: TargetedEvent<HTMLDetailsElement>) => {
    if (currentTarget.open === isOpen()) return;
    if (storageKey) saveFold(storageKey, name, currentTarget.open);
    // At the foot of a panel it opens below what shows.
    if (currentTarget.open) currentTarget.scrollIntoView({ block: 'nearest' });
  };
  return (
    <details class="fold" open={isOpen()} onToggle={follow}>
      <summary>
        {title}
        {state}
      </summary>
      <div class="fold-body">{children}</div>
    </details>
  );
}

const loadFoldState = (key: string) => recordOf(readStored(key)) as Readonly<Record<string, boolean>>;

const saveFold = (key: string, name: string, open: boolean) =>
  writeStored(key, { ...loadFoldState(key), [name]: open });

interface FieldProps {
  readonly id?: string;
  readonly label: string;
  /** A line under the control. */
  readonly hint?: ComponentChildren;
  /** What is wrong with the value; takes the hint's place. */
  readonly problem?: string;
  readonly children: (ids: { id: string; 'aria-describedby': string }) => ComponentChildren;
}

/** A control with its label above and its hint below. */
export function Field({ id: given, label, hint, problem, children }: FieldProps) {
  const own = useId();
  const id = given ?? own;
  return (
    <div class="field">
      <label for={id}>{label}</label>
      {children({ id, 'aria-describedby': `${id}-hint` })}
      {/* The hint keeps its room while a problem covers it, so that nothing below moves. */}
      <div id={`${id}-hint`} class="field-hint" aria-live="polite">
        {hint && <div class={problem ? 'field-covered' : undefined}>{hint}</div>}
        {problem && <div class="field-problem">{problem}</div>}
      </div>
    </div>
  );
}

interface SwitchProps {
  readonly id?: string;
  readonly label: ComponentChildren;
  readonly hint?: ComponentChildren;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** A row that turns something on or off. */
export function Switch({ id, label, hint, checked, onChange }: SwitchProps) {
  return (
    <label class="switch">
      <span>
        {label}
        {hint && <small>{hint}</small>}
      </span>
      <input
        id={id}
        type="checkbox"
        role="switch"
        checked={checked}
        aria-checked={checked}
        onChange={(event) => onChange(event.currentTarget.checked)}
      />
    </label>
  );
}

interface EmptyProps {
  readonly icon?: LucideIcon;
  readonly title: string;
  /** What to do next, with its buttons. */
  readonly children?: ComponentChildren;
}

/** What a list or panel shows while it has nothing to show. */
export function Empty({ icon: Icon, title, children }: EmptyProps) {
  return (
    <div class="empty">
      {Icon && <Icon size={22} />}
      <p>{title}</p>
      {children}
    </div>
  );
}
