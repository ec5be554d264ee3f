/** Draws the menu behind an "@" over the composer; the prompt keeps the focus and the keys. */
import {
  Bold,
  FileText,
  Folder,
  Fullscreen,
  GitFork,
  Globe,
  Lightbulb,
  type LucideIcon,
  TriangleAlert,
  ZoomIn,
} from 'lucide-preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { ListView } from '../../../ui/list-view.tsx';
import { placeElement } from '../../../ui/place.ts';
import type { MentionCandidate, MentionKind } from '../mention-menu.ts';
import { applyMention, mentionList, mentionMenu } from './mentions.ts';

const KIND_ICONS: Partial<Record<MentionKind, LucideIcon>> = {
  web: Globe,
  codebase: ZoomIn,
  selection: Fullscreen,
  git: GitFork,
  docs: FileText,
  problems: TriangleAlert,
  memories: Lightbulb,
  folder: Folder,
  symbol: Bold,
};

function MentionIcon({ item }: { item: MentionCandidate }) {
  const Icon = KIND_ICONS[item.kind];
  if (!Icon) return <FileIcon name={item.primary} />;
  return <Icon size={16} />;
}

interface Props {
  /** What the menu stands over. */
  readonly anchor: { readonly current: HTMLElement | null };
  readonly box: { readonly current: HTMLTextAreaElement | null };
}

const MAX_HEIGHT = 320;

export function MentionMenu({ anchor, box }: Props) {
  const open = mentionMenu.value;
  const element = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const menu = element.current;
    if (!menu || !open) return;
    const place = () => {
      const over = anchor.current!.getBoundingClientRect();
      menu.style.width = `${Math.max(180, over.width)}px`;
      menu.style.maxHeight = `${Math.min(MAX_HEIGHT, Math.max(120, window.innerHeight - 24))}px`;
      const fitsAbove = over.top - menu.offsetHeight - 6 >= 8;
      placeElement(menu, over, fitsAbove ? 'above' : 'below', 6);
    };
    menu.showPopover();
    place();
    const moved = new AbortController();
    window.addEventListener('resize', place, { signal: moved.signal });
    window.addEventListener('scroll', place, { capture: true, passive: true, signal: moved.signal });
    return () => moved.abort();
  }, [open, anchor]);

  if (!open) return null;
  return (
    <div ref={element} class="menu mention-menu" popover="manual">
      <ListView
        list={mentionList}
        label="Mentions"
        hasField
        attributesOf={({ title }) => ({ 'data-tip': title, 'data-tip-place': 'beside' })}
        onChoose={(item) => box.current && applyMention(box.current, item)}
      >
        {(item) => (
          <div class="menu-row mention">
            <MentionIcon item={item} />
            <span class="menu-label">{item.primary}</span>
            <span class="mention-where">{item.secondary}</span>
          </div>
        )}
      </ListView>
    </div>
  );
}
