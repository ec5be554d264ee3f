import { onUndone } from '../../changes/page/apply.ts';
import { activeChat } from './chats.ts';
import { followAltKey } from './file-link.tsx';
import { noteUndone } from './turn.ts';

export function installChat(): void {
  followAltKey();
  onUndone((batch, result) => {
    for (const bubble of activeChat.peek().bubbles.peek()) {
      if (bubble.kind === 'agent') noteUndone(bubble.turn, batch, result);
    }
  });
}
