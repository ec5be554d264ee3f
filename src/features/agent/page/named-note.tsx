/**
 * A text leaves because a prompt names it, also where that says "members.csv is only for me", and stays here for "Nobody understands
 * notes.md": nobody can list all ways to put it. So both show before the prompt is sent, and a click says the other.
 */
import { useEffect, useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { activeChat, promptsIn } from '../../chat/page/chats.ts';
import { promptText, rewritePrompt } from '../../composer/page/composer.ts';
import { attachedImages } from '../../composer/page/images.ts';
import { withoutPasted } from '../../composer/page/pasted.ts';
import { hear, inFront } from '../../context/page/asked.ts';
import { type Fate, fateWhileTyping } from '../../context/page/sendable.ts';
import { filesMeantBy, namedIn } from '../../context/page/targets.ts';
import type { Asked } from '../../workspace/asked.ts';
import type { WorkspaceTreeNode } from '../../workspace/channels.ts';
import { isCode } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { places, refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import { MOST_SENT } from './request.ts';

/** In ms: in a large project looking for names takes a while. */
const PAUSE = 100;

interface Named {
  readonly isRead: boolean;
  /** From the open folder on. */
  readonly names: readonly string[];
}

/** What goes along with a prompt though it is neither code nor in view, and what stays here for its words. */
async function textsSpokenOf(prompt: string): Promise<Named[]> {
  await refreshTree();
  const inView = inFront();
  const asked = hear([prompt, ...promptsIn(activeChat.peek().bubbles.peek()).slice(0, MOST_SENT)], inView);
  const namesOf = async (paths: Iterable<string>, isTold: (fate: Fate) => boolean) => {
    const all = [...paths];
    const fates = await Promise.all(all.map((path) => fateWhileTyping(path, asked)));
    return all.filter((_, at) => isTold(fates[at]!)).map((path) => relativePath(folder.peek(), path));
  };
  const named = [...asked.shown].filter((path) => !inView.shown.has(path));
  // What is kept here stays so under its earlier names.
  const kept = [...asked.ruledOut].filter((path) => places.peek().has(path));
  const [read, ruledOut, unasked] = await Promise.all([
    namesOf(named, ({ why, isNote }) => !why && isNote),
    namesOf(kept, ({ why }) => why === 'ruled out'),
    namesOf(perhapsMeant(prompt, asked), ({ why }) => why === 'unasked'),
  ]);
  return [
    ...Array.from(asked.said, ([name, state]) => ({ isRead: state !== '', names: [name] })),
    { isRead: true, names: read },
    { isRead: false, names: ruledOut },
    ...unasked.map((name) => ({ isRead: false, names: [name] })),
  ];
}

const MOST_ALIKE = 5;

/** Of several texts that bear a name none is read until the prompt says which, and "level 3" may mean one or not. */
function perhapsMeant(prompt: string, { shown, ruledOut }: Asked): Set<string> {
  const said = withoutPasted(prompt);
  const known = new Set([...shown, ...ruledOut].map((path) => basename(path)));
  const isOpen = (path: string) => !isCode(path) && !known.has(basename(path));
  const written = said.toLowerCase();
  const isWritten = ({ name, fullPath }: WorkspaceTreeNode) =>
    written.includes(name.toLowerCase()) && isOpen(fullPath) && namedIn(said, [fullPath]).size > 0;
  const alike = workspaceFiles
    .peek()
    .filter(isWritten)
    .map(({ fullPath }) => fullPath);
  // "Header" and "test" are words like any other.
  const meant = filesMeantBy(said).filter((path) => isOpen(path) && /\d|^readme/i.test(basename(path)));
  return new Set([...alike.slice(0, MOST_ALIKE), ...meant]);
}

const MOST_SHOWN = 5;

/** "@docs" may stand for dozens. */
function Names({ names }: Pick<Named, 'names'>) {
  if (names.length <= MOST_SHOWN + 1) return <>{names.join(', ')}</>;
  return (
    <span data-tip={names.join('\n')}>
      {names.slice(0, MOST_SHOWN).join(', ')} and {names.length - MOST_SHOWN} more
    </span>
  );
}

/** A picture without a word is a prompt, too. */
const isWritten = (): boolean => promptText.value.trim() !== '' || attachedImages.value.length > 0;

export function NamedNote() {
  const [found, setFound] = useState<readonly Named[]>([]);
  const isEmpty = !isWritten();
  useEffect(() => {
    if (isEmpty) return setFound([]);
    let seen = '';
    let isOver = false;
    // While a prompt stands there, new files may come that bear a name in it, and a terminal may say more.
    const look = async () => {
      while (!isOver) {
        const { shown, said } = inFront();
        const now = JSON.stringify([promptText.peek(), ...shown, ...said]);
        if (now !== seen) {
          seen = now;
          await textsSpokenOf(promptText.peek()).then(
            (named) => isOver || setFound(named),
            () => {},
          );
        }
        await new Promise((resolve) => setTimeout(resolve, PAUSE));
      }
    };
    void look();
    const leave = desktopIDE.onFilesChanged(() => void (seen = ''));
    return () => {
      leave();
      isOver = true;
    };
  }, [isEmpty]);
  if (isEmpty) return null;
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
        The agent {isRead ? 'reads' : 'does not read'} <Names names={names} />.{' '}
        <button type="button" class="composer-hide" onClick={() => rewritePrompt(turn)}>
          {isRead ? `Keep ${names.length > 1 ? 'them' : 'it'} here` : 'Let it'}
        </button>
      </p>
    );
  });
}
