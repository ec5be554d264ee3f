/** Puts the problems into the bottom panel, and what a release needs to know into the sidebar. */
import { computed } from '@preact/signals';
import { Package } from 'lucide-preact';
import { forgetFailures } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { addPanelTab, addSidebarSection } from '../../workbench/page/places.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';
import { installMarks, marks } from './marks.ts';
import { ProblemsPanel } from './problems-panel.tsx';
import { Release, refreshBuildInfo } from './release.tsx';

export function installProblems(): void {
  installMarks();
  // With "@problems" they go to the agent, and name what lies in the folder.
  beforeFolderChange(forgetFailures);
  addPanelTab({
    id: 'problems',
    label: 'Problems',
    order: 10,
    view: ProblemsPanel,
    badge: computed(() => marks.value.length),
  });
  addSidebarSection({ id: 'release', label: 'Release Readiness', order: 70, icon: Package, view: Release });
  addCommands({
    id: 'show-build-info',
    label: 'Build Info',
    run() {
      showSection('release');
      void refreshBuildInfo();
    },
  });
}
