/** The button that a demo's last reply speaks of. It is there again when the chat comes back with its folder. */
import type { Turn } from '../../chat/page/turn.ts';
import { openBestPreview, width } from '../../preview/page/preview.ts';
import { windowSize } from '../../workbench/page/layout.ts';

const label = 'Open Live Preview';

export function offerPreview({ reply, offers }: Turn): void {
  if (reply.peek().includes(`**${label}**`)) offers.value = [{ label, run: showProduct }];
}

/** The first look at it deserves more room than a preview usually takes. */
function showProduct(): Promise<void> {
  const wanted = Math.round(windowSize.peek().width * 0.6);
  if (width.now.peek() < wanted) width.resize(wanted);
  return openBestPreview();
}
