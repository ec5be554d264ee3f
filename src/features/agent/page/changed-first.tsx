/** Names the files that change before a command of the agent runs, and those that it publishes, below the question whether it may. */
import './changed-first.css';
import { counted } from '../../../text.ts';
import { FileIcon } from '../../../ui/file-icon.tsx';
import { FolderName } from '../../../ui/file-name.tsx';
import { Plain } from '../../../ui/whole-text.tsx';
import { attempt } from '../../workbench/page/commands.ts';
import { basename } from '../../workspace/paths.ts';
import type { BeforeCommand } from './before-command.ts';

/**
 * Of many files only some are in view: first those at the top, as a command goes by their settings, and of these what replaces or
 * takes away.
 */
const ORDER = ['deleted', 'changed', 'new'] as const;
const depthOf = ({ place }: { place: string }) => place.split('/').length;

export function ChangedFirst({
  files,
  mayBeRuledOut,
  leftOut,
  look,
  published,
  kept,
  fetched,
}: BeforeCommand) {
  const lookAtThem = (
    <button type="button" class="quiet" onClick={() => void attempt(look)}>
      Look at the changes
    </button>
  );
  const rows = ORDER.flatMap((deed) => files.filter((file) => file.deed === deed));
  rows.sort((a, b) => depthOf(a) - depthOf(b));
  return (
    <div class="changed-first">
      {rows.length > 0 && (
        <>
          <header class="aside">
            {counted(rows.length, 'file')} {rows.length === 1 ? 'changes' : 'change'} before it runs
            {mayBeRuledOut && ', though your prompt may rule that out'}:{lookAtThem}
          </header>
          <Files rows={rows} />
        </>
      )}
      {leftOut && <p>{leftOut}</p>}
      {fetched && (
        <p>
          “<Plain text={fetched} />” is not installed here: npx gets what somebody has published under this
          name, and starts it.
        </p>
      )}
      {kept.length > 0 && (
        <>
          <p>It reaches this, which the agent does not get by itself. The output may tell what it says:</p>
          <Files rows={kept.map((place) => ({ place }))} />
        </>
      )}
      {published.length > 0 && (
        <>
          <p>Beside code, {counted(published.length, 'file')} can go online with it:</p>
          <Files rows={published.map((place) => ({ place }))} />
        </>
      )}
    </div>
  );
}

const Files = ({ rows }: { rows: readonly { place: string; deed?: string }[] }) => (
  <ul data-selectable>
    {rows.map(({ place, deed }) => (
      <li key={place} data-tip={place}>
        <FileIcon name={place} />
        <b>
          <Plain text={basename(place)} />
        </b>
        <FolderName path={place.replace(/\/?[^/]*$/, '')} />
        {deed && <small data-deed={deed}>{deed}</small>}
      </li>
    ))}
  </ul>
);
