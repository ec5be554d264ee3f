import { onUndone } from '../../changes/page/apply.ts';
import { addChatCommands } from './chat-tabs.tsx';
import { chats } from './chats.ts';
import { followAltKey } from './file-link.tsx';
import { followHistory } from './history.ts';
import { installKeeping } from './keeping.ts';
import { noteUndone } from './turn.ts';

export function installChat(): void {
  followAltKey();
  addChatCommands();
  followHistory();
  installKeeping();
  onUndone((batch, result, only) => {
    for (const bubble of chats.peek().flatMap(({ bubbles }) => bubbles.peek())) {
      if (bubble.kind === 'agent') noteUndone(bubble.turn, batch, result, only);
    }
  });
}
