/**
 * What stayed here and would have helped: the agent knows files by name, of all but code no more, and names those that it
 * would need. Whether it gets them the person decides with a click.
 */
import { recordOf, textOf } from '../../../json.ts';
import { asName, counted } from '../../../text.ts';
import { addOffer } from '../../chat/page/turn.ts';
import { offerAllTexts } from '../../context/page/all-texts.ts';
import { rulesIn } from '../../context/page/rules.ts';
import { fateOf, isOffered } from '../../context/page/sendable.ts';
import { namedIn } from '../../context/page/targets.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { Run } from './run.ts';

const MOST_OFFERED = 5;

/** Whether there are any. */
export async function offerKeptTexts(run: Run, reply: string): Promise<boolean> {
  const { turn, errand, changes } = run;
  const root = folder.peek();
  const said = [reply, ...changes.map(({ path }) => path)].join('\n');
  // The rules went along, and what it has changed it knew well enough.
  const { project_rules } = recordOf(run.request?.context);
  const rules = rulesIn(textOf(project_rules)).map((name) => joinWorkspacePath(root, name));
  const known = new Set([...run.changedPaths, ...rules]);
  // Nor does it lack what its own programs have written.
  const missed = [...namedIn(said)].filter((path) => run.filesBefore?.has(path) && !known.has(path));
  const fates = await Promise.all(missed.map((path) => fateOf(path, errand.asked)));
  const kept = [...new Set(fates.filter(isOffered).map(({ name }) => name))].slice(0, MOST_OFFERED);
  if (!kept.length) return false;
  const names = kept.map(asName);
  const isOne = names.length === 1;
  const label = `Ask again with ${isOne ? names[0] : counted(names.length, 'more file')}`;
  addOffer(turn, {
    label,
    hint: isOne ? '' : `These are ${names.join(', ')}.`,
    isAside: true,
    isAgain: true,
    run() {
      turn.offers.value = turn.offers.peek().filter((offer) => offer.label !== label);
      // Whatever the prompt has said of these, somebody wants them to be seen now.
      const more = kept.map((name) => `Read @${name}`).join('\n');
      return runCommand('regenerate', { turn, more });
    },
  });
  if (fates.some(({ why }) => why === 'unasked')) {
    offerAllTexts(turn, () => runCommand('regenerate', { turn }));
  }
  return true;
}
