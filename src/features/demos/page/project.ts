/** Brings the project of a demo up in the live preview, also long after the demo has ended. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askToStart } from '../../dialogs/page/ask-to-start.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';
import type { KnownProject } from '../../preview/page/preview.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { addressOf, type Demo, demoOfPackage } from '../demos.ts';
import { SERVE } from '../setup.ts';

export async function findProject(folder: string): Promise<KnownProject | undefined> {
  const manifest = await desktopIDE.readFile(`${folder}/package.json`);
  const demo = manifest.ok && demoOfPackage(manifest.content);
  if (!demo || !(await mayStart(demo, folder))) return undefined;
  // It would lie over the preview, or leave it little room.
  setAssistantPanelOpen(false);
  return { starting: demo.starting, start: () => start(demo, folder) };
}

/** Where the person has said no: this window does not ask again until it is loaded anew. */
const refused = new Set<string>();

/** The name alone makes no demo: what somebody else has written starts only once the person has seen it named. */
async function mayStart({ title }: Demo, cwd: string): Promise<boolean> {
  if (refused.has(cwd)) return false;
  const { commands = [] } = await desktopIDE.findUnknownDemoStarts({ cwd });
  if (commands.length === 0) return true;
  // Without a server it has nothing to show but its files, as any folder has.
  if (!commands.includes(SERVE)) return false;
  const about = `It has the name of the ${title}, but ${DISPLAY_NAME} did not create it here. Live Preview would run in this folder:`;
  const isAllowed = await askToStart(about, commands);
  if (isAllowed) await desktopIDE.allowDemoStarts({ cwd });
  else refused.add(cwd);
  return isAllowed;
}

async function start(demo: Demo, cwd: string): Promise<string> {
  if (!(await saveForProgram(cwd))) throw new Error('Save your changes first, then open Live Preview again.');
  const answer = await desktopIDE.startGuidedDemoServer({ cwd, port: demo.port });
  if (!answer.ok) throw new Error(answer.message);
  showStatus(demo.ready, READING_MS);
  return addressOf(demo);
}

const READING_MS = 8_000;
