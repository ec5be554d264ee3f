/*
 * Wires the chat page up, in one call. When a kept turn is read, its file names are mapped to
 * where they are now, and if it was cut short, the changes recorded under its id are fetched and
 * noted. Moves and undos then reach the turns of all open chats. The read listener is registered
 * before installKeeping runs.
 */
import { changesOfTurn, onUndone } from '../../changes/page/apply.ts';
import { placeNow } from '../../changes/page/given.ts';
import { onMoved } from '../../editor/page/events.ts';
import { movedPath } from '../../workspace/paths.ts';
import { commandsIn } from '../facts.ts';
import { addChatCommands } from './chat-tabs.tsx';
import { chats, turnsIn } from './chats.ts';
import { followAltKey } from './file-link.tsx';
import { followHistory } from './history.ts';
import { installKeeping } from './keeping.ts';
import { ELSEWHERE, NOT_FINISHED, onTurnRead } from './kept-transcript.ts';
import { followNames, noteMissing, noteUndone, openIn, type Turn } from './turn.ts';

export function installChat(): void {
  followAltKey();
  addChatCommands();
  followHistory();
  onTurnRead((turn) => {
    followNames(turn, placeNow);
    // That window notes it: written here as well, the chat would become two.
    if (turn.failure.peek() === ELSEWHERE) return;
    // A turn can have ended and still hold a command that did not, so the log is asked, too.
    const isCut = commandsIn(turn.log.peek()).some(({ end }) => end === 'did not finish');
    const isOpen = turn.failure.peek() === NOT_FINISHED || openIn(turn);
    if ((isCut || isOpen) && turn.id)
      void changesOfTurn(turn.id).then((earlier) => noteMissing(turn, earlier));
  });
  installKeeping();
  onMoved(({ from, to }) => {
    for (const turn of turns()) followNames(turn, (path) => movedPath(path, from, to));
  });
  onUndone((batch, result, only) => {
    for (const turn of turns()) noteUndone(turn, batch, result, only);
  });
}

const turns = (): Turn[] => chats.peek().flatMap(({ bubbles }) => turnsIn(bubbles.peek()));
