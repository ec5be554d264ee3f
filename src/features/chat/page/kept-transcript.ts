/**
 * A transcript as the text in which it is kept with its chat: markup that holds each bubble's own text, from which
 * the bubbles are made anew. It is parsed into a document that shows and runs nothing, never put into the page.
 */
import { isJsonObject } from '../../../json.ts';
import { readSign } from '../facts.ts';
import { agentBubble, type Bubble, noticeBubble, shownImage, userBubble } from './chats.ts';
import { toldTurn, type WrittenBatch } from './turn.ts';

export function writeTranscript(bubbles: readonly Bubble[]): string {
  const { body } = document.implementation.createHTMLDocument();
  const add = (parent: Element, tag: string, text = '') => {
    const element = body.ownerDocument.createElement(tag);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  const addArticle = (
    kind: Bubble['kind'],
    text: string,
    inner: (article: HTMLElement) => void = () => {},
  ) => {
    const article = add(body, 'article');
    article.dataset.kind = kind;
    inner(article);
    add(article, 'p', text);
  };
  for (const bubble of bubbles) {
    switch (bubble.kind) {
      case 'agent': {
        const { reply, lines, facts, failure, batches } = bubble.turn;
        addArticle('agent', reply.peek(), (article) => {
          for (const line of lines.peek()) add(article, 'li', line);
          const done = facts.peek();
          if (done) add(article, 'footer', done.text).dataset.sign = done.sign;
          if (batches.peek().length) article.dataset.batches = JSON.stringify(batches.peek().map(keptBatch));
        });
        if (failure.peek()) addArticle('notice', failure.peek());
        break;
      }
      case 'user':
        addArticle('user', bubble.text, (article) => {
          for (const { address, name } of bubble.images) {
            const image = add(article, 'img');
            image.setAttribute('src', address);
            image.setAttribute('alt', name);
          }
        });
        break;
      case 'notice':
        addArticle('notice', bubble.text);
    }
  }
  return body.innerHTML;
}

/** The bubbles of a kept transcript; none when the text is no such thing. */
export function readTranscript(markup: string): Bubble[] {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  return [...body.querySelectorAll<HTMLElement>(':scope > article')].flatMap((article): Bubble[] => {
    const text = article.querySelector('p')?.textContent ?? '';
    switch (article.dataset.kind) {
      case 'agent': {
        const lines = [...article.querySelectorAll('li')].map((line) => line.textContent);
        const done = article.querySelector('footer');
        const facts = done && { text: done.textContent, sign: readSign(done.dataset.sign) };
        const turn = toldTurn(text, lines, facts);
        turn.batches.value = readBatches(article.dataset.batches);
        return [agentBubble(turn)];
      }
      case 'user': {
        const images = [...article.querySelectorAll('img')].flatMap((image) =>
          shownImage({ dataUrl: image.getAttribute('src') ?? '', name: image.alt }),
        );
        return [userBubble(text, images)];
      }
      case 'notice':
        return [noticeBubble(text)];
      default:
        return [];
    }
  });
}

/** What was written stands in its files; here it is enough to name them, for Undo. */
const keptBatch = ({ id, files, isUndone }: WrittenBatch) => ({ id, files, isUndone });

function readBatches(json = '[]'): WrittenBatch[] {
  try {
    const batches: unknown = JSON.parse(json);
    return (Array.isArray(batches) ? batches.filter(isJsonObject) : []).map(({ id, files, isUndone }) => ({
      id: String(id),
      files: (Array.isArray(files) ? files.filter(isJsonObject) : []).map(({ path, name, plus, minus }) => ({
        path: String(path),
        name: String(name),
        plus: Number(plus),
        minus: Number(minus),
      })),
      actions: [],
      at: 0,
      isUndone: isUndone === true,
    }));
  } catch {
    return [];
  }
}
