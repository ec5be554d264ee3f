/**
 * What somebody else wrote, as a person reads it before they agree: all of it can be read, and nothing in it hides the
 * rest. Signs that show nothing or turn the writing direction stand there by their numbers; empty room is closed up.
 */
import './whole-text.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { counted } from '../text.ts';
import { HIDING, numbersOf } from '../unseen.ts';

/** The text with marks in the place of what would hide something. */
export function Plain({ text }: { readonly text: string }) {
  const parts = text.split(HIDING);
  return (
    <>
      {parts.map((part, at) => {
        // "--" at the end of a line would be another option than the one that it begins.
        if (at % 2 === 0)
          return part.split(/(--\w)/).map((piece, i) =>
            i % 2 ? (
              <span key={i} class="whole-text-option">
                {piece}
              </span>
            ) : (
              piece
            ),
          );
        const lines = part.split('\n').length - 1;
        return [
          <mark key={at} class="whole-text-mark">
            {lines
              ? counted(lines, 'empty line')
              : /^(?:[^\S\r]|\u2800){40,}$/.test(part)
                ? counted(part.length, 'space')
                : numbersOf(part)}
          </mark>,
          lines > 0 && '\n',
        ];
      })}
    </>
  );
}

/** In a box that scrolls, and says so. */
export function WholeText({ text }: { readonly text: string }) {
  const box = useRef<HTMLPreElement>(null);
  const [isLong, setIsLong] = useState(false);
  useLayoutEffect(() => {
    const { current } = box;
    const look = () => setIsLong(current!.scrollHeight > current!.clientHeight + 1);
    const watch = new ResizeObserver(look);
    watch.observe(current!);
    look();
    return () => watch.disconnect();
  }, [text]);
  return (
    <div class="whole-text">
      <pre ref={box} dir="ltr" tabIndex={isLong ? 0 : undefined} data-selectable>
        <Plain text={text} />
      </pre>
      {isLong && <small>{text.length.toLocaleString('en')} characters: scroll to read them all.</small>}
    </div>
  );
}
