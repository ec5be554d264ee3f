/**
 * A text leaves because a prompt names it, also where that says "I can't show you members.csv": nobody can list all ways to put it. So
 * it shows before the prompt is sent.
 */
import { useEffect, useState } from 'preact/hooks';
import { activeChat, promptsIn } from '../../chat/page/chats.ts';
import { promptText, rewritePrompt } from '../../composer/page/composer.ts';
import { noteNamed } from '../../context/page/draft.ts';
import { inFront } from '../../context/page/sendable.ts';
import { createAudit } from '../../context/redact.ts';
import { isCode } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { relativePath } from '../../workspace/paths.ts';
import { isKept } from './kept-texts.ts';
import { MOST_SENT } from './request.ts';

/** In ms: in a large project looking for names takes a while. */
const QUIET = 200;

/** What goes along with a prompt for its name alone: neither code nor in view. */
async function textsNamed(prompt: string): Promise<string[]> {
  const audit = createAudit();
  await refreshTree();
  noteNamed(audit, [prompt, ...promptsIn(activeChat.peek().bubbles.peek()).slice(0, MOST_SENT)]);
  const inView = inFront();
  const paths = [...audit.shown].filter((path) => !isCode(path) && !inView.has(path));
  const answers = await Promise.all(paths.map(isKept));
  return paths.filter((_, at) => answers[at]).map((path) => relativePath(folder.peek(), path));
}

export function NamedNote() {
  const text = promptText.value;
  const [names, setNames] = useState<readonly string[]>([]);
  useEffect(() => {
    let isLeft = false;
    const look = async () => {
      const found = text.trim() ? await textsNamed(text) : [];
      if (!isLeft) setNames(found);
    };
    const timer = setTimeout(look, QUIET);
    return () => {
      isLeft = true;
      clearTimeout(timer);
    };
  }, [text]);
  if (!names.length || !text) return null;
  // What it ends in may be somebody else's line.
  const keep = (written: string) =>
    [written.trimEnd(), ...names.map((name) => `Do not read ${name}.`)].join('\n');
  return (
    <p class="composer-note" role="status">
      The agent reads {names.join(', ')}.{' '}
      <button type="button" class="composer-hide" onClick={() => rewritePrompt(keep)}>
        Keep {names.length > 1 ? 'them' : 'it'} here
      </button>
    </p>
  );
}
