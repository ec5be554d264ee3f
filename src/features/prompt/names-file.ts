/**
 * Whether a prompt names a file as what to change. It has to be an order with the file's own name in it: "put the key
 * into .env", but not "read the port from .env", "add .env to .gitignore" or "set up the env". All else is a doubt.
 */

const START = `(?:^|[,;:–—-]\\s*|\\b(?:and|then|please|pls|just|also|now|let's|(?:can|could|would|will) you|(?:want|need|like) (?:you )?to)\\s+)`;
const ARTICLE = '(?:(?:the|an?|my|our|new)\\s+)*';
/** The text between has no other file in it, except the one that something is taken from. */
const BETWEEN = '(?:(?!\\S*\\.[a-z])\\S+\\s+|from\\s+\\S+\\s+)';
const END = '(?:\\s+file)?(?=$|[,;:!?)]|\\.(?:\\s|$)|\\s+(?:and|with|so|for|from|to|please|instead|then)\\b)';

const ORDERS = [
  `(?:create|make|write|rewrite|edit|change|update|modify|fix|fill|generate)\\s+${ARTICLE}`,
  `(?:add|put|write|move|save|store|append|paste|insert)\\s+${BETWEEN}{1,12}(?:to|into|in)\\s+${ARTICLE}`,
  `(?:set|change|update|replace|fix|remove|delete|define|rename)\\s+${BETWEEN}{1,4}in\\s+${ARTICLE}`,
];

const NO = /\b(?:not|never|no|without|stop|avoid)\b|n['’]t\b|\bdont\b/i;
const FENCED = /```[\s\S]*?(?:```|$)/g;

/** `isMeant` says whether a word, as typed, is the file's name or path. */
export function asksToChange(prompt: string, isMeant: (typed: string) => boolean): boolean {
  const sentences = prompt
    .replace(FENCED, '\n')
    .replace(/["'“”`@](?=\S)|(?<=\S)["“”`]/g, '')
    .split(/\n|(?<=[.!?])\s+/);
  return sentences.some((sentence) =>
    ORDERS.some((order) =>
      [
        ...sentence.matchAll(new RegExp(`${START}${order}(?<file>[^\\s,;:!?)]*[^\\s,;:!?).])${END}`, 'gi')),
      ].some((found) => isMeant(found.groups!.file!) && !NO.test(sentence.slice(0, found.index))),
    ),
  );
}
