/**
 * Finds tags that do not fit together. What the language lets people leave out, like `</li>`, is no fault, and what
 * looks like a tag in a comment or a script is none.
 */
export interface HtmlProblem {
  /** Place of the tag in the text. */
  readonly start: number;
  readonly end: number;
  readonly severity: 'error' | 'warning';
  readonly message: string;
}

type Words = ReadonlySet<string>;
const words = (text: string): Words => new Set(text.split(' '));

const VOID = words('area base br col embed frame hr img input link meta param source track wbr');
const MAY_STAY_OPEN = words(
  'li dt dd p rt rp optgroup option colgroup caption thead tbody tfoot tr td th html head body',
);
/** These are there even where nobody opens them. */
const MAY_STAY_OUT = words('html head body tbody colgroup p');
/** What stands in them is text up to their end. */
const RAW = words('script style textarea title xmp iframe noembed noframes');

/** Where a program writes the page, its tags need not fit together in the text. */
const TEMPLATE = /<\?(?:php|=)|<%|\{%|\{\{[#/^]/;

const MOST = 40;
const MOST_UNCLOSED = 8;

interface Tag {
  readonly name: string;
  readonly start: number;
  readonly end: number;
}

export function lintHtmlTextLocally(text: string): HtmlProblem[] {
  if (TEMPLATE.test(text)) return [];
  const problems: HtmlProblem[] = [];
  const error = ({ start, end }: Tag, message: string) =>
    problems.push({ start, end, severity: 'error', message });
  const unclosed = ({ name, start, end }: Tag): HtmlProblem => ({
    start,
    end,
    severity: 'warning',
    message: `Unclosed <${name}> tag`,
  });

  const open: Tag[] = [];
  /** What is wrong with these has been said. */
  const told = new Set<Tag>();
  const isMissed = (tag: Tag) => !MAY_STAY_OPEN.has(tag.name) && !told.has(tag);
  const close = (tag: Tag) => {
    const at = open.findLastIndex(({ name }) => name === tag.name);
    const last = open.findLast((other, index) => index > at && isMissed(other));
    if (at < 0 && MAY_STAY_OUT.has(tag.name)) return;
    if (last) error(tag, `Mismatched tag: expected </${last.name}>, found </${tag.name}>`);
    else if (at < 0) error(tag, `Unexpected closing tag </${tag.name}>`);
    if (at >= 0) open.length = at;
    else if (last) told.add(last);
  };

  for (const { isClosing, isWhole, isEmpty, ...tag } of tagsIn(text)) {
    if (problems.length >= MOST) return problems;
    if (!isWhole) {
      problems.push(unclosed(tag));
      told.add(tag);
    }
    if (isClosing) close(tag);
    else if (!isEmpty && !VOID.has(tag.name)) open.push(tag);
  }
  const left = open.filter(isMissed).slice(-MOST_UNCLOSED);
  return [...problems, ...left.map(unclosed)].slice(0, MOST);
}

interface FoundTag extends Tag {
  readonly isClosing: boolean;
  /** It ends with "/>". */
  readonly isEmpty: boolean;
  /** Its ">" is there. */
  readonly isWhole: boolean;
}

const NEXT = /<!--|<!\[CDATA\[|<(\/?)([a-z][^\s/>"'<=]*)/gi;

function* tagsIn(text: string): Generator<FoundTag> {
  const next = new RegExp(NEXT);
  const skipTo = (end: string) => {
    const at = text.indexOf(end, next.lastIndex);
    next.lastIndex = at < 0 ? text.length : at + end.length;
  };
  for (let found = next.exec(text); found; found = next.exec(text)) {
    const [opening, slash, name = ''] = found;
    if (opening === '<!--') skipTo('-->');
    else if (!name) skipTo(']]>');
    else {
      const end = endOfTag(text, next.lastIndex);
      const tag = {
        name: name.toLowerCase(),
        start: found.index,
        end: end.isWhole ? end.at : next.lastIndex,
        isClosing: slash === '/',
        isEmpty: text[end.at - 2] === '/' && end.isWhole,
        isWhole: end.isWhole,
      };
      next.lastIndex = end.at;
      yield tag;
      if (tag.isClosing || tag.isEmpty || !RAW.has(tag.name)) continue;
      const raw = new RegExp(`</${tag.name}(?=[\\s/>])`, 'gi');
      raw.lastIndex = end.at;
      next.lastIndex = raw.exec(text)?.index ?? text.length;
    }
  }
}

/** Behind the ">" of a tag; without one, where the next tag begins or the text ends. */
function endOfTag(text: string, from: number): { at: number; isWhole: boolean } {
  for (let at = from; at < text.length; at++) {
    const letter = text[at];
    if (letter === '>') return { at: at + 1, isWhole: true };
    if (letter === '<') return { at, isWhole: false };
    // only a value is quoted: a lone quote is a slip, not the start of one
    if ((letter === '"' || letter === "'") && /=\s*$/.test(text.slice(Math.max(from, at - 8), at))) {
      const end = text.indexOf(letter, at + 1);
      if (end < 0) return { at: text.length, isWhole: false };
      at = end;
    }
  }
  return { at: text.length, isWhole: false };
}
