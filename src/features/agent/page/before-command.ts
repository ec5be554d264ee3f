/**
 * What the agent has changed so far has to be on the disk before a command looks at it. The question for the command names it, and
 * with a yes it is written first.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { asName, counted } from '../../../text.ts';
import { type FileActionRecord, isDeletion, isSameRenaming, writesWhole } from '../../changes/actions.ts';
import { type Asked, type Decision, decideChanges, noted, refusalsIn } from '../../changes/decide.ts';
import { expandActionsToHunks } from '../../changes/hunks.ts';
import { fullPathOf } from '../../changes/page/given.ts';
import { buildAiActionsPreview } from '../../changes/page/preview.ts';
import { showChanges } from '../../changes/page/review-dialog.tsx';
import { mayRuleOut } from '../../changes/said.ts';
import { putProposal } from '../../chat/page/turn.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keptHere } from '../../workspace/page/kept-here.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { basename, isWithin } from '../../workspace/paths.ts';
import { askedOf, filesOf, proposedIn, writeChanges } from './changes.ts';
import type { Run } from './run.ts';
import { holds, waitingBefore } from './waiting.ts';

export type BeforeCommand = Readonly<Awaited<ReturnType<typeof changesBefore>>>;

interface ChangedBefore {
  readonly place: string;
  readonly deed: 'new' | 'changed' | 'deleted';
}

/** What the agent has changed so far, which must be on disk before a command looks at it. */
export async function changesBefore(run: Run, command: string) {
  const waiting = waitingBefore(run.turn);
  const earlier = neededBy(command, run.changes, await stillFitting(waiting));
  const others = waiting
    .filter((action) => !earlier.includes(action))
    .map((action): Decision => ({ action, outcome: 'offered', why: '' }));
  const pending = [...earlier, ...run.changes];
  const asked = await askedOf(run, pending);
  const decisions = decideChanges(pending, asked).filter(({ action }) => !run.hasWritten(action));
  const mayCome = ({ outcome, isDoubt }: Decision) => outcome !== 'refused' && !isDoubt;
  const possible = decisions.flatMap((one) => (mayCome(one) ? one.action : []));
  /** While the question stood, the person may have written or dismissed what an earlier reply offers. */
  const isOpen = (action: FileActionRecord) =>
    !earlier.includes(action) || holds(waitingBefore(run.turn), action);
  const files = filesChangedBy(possible, asked);
  const places = [
    ...files.map(({ place }) => place),
    ...possible.map(({ path }) => asked.project.placeOf(path)),
  ];
  const decline = () => {
    for (const { path } of possible) run.errand.declined.add(asked.project.placeOf(path));
  };
  const lookOnline = async () => {
    await refreshTree();
    const ruledOut = [...new Set([...keptHere(), ...run.errand.asked.ruledOut])];
    return desktopIDE.agentPublishes({ command, ruledOut });
  };
  const { files: published = [], kept = [], fetched = '' } = await lookOnline();
  return {
    files,
    /** What it may show to others, beside code. */
    published,
    /** What the person keeps from the agent, and its output may hold. */
    kept,
    /** The package that it would get from npm and start; empty for none. */
    fetched,
    mayBeRuledOut: mayRuleOut(
      files.map(({ place }) => place),
      asked,
    ),
    /** Which changes the command runs without, and why; empty when there are none. */
    leftOut: toldOfLeft([...decisions.filter((one) => !mayCome(one)), ...others]),
    /** Shows what would change. */
    look: async () => showChanges(await buildAiActionsPreview(expandActionsToHunks(possible))),
    /** Writes just these files and nothing else. Says why it could not. */
    async write() {
      // Whoever answers after lunch has seen what was there before.
      const { files: later = [] } = await lookOnline();
      const added = later.find((name) => !published.includes(name));
      if (added) return `${asName(added)} has come since, and could go online, too.`;
      const open = possible.filter(isOpen);
      const now = filesChangedBy(open, await askedOf(run, pending));
      // Somebody has saved another one into a folder that goes.
      const unseen = now.find(({ place, deed }) => deed === 'deleted' && !places.includes(place));
      if (!unseen) return writeBeforeCommand(run, open, asked);
      decline();
      return `${asName(unseen.place)} has come since, and would be deleted, too.`;
    },
    /** Keeps all that is ready with the chat, to be reviewed there should the program end before somebody has answered. */
    async keep() {
      const own = decisions.filter(({ action }) => run.changes.includes(action));
      const actions = own.filter(({ outcome }) => outcome !== 'refused').map(noted);
      const files = proposedIn(await filesOf(run.turn, actions));
      if (files.length && run.isActive) putProposal(run.turn, { state: 'open', files, actions });
    },
    /** The person wants neither: then only they bring these changes to the disk. */
    decline,
  };
}

