/**
 * Reads the platform's event streams, whatever the pieces in which their text arrives.
 *
 * Each `data:` line is a JSON event of its own, also where one block holds several. A block counts once a
 * blank line has closed it, so a stream that breaks off never yields half an event.
 *
 * The reader gives back the last line that is no event: with it the platform may have said no in place of a stream.
 */
import { parseJson } from '../../json.ts';

export function createEventReader(onEvent: (event: unknown) => void): (text: string) => string {
  let unfinishedLine = '';
  let block: string[] = [];
  let other = '';

  return (text) => {
    const lines = text.split('\n');
    lines[0] = unfinishedLine + lines[0];
    unfinishedLine = lines.pop()!;
    for (const line of lines) {
      if (line !== '' && line !== '\r') {
        if (line.startsWith('data:')) block.push(line.slice('data:'.length));
        else other = line;
        continue;
      }
      const closed = block;
      block = [];
      for (const data of closed) {
        const event = parseJson(data);
        if (event !== undefined) onEvent(event);
      }
    }
    return unfinishedLine || other;
  };
}
