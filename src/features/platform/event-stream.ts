/**
 * Reads the platform's event streams, whatever the pieces in which their text arrives.
 *
 * Each `data:` line is a JSON event of its own, also where one block holds several. A block counts once a
 * blank line has closed it, so a stream that breaks off never yields half an event.
 */
import { parseJson } from '../../json.ts';

export function createEventReader(onEvent: (event: unknown) => void): (text: string) => void {
  let unfinishedLine = '';
  let block: string[] = [];

  return (text) => {
    const lines = text.split('\n');
    lines[0] = unfinishedLine + lines[0];
    unfinishedLine = lines.pop()!;
    for (const line of lines) {
      if (line !== '' && line !== '\r') {
        if (line.startsWith('data:')) block.push(line.slice('data:'.length));
        continue;
      }
      const closed = block;
      block = [];
      for (const data of closed) {
        const event = parseJson(data);
        if (event !== undefined) onEvent(event);
      }
    }
  };
}
