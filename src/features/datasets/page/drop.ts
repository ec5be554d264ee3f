/** Hands a file that was dropped on the page to the host, which cannot know where it came from. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { base64Of, readAsDataUrl } from '../../../ui/data-url.ts';
import type { PickedFile } from '../channels.ts';

const PIECE_BYTES = 3 * 2 ** 20;

/** `tell` hears how much of it is there, from 0 to 1. Undefined when another file was dropped meanwhile. */
export const sendDroppedFile = newest(
  async (
    signal,
    file: File,
    tell: (part: number) => void,
  ): ReturnType<typeof desktopIDE.enterpriseBridgePickImportFile> => {
    for (let from = 0; ; from += PIECE_BYTES) {
      tell(from / file.size || 0);
      const data = base64Of(await readAsDataUrl(file.slice(from, from + PIECE_BYTES)));
      // Its pieces would end up in the other file.
      signal.throwIfAborted();
      const isLast = from + PIECE_BYTES >= file.size;
      const piece = { name: file.name, data, isFirst: from === 0, isLast };
      const answer = await desktopIDE.enterpriseBridgeDropFile(piece);
      signal.throwIfAborted();
      if (!answer.ok || isLast) return answer as { ok: true } & PickedFile;
    }
  },
);
