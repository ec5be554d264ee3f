/**
 * A transcript as the text in which it is kept with its chat: markup that holds each bubble's own text, from which
 * the bubbles are made anew. It is parsed into a document that shows and runs nothing, never put into the page.
 */
import { agentBubble, type Bubble, nextBubbleId, shownImage } from './transcript.ts';

export function writeTranscript(bubbles: readonly Bubble[]): string {
  const { body } = document.implementation.createHTMLDocument();
  const add = (parent: Element, tag: string, text = '') => {
    const element = body.ownerDocument.createElement(tag);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  for (const bubble of bubbles) {
    const article = add(body, 'article');
    article.dataset.kind = bubble.kind;
    if (bubble.kind === 'agent') for (const line of bubble.lines.peek()) add(article, 'li', line);
    if (bubble.kind === 'user') {
      for (const { address, name } of bubble.images) {
        const image = add(article, 'img');
        image.setAttribute('src', address);
        image.setAttribute('alt', name);
      }
    }
    add(article, 'p', bubble.kind === 'agent' ? bubble.reply.peek() : bubble.text);
  }
  return body.innerHTML;
}

/** The bubbles of a kept transcript; none when the text is no such thing. */
export function readTranscript(markup: string): Bubble[] {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  return [...body.querySelectorAll<HTMLElement>(':scope > article')].flatMap((article): Bubble[] => {
    const text = article.querySelector('p')?.textContent ?? '';
    switch (article.dataset.kind) {
      case 'agent':
        return [
          agentBubble(
            text,
            [...article.querySelectorAll('li')].map((line) => line.textContent),
          ),
        ];
      case 'user': {
        const images = [...article.querySelectorAll('img')].flatMap((image) =>
          shownImage({ dataUrl: image.getAttribute('src') ?? '', name: image.alt }),
        );
        return [{ id: nextBubbleId(), kind: 'user', text, images }];
      }
      case 'notice':
        return [{ id: nextBubbleId(), kind: 'notice', text }];
      default:
        return [];
    }
  });
}
