/** Puts the demos into the menus, and their projects into the live preview. */
import { holdWindow } from '../../../shell/page/window.ts';
import { onTurnRead } from '../../chat/page/kept-transcript.ts';
import { demoRunning } from '../../composer/page/composer.ts';
import { knowProjects } from '../../preview/page/preview.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';
import { demos } from '../demos.ts';
import { offerPreview } from './offer.ts';
import { findProject } from './project.ts';

export function installDemos(): void {
  // Loaded on first use. Later imports give the same module, so `leaveFor` reaches the demo that
  // `playDemo` started.
  const load = () => import('./play.ts');
  const playable = demos.filter(({ steps }) => steps !== undefined);
  addCommands(
    ...playable.map((demo) => ({
      id: demo.command,
      label: `Play the ${demo.title}`,
      // This greys out the menu entry only; `playDemo` itself does not look at the hold.
      enabled: () => !demo.isOnHold,
      run: async () => (await load()).playDemo(demo),
    })),
  );
  beforeFolderChange(async ({ to }) => {
    // The check comes first, so an ordinary change of folder does not load the player.
    if (demoRunning.peek()) (await load()).leaveFor(to);
  });
  // It opens a folder itself.
  const withoutFolder = (isHere: boolean) => (demoRunning.peek() && !isHere ? ['The demo would stop.'] : []);
  holdWindow({ withoutFolder });
  onTurnRead(offerPreview);
  knowProjects(findProject);
}
