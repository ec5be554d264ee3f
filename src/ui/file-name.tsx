/** Names of files and folders. The end tells long ones apart: it stays where there is too little room. */
import './file-name.css';

const KEPT_END = 12;

export const FileName = ({ name }: { name: string }) =>
  name.length < 2 * KEPT_END ? (
    <span class="file-name">{name}</span>
  ) : (
    <span class="file-name file-name-long">
      <span>{name.slice(0, -KEPT_END)}</span>
      <span>{name.slice(-KEPT_END)}</span>
    </span>
  );

/** The folder beside a name: many have the beginning in common, which is cut. */
export const FolderName = ({ path }: { path: string }) => (
  <span class="folder-name">
    {/* Its own signs stay in their order. */}
    <bdi>{path}</bdi>
  </span>
);
