/**
 * What somebody else wrote, as a person reads it before they agree: all of it can be read, and nothing in it hides the
 * rest. Signs that show nothing or turn the writing direction stand there by their numbers; empty room is closed up.
 */
import './whole-text.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { counted } from '../text.ts';

/** Between letters of some scripts, and in emoji, they belong to the writing. */
const OF_WRITING = String.raw`(?<=[^\0-\x7F\p{DI}]\uFE0F?)[\u200C\u200D\uFE0F]`;
const UNSEEN = String.raw`(?:(?!${OF_WRITING})(?!\r?\n|\t)[\p{DI}\p{Cc}\p{Zl}\p{Zp}])+`;
const SPACES = String.raw`[^\S\n]{40,}`;
const EMPTY_LINES = String.raw`(?<=\n)(?:[^\S\n]{0,39}\n){3,}`;
const HIDING = new RegExp(`(${UNSEEN}|${SPACES}|${EMPTY_LINES})`, 'u');

/** For a field, which shows no marks. */
export const withoutHidden = (text: string): string =>
  text
    .split(HIDING)
    .filter((_, at) => at % 2 === 0)
    .join(' ');

/** The text with marks in the place of what would hide something. */
export function Plain({ text }: { readonly text: string }) {
  const parts = text.split(HIDING);
  return (
    <>
      {parts.map((part, at) => {
        if (at % 2 === 0) return part;
        const lines = part.split('\n').length - 1;
        return [
          <mark key={at} class="whole-text-mark">
            {lines
              ? counted(lines, 'empty line')
              : /^[^\S\r]{40,}$/.test(part)
                ? counted(part.length, 'space')
                : numbersOf(part)}
          </mark>,
          lines > 0 && '\n',
        ];
      })}
    </>
  );
}

/** "U+200B ×3 U+202E" */
const numbersOf = (signs: string): string =>
  (signs.match(/(.)\1*/gsu) ?? [])
    .map((same) => {
      const [sign] = same;
      const count = same.length / sign!.length;
      const number = sign!.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0');
      return `U+${number}${count > 1 ? ` ×${count}` : ''}`;
    })
    .join(' ');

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
