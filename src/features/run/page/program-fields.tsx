/** The fields of a form that says what is to be run or debugged. */
import './run.css';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { Program } from './program-form.ts';
import { SavedChoice } from './saved-choice.tsx';
import type { SavedForm } from './saved-form.ts';

interface ProgramFieldsProps {
  readonly of: SavedForm<Program>;
  readonly label: string;
  /** Stands in the list where nothing is saved. */
  readonly none: string;
  readonly placeholders: readonly [name: string, args: string];
  readonly runtimes: readonly { readonly id: string; readonly label: string }[];
  /** Of the list of what is saved and its three buttons; the other fields' begin with `part`. */
  readonly ids: readonly [choice: string, fresh: string, save: string, remove: string];
  readonly part: 'run' | 'debug';
  readonly onStart: () => void;
  /** Below the file: other ways to choose it. */
  readonly children: ComponentChildren;
}

export function ProgramFields({ of: form, runtimes, part, children, ...props }: ProgramFieldsProps) {
  const { runtime, targetPath, args } = form.now.value;
  const [nameHint, argsHint] = props.placeholders;
  const field = useRef<HTMLInputElement>(null);
  // All paths of a project begin alike.
  const showEnd = () => {
    const { current: input } = field;
    if (input && input !== document.activeElement) input.scrollLeft = input.scrollWidth;
  };
  useLayoutEffect(showEnd, [targetPath]);
  useLayoutEffect(() => {
    const watch = new ResizeObserver(showEnd);
    watch.observe(field.current!);
    return () => watch.disconnect();
  }, []);
  return (
    <SavedChoice of={form} label={props.label} none={props.none} ids={props.ids} placeholder={nameHint}>
      <select
        id={`${part}RuntimeSelect`}
        aria-label="Runtime"
        value={runtime}
        onChange={(event) => form.edit({ runtime: event.currentTarget.value })}
      >
        {!runtimes.some(({ id }) => id === runtime) && (
          <option value={runtime}>{runtime} (not available)</option>
        )}
        {runtimes.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
      <input
        ref={field}
        id={`${part}TargetPathInput`}
        class="run-path"
        title={targetPath}
        aria-label="File"
        aria-describedby={`${part}Hint`}
        placeholder="/workspace/path/to/script.js"
        spellcheck={false}
        value={targetPath}
        onInput={(event) => form.edit({ targetPath: event.currentTarget.value })}
        // The engine goes back to the beginning.
        onBlur={() => requestAnimationFrame(showEnd)}
      />
      {children}
      <input
        aria-label="Arguments"
        placeholder={argsHint}
        spellcheck={false}
        value={args}
        onInput={(event) => form.edit({ args: event.currentTarget.value })}
        onKeyDown={(event) => event.key === 'Enter' && props.onStart()}
      />
    </SavedChoice>
  );
}
