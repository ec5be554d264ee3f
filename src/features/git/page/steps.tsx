/** Buttons that belong together, and beside them why the last step from there failed. */
import { X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { onFreeEscape } from '../../../ui/escape.ts';
import { problem } from './act.ts';

interface StepsProps {
  readonly name: string;
  readonly children: ComponentChildren;
}

export function Steps({ name, children }: StepsProps) {
  const { text, at } = problem.value ?? {};
  return (
    <div class="git-steps" data-steps={name}>
      {children}
      {text && at === name && <Problem key={text} text={text} />}
    </div>
  );
}

/** Between buttons and what they have to say. */
const GAP = 4;

/** It lies over what is there, so that no button moves. */
function Problem({ text }: { readonly text: string }) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { parentElement: steps, offsetHeight: height, style } = element.current!;
    const git = steps!.closest('.git')!;
    const view = git.getBoundingClientRect();
    const { top, bottom } = steps!.getBoundingClientRect();
    const [above, below] = [top - view.top, view.bottom - bottom];
    const files = git.querySelector('.git-changes')?.getBoundingClientRect();
    const isPastFiles = files !== undefined && top >= files.bottom;
    const isAbove = isPastFiles ? below < Math.min(height, above) : above >= Math.min(height, below);
    // At the foot of the changed files it covers no button that one may need next.
    const isInFiles = isPastFiles && files.bottom - Math.max(files.top, view.top) >= height;
    const end = isInFiles ? files.bottom : isAbove ? top - GAP : bottom + GAP + height;
    style.top = `${end - height - top}px`;
  }, []);
  const dismiss = () => void (problem.value = undefined);
  useLayoutEffect(() => onFreeEscape(dismiss), []);
  // It lies over files that one may need next.
  useEffect(() => {
    const press = ({ target }: Event) => element.current!.contains(target as Node) || dismiss();
    addEventListener('pointerdown', press);
    return () => removeEventListener('pointerdown', press);
  }, []);
  return (
    <div ref={element} class="git-problem" role="alert">
      <p>{text}</p>
      <IconButton icon={X} label="Dismiss" size={14} onClick={dismiss} />
    </div>
  );
}
