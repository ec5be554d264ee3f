/** Names of files and folders. The end tells long ones apart: it stays where there is too little room. */
import './file-name.css';
import { withNumbers } from '../unseen.ts';

const KEPT_END = 12;

export function FileName({ name }: { name: string }) {
  // A sign that turns the writing direction has a program pass for a picture.
  const shown = withNumbers(name).replace(/[\n\t]/g, ' ');
  return shown.length < 2 * KEPT_END ? (
    <span class="file-name">{shown}</span>
  ) : (
    <span class="file-name file-name-long">
      <span>{shown.slice(0, -KEPT_END)}</span>
      <span>{shown.slice(-KEPT_END)}</span>
    </span>
  );
}

/** The folder beside a name: many have the beginning in common, which is cut. */
export const FolderName = ({ path }: { path: string }) => (
  <span class="folder-name">
    {/* Its own signs stay in their order. */}
    <bdi>{path}</bdi>
  </span>
);

/** A name and the folder that it lies in, which gives way first. */
export function PathName({ path }: { path: string }) {
  const name = /[^\\/]+[\\/]?$/.exec(path)?.[0] ?? path;
  return (
    <span class="path-name">
      <FolderName path={path.slice(0, path.length - name.length)} />
      <FileName name={name} />
    </span>
  );
}
