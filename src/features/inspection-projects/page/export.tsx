/** Buttons that make a project of the last result or plan. */
import { FolderPlus, type LucideIcon, Package, Server } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { heldPlan, heldResult } from '../../inspection/page/inspection.ts';
import type { Template } from '../channels.ts';
import { scaffolding, scaffoldProject } from './project.ts';

export const ExportButtons = () => (
  <>
    <ExportButton
      id="roboticsErScaffoldBtn"
      template="dashboard"
      icon={FolderPlus}
      tip="Create a dashboard project from this result"
    >
      Create project
    </ExportButton>
    <ExportButton
      id="roboticsErRos2Btn"
      template="ros2"
      icon={Package}
      tip="Scaffold ROS 2 inspection publisher / bridge"
    >
      ROS2 pack
    </ExportButton>
    <ExportButton
      id="roboticsErEdgeBtn"
      template="edge"
      icon={Server}
      tip="Scaffold edge gateway + plant webhook tools"
    >
      Edge pack
    </ExportButton>
  </>
);

interface ExportButtonProps {
  readonly id: string;
  readonly template: Template;
  readonly icon: LucideIcon;
  readonly tip: string;
  readonly children: ComponentChildren;
}

const ExportButton = ({ id, template, icon: Icon, tip, children }: ExportButtonProps) => (
  <button
    id={id}
    type="button"
    class="quiet"
    data-tip={tip}
    disabled={!heldResult.value && !heldPlan.value}
    aria-disabled={scaffolding.value === template || undefined}
    onClick={() => void scaffoldProject(template)}
  >
    <Icon size={14} />
    {children}
  </button>
);
