import { changesOfTurn, onUndone } from '../../changes/page/apply.ts';
import { addChatCommands } from './chat-tabs.tsx';
import { chats } from './chats.ts';
import { followAltKey } from './file-link.tsx';
import { followHistory } from './history.ts';
import { installKeeping } from './keeping.ts';
import { NOT_FINISHED, onTurnRead } from './kept-transcript.ts';
import { noteMissing, noteUndone } from './turn.ts';

export function installChat(): void {
  followAltKey();
  addChatCommands();
  followHistory();
  onTurnRead((turn) => {
    const isOpen = turn.failure.peek() === NOT_FINISHED || turn.proposal.peek()?.state === 'open';
    if (isOpen && turn.id) void changesOfTurn(turn.id).then((earlier) => noteMissing(turn, earlier));
  });
  installKeeping();
  onUndone((batch, result, only) => {
    for (const bubble of chats.peek().flatMap(({ bubbles }) => bubbles.peek())) {
      if (bubble.kind === 'agent') noteUndone(bubble.turn, batch, result, only);
    }
  });
}
