/** Buttons that make a project of the last result or plan. */
import { FolderPlus, type LucideIcon, Package, Server } from 'lucide-preact';
import { LabelButton } from '../../../ui/controls.tsx';
import { heldPlan, heldResult } from '../../inspection/page/inspection.ts';
import type { Template } from '../channels.ts';
import { scaffolding, scaffoldProject } from './project.ts';

/**
 * Passed on to the button as it stands, so the names here are those of its properties.
 */
interface Export {
  readonly id: string;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly 'data-tip': string;
}

/**
 * Keyed by template, so a new template does not compile without a button. The order of the entries
 * is the order on the page.
 */
const EXPORTS: Readonly<Record<Template, Export>> = {
  dashboard: {
    id: 'roboticsErScaffoldBtn',
    icon: FolderPlus,
    label: 'Create project',
    'data-tip': 'Create a dashboard project from this result',
  },
  ros2: {
    id: 'roboticsErRos2Btn',
    icon: Package,
    label: 'ROS2 pack',
    'data-tip': 'Scaffold ROS 2 inspection publisher / bridge',
  },
  edge: {
    id: 'roboticsErEdgeBtn',
    icon: Server,
    label: 'Edge pack',
    'data-tip': 'Scaffold edge gateway + plant webhook tools',
  },
};

/**
 * All buttons are disabled until there is a result or a plan to export. While a project is being
 * made, only the button of its template is marked with `aria-disabled`; undefined leaves the
 * attribute off the others.
 */
export const ExportButtons = () =>
  (Object.keys(EXPORTS) as Template[]).map((template) => (
    <LabelButton
      key={template}
      {...EXPORTS[template]}
      class="quiet"
      disabled={!heldResult.value && !heldPlan.value}
      aria-disabled={scaffolding.value === template || undefined}
      onClick={() => void scaffoldProject(template)}
    />
  ));
