/**
 * A text leaves because a prompt names it, also where that says "members.csv is only for me", and stays here for "Nobody understands
 * notes.md": nobody can list all ways to put it. So both show before the prompt is sent, and a click says the other.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { activeChat, promptsIn } from '../../chat/page/chats.ts';
import { promptText, rewritePrompt } from '../../composer/page/composer.ts';
import { withoutPasted } from '../../composer/page/pasted.ts';
import { noteNamed } from '../../context/page/draft.ts';
import { filesOfFolders } from '../../context/page/mentions.ts';
import { inFront } from '../../context/page/sendable.ts';
import { filesMeantBy, namedIn } from '../../context/page/targets.ts';
import { createAudit } from '../../context/redact.ts';
import { isCode } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import { isKept } from './kept-texts.ts';
import { MOST_SENT } from './request.ts';

/** In ms: in a large project looking for names takes a while. */
const PAUSE = 100;

interface Named {
  readonly isRead: boolean;
  /** From the open folder on. */
  readonly names: readonly string[];
}

/** What goes along with a prompt for its name alone, neither code nor in view, and what stays here for its words. */
async function filesNamed(prompt: string): Promise<Named[]> {
  const audit = createAudit();
  await refreshTree();
  noteNamed(audit, [prompt, ...promptsIn(activeChat.peek().bubbles.peek()).slice(0, MOST_SENT)]);
  const inView = inFront();
  const mentioned = filesOfFolders(prompt);
  const paths = [...new Set([...audit.shown, ...mentioned])].filter(
    (path) => !inView.has(path) && !audit.ruledOut.has(path),
  );
  const answers = await Promise.all(paths.map(isKept));
  // What was ruled out long ago, and would stay here anyway, is no news.
  const said = new Set([...namedIn(withoutPasted(prompt)), ...mentioned]);
  const isNews = async (path: string) =>
    said.has(path) || inView.has(path) || (await desktopIDE.readForAgent({ path, isUnasked: true })).ok;
  const ruledOut = [...audit.ruledOut];
  const news = await Promise.all(ruledOut.map(isNews));
  const known = [...audit.shown, ...ruledOut];
  const isKnown = (path: string) => inView.has(path) || known.some((one) => basename(one) === basename(path));
  // "Header" and "test" are words like any other.
  const isName = (path: string) => /\d|^readme/i.test(basename(path));
  const isMeant = (path: string) => !isCode(path) && !isKnown(path) && isName(path);
  const meant = filesMeantBy(withoutPasted(prompt)).filter(isMeant);
  const stays = await Promise.all(meant.map(isKept));
  const unread = [...alikeIn(prompt, known), ...meant.filter((_, at) => stays[at])];
  const namesOf = (all: readonly string[]) => all.map((path) => relativePath(folder.peek(), path));
  return [
    { isRead: true, names: namesOf(paths.filter((_, at) => answers[at])) },
    { isRead: false, names: namesOf(ruledOut.filter((_, at) => news[at])) },
    ...namesOf([...new Set(unread)]).map((name) => ({ isRead: false, names: [name] })),
  ];
}

const MOST_ALIKE = 5;

/** Of several texts that bear a name none is read until the prompt says which. */
function alikeIn(prompt: string, known: readonly string[]): string[] {
  const said = withoutPasted(prompt).toLowerCase();
  const isOpen = (name: string) =>
    said.includes(name.toLowerCase()) && !isCode(name) && !known.some((path) => basename(path) === name);
  const paths = workspaceFiles.peek().flatMap(({ name, fullPath }) => (isOpen(name) ? fullPath : []));
  return paths.filter((path) => namedIn(said, [path]).size).slice(0, MOST_ALIKE);
}

export function NamedNote() {
  const text = promptText.value;
  const [found, setFound] = useState<readonly Named[]>([]);
  // A new file may bear a name that stands there already.
  const [changes, setChanges] = useState(0);
  useEffect(() => desktopIDE.onFilesChanged(() => setChanges((count) => count + 1)), []);
  const wanted = useRef(0);
  const isLooking = useRef(false);
  useEffect(() => {
    wanted.current++;
    // Who types fluently and sends at once sees it as well: no key holds the next look up.
    const look = async () => {
      isLooking.current = true;
      for (let seen = 0; seen !== wanted.current; ) {
        seen = wanted.current;
        const prompt = promptText.peek();
        const named = prompt.trim() ? await filesNamed(prompt).catch(() => undefined) : [];
        if (named) setFound(named);
        await new Promise((resolve) => setTimeout(resolve, PAUSE));
      }
      isLooking.current = false;
    };
    if (!isLooking.current) void look();
  }, [text, changes]);
  if (!text) return null;
  return found.map(({ isRead, names }) => {
    if (!names.length) return null;
    const linesWith = (verb: string) => names.map((name) => `${verb} ${name}.`);
    const [said, next] = isRead ? ['Read', 'Do not read'] : ['Do not read', 'Read'];
    // What the prompt ends in may be somebody else's line. An earlier click's gives way.
    const turn = (written: string) => {
      const others = written.trimEnd().split('\n');
      return [...others.filter((line) => !linesWith(said!).includes(line)), ...linesWith(next!)].join('\n');
    };
    return (
      <p key={`${isRead} ${names}`} class="composer-note" role="status">
        The agent {isRead ? 'reads' : 'does not read'} {names.join(', ')}.{' '}
        <button type="button" class="composer-hide" onClick={() => rewritePrompt(turn)}>
          {isRead ? `Keep ${names.length > 1 ? 'them' : 'it'} here` : 'Let it'}
        </button>
      </p>
    );
  });
}
