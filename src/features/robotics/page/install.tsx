/** Puts the inspection panel beside the editors, and its button above them. */
import { ScanEye } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { lazy } from '../../../ui/lazy.tsx';
import { addCommands, runCommand } from '../../workbench/page/commands.ts';
import { addEditorAction, addSidePanel } from '../../workbench/page/places.ts';
import { folder, hasFolder } from '../../workspace/page/folder.ts';
import { isPanelOpen, panelWidth, togglePanel } from './open.ts';

export function installRobotics(): void {
  addCommands({
    id: 'toggle-dadazere-zi',
    label: 'Toggle Dadazere-ZI',
    enabled: hasFolder,
    run: togglePanel,
  });
  addEditorAction({ id: 'dadazere-zi', label: 'Dadazere-ZI', order: 30, view: ToggleButton });
  // The panel's module comes by dynamic import inside the loader, so its styles and its
  // subscription to isPanelOpen are not pulled in by the imports above.
  addSidePanel({
    id: 'dadazere-zi',
    label: 'Dadazere-ZI',
    order: 20,
    view: lazy(async () => (await import('./panel.tsx')).RoboticsPanel),
    isOpen: isPanelOpen,
    width: panelWidth,
  });
  // Sets the signal itself instead of calling closePanel, so no "closed" message appears; the
  // subscription in panel.tsx, once loaded, still stops the camera.
  folder.subscribe((path) => {
    // There is no place for it, and nobody would see that the camera runs.
    if (!path) isPanelOpen.value = false;
  });
}

/**
 * Reads both signals while rendering, so the button comes and goes with the folder, and its
 * pressed state is right even when the panel was closed by other means.
 */
const ToggleButton = () =>
  folder.value ? (
    <IconButton
      id="toggleRoboticsErBtn"
      data-spare
      icon={ScanEye}
      label="Toggle Dadazere-ZI"
      tip="Toggle Dadazere-ZI (Embodied Reasoning)"
      aria-pressed={isPanelOpen.value}
      onClick={() => runCommand('toggle-dadazere-zi')}
    />
  ) : null;
