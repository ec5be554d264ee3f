/** One line that says how things stand. It keeps to its line, whatever it says: the tip has all of it. */
import { Chip, type Tone } from '../../../ui/controls.tsx';

export const State = ({ tone, children }: { readonly tone: Tone; readonly children: string }) => (
  <div class="git-state" data-tip={children}>
    <Chip tone={tone}>{children}</Chip>
  </div>
);
