/*
 * Gives one element the drag handlers that take files, and a flag that is true while files hang
 * over it.
 */
import type { JSX, TargetedDragEvent } from 'preact';
import { useState } from 'preact/hooks';

type DropProps = Pick<JSX.IntrinsicElements['div'], 'onDragOver' | 'onDragLeave' | 'onDrop'>;

/** Takes files that are dropped anywhere on an element. */
export function useFileDrop(take: (files: readonly File[]) => void): DropProps & { isOver: boolean } {
  const [isOver, setIsOver] = useState(false);
  return {
    isOver,
    onDragOver(event: TargetedDragEvent<HTMLDivElement>) {
      if (!event.dataTransfer?.types.includes('Files')) return;
      // Without this the browser refuses the drop, and `onDrop` never comes.
      event.preventDefault();
      setIsOver(true);
    },
    onDragLeave(event: TargetedDragEvent<HTMLDivElement>) {
      // Moving onto a child fires a leave as well: the flag falls only when the pointer goes
      // outside, or to nothing.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsOver(false);
    },
    onDrop(event: TargetedDragEvent<HTMLDivElement>) {
      setIsOver(false);
      const files = [...(event.dataTransfer?.files ?? [])];
      if (files.length === 0) return;
      event.preventDefault();
      take(files);
    },
  };
}