/** Without the files that somebody has changed in such places since: what they have written there themselves is what they run. */
async function stillFitting(waiting: readonly FileActionRecord[]): Promise<FileActionRecord[]> {
  const unfit = (await buildAiActionsPreview(waiting)).flatMap(({ problem, doubt, filePath }) =>
    problem || doubt ? filePath : [],
  );
  return waiting.filter((action) => !unfit.includes(fullPathOf(action)));
}

/**
 * Of what waits before a turn, all that has to be there for a command: in the files that the turn changes, as its own changes go on
 * from there, and all of a reply that has made what the command names.
 */
function neededBy(
  command: string,
  own: readonly FileActionRecord[],
  waiting: readonly FileActionRecord[],
): FileActionRecord[] {
  const paths = new Set(own.map(fullPathOf));
  const named = command.split(/[\s"'=;&|<>()]+/).map((word) => resolveActionFilePath(word, folder.peek()));
  const all = waiting.filter((action) => !isDeletion(action));
  const replies = all.flatMap((action) => (named.includes(fullPathOf(action)) ? action.meta?.turn : []));
  const touched = all.filter(
    (action) => paths.has(fullPathOf(action)) || replies.includes(action.meta?.turn),
  );
  return all.filter((action) => touched.some((one) => one === action || isSameRenaming(one, action)));
}

/** A sentence for each reason. */
function toldOfLeft(decisions: readonly Decision[]): string {
  const refused = decisions.filter(({ outcome }) => outcome === 'refused');
  const doubts = new Map<string, Set<string>>();
  for (const { action, why } of decisions.filter((one) => !refused.includes(one))) {
    doubts.set(why, (doubts.get(why) ?? new Set()).add(asName(basename(action.path))));
  }
  const told = [...doubts].map(
    ([doubt, names]) =>
      `${[...names].join(', ')} ${names.size > 1 ? 'wait' : 'waits'} for a review${doubt && `: ${doubt}`}`,
  );
  return [...refusalsIn(refused), ...told].map((sentence) => sentence.replace(/\.?$/, '.')).join(' ');
}

/** Each file once, as it is called where it really lies; of a folder that goes all that are in it. */
function filesChangedBy(actions: readonly FileActionRecord[], { project }: Asked): ChangedBefore[] {
  const files = new Map<string, ChangedBefore>();
  for (const action of actions) {
    const typed = project.placeOf(action.path)!;
    const real = project.targetOf(typed).files;
    if (action.type === 'delete_file') {
      const within = real.filter((file) => isWithin(typed, file));
      for (const place of within.length ? within : [typed]) files.set(place, { place, deed: 'deleted' });
      continue;
    }
    const place = real[0] || typed;
    // An edit finds nothing there any more.
    const isGone = files.get(place)?.deed === 'deleted' && !writesWhole(action);
    const deed = isGone ? 'deleted' : project.exists(typed) ? 'changed' : 'new';
    files.set(place, { place, deed });
  }
  return [...files.values()];
}

async function writeBeforeCommand(
  run: Run,
  actions: readonly FileActionRecord[],
  asked: Asked,
): Promise<string> {
  if (!actions.length) return '';
  const { applied, notDone } = await writeChanges(run, actions, asked);
  const problem = notDone.find(({ how }) => how !== 'needless');
  if (problem?.how === 'doubted') return `Left for a review: ${problem.why}.`;
  if (problem || !applied)
    return problem?.why || 'Pending file edits could not be applied before the shell command.';
  run.note(`Applied ${counted(applied, 'pending file change')} before shell`, 'success', {
    kind: 'edit',
  });
  return '';
}
