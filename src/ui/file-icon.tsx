/** The small mark before a file's name: a few letters in the colour of its kind. */
import './file-icon.css';
import {
  FILE_ICON_SHORT_LABELS,
  type FileIconKind,
  getFileIconKind,
  SETTINGS_ICON_LEGEND_ITEMS,
} from './file-icons.ts';

export const FileIcon = ({ name }: { name: string }) => <KindIcon kind={getFileIconKind(name)} />;

const KindIcon = ({ kind }: { kind: FileIconKind }) => (
  <span class="file-icon" data-kind={kind} aria-hidden="true">
    {FILE_ICON_SHORT_LABELS[kind]}
  </span>
);

/** Explains the marks in the settings. */
export function IconLegend() {
  return (
    <ul class="icon-legend">
      {SETTINGS_ICON_LEGEND_ITEMS.map(([kind, label]) => (
        <li key={kind}>
          <KindIcon kind={kind} />
          {label}
        </li>
      ))}
    </ul>
  );
}
