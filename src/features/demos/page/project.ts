/** Brings the project of a demo up in the live preview, also long after the demo has ended. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { withConsent } from '../../consent/page/ask.tsx';
import { saveForProgram } from '../../editor/page/saving.ts';
import type { KnownProject } from '../../preview/page/preview.ts';
import { showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { addressOf, type Demo, demoOfPackage } from '../demos.ts';

/** Where the person has said no: this window does not ask again until it is loaded anew. */
const refused = new Set<string>();

export async function findProject(folder: string): Promise<KnownProject | undefined> {
  const manifest = await desktopIDE.readFile(`${folder}/package.json`);
  const demo = manifest.ok && demoOfPackage(manifest.content);
  if (!demo || refused.has(folder)) return undefined;
  // The name alone makes no demo: what somebody else has written starts only once the person has seen it named.
  const { ok, asks } = await withConsent(() => desktopIDE.guidedDemoMayStart({ cwd: folder }));
  if (asks) refused.add(folder);
  if (!ok) return undefined;
  // It would lie over the preview, or leave it little room.
  setAssistantPanelOpen(false);
  return { starting: demo.starting, start: () => start(demo, folder) };
}

async function start(demo: Demo, cwd: string): Promise<string> {
  if (!(await saveForProgram(cwd))) throw new Error('Save your changes first, then open Live Preview again.');
  const answer = await desktopIDE.startGuidedDemoServer({ cwd, port: demo.port });
  if (!answer.ok) throw new Error(answer.message);
  showStatus(demo.ready, READING_MS);
  return addressOf(demo);
}

const READING_MS = 8_000;
