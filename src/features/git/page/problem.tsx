/** Why the last step failed. It lies over what is there, so that no button moves, and not over what one needs next. */
import { X } from 'lucide-preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { onFreeEscape } from '../../../ui/escape.ts';
import { type Place, problem } from './act.ts';

export const Problem = ({ at }: { readonly at: Place }) =>
  problem.value?.at === at ? <Reason key={problem.value.text} text={problem.value.text} /> : null;

/** Who types ahead has not read it yet. */
const READ_MS = 1000;

function Reason({ text }: { readonly text: string }) {
  const element = useRef<HTMLDivElement>(null);
  const dismiss = () => void (problem.value = undefined);
  useLayoutEffect(() => onFreeEscape(dismiss), []);
  useEffect(() => {
    const press = ({ target }: Event) => element.current!.contains(target as Node) || dismiss();
    // It may lie over the message, and who goes on with that sees what they write. Who writes elsewhere has yet to see it.
    const covered = element.current!.parentElement!;
    const since = performance.now();
    const write = ({ timeStamp }: Event) => timeStamp - since > READ_MS && dismiss();
    addEventListener('pointerdown', press);
    covered.addEventListener('input', write);
    return () => {
      removeEventListener('pointerdown', press);
      covered.removeEventListener('input', write);
    };
  }, []);
  return (
    <div ref={element} class="git-problem" role="alert">
      <p>{text}</p>
      <IconButton icon={X} label="Dismiss" size={14} onClick={dismiss} />
    </div>
  );
}
