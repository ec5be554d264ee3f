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
import type { MentionCandidate, MentionKind } from '../mention-menu.ts';
import { applyMention, mentionList, mentionMenu } from './mentions.ts';

/**
 * Partial on purpose: a kind that is not listed here gets the icon of a file, chosen by the
 * candidate's primary text.
 */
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

/**
 * Takes the ref and not the element, because the box may not be mounted yet when this draws; it is
 * read only when a row is chosen.
 */
export function MentionMenu({ box }: { readonly box: { readonly current: HTMLTextAreaElement | null } }) {
  // As a boolean it changes only on opening and closing, so the effect below does not run again
  // for each letter that narrows the list.
  const isOpen = mentionMenu.value !== undefined;
  const element = useRef<HTMLDivElement>(null);
  // A popover stays invisible until it is shown; a layout effect does that before the browser
  // paints. When the menu closes, the ref is null and nothing is called.
  useLayoutEffect(() => element.current?.showPopover(), [isOpen]);
  // Removing the element is what closes the popover: being manual, it does not go away on Escape
  // or a click elsewhere by itself.
  if (!isOpen) return null;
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
            <span class="mention-where cut aside">{item.secondary}</span>
          </div>
        )}
      </ListView>
    </div>
  );
}
