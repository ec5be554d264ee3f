/** What the page asks for to make a project of what was found. */
import { request } from '../../bridge/channel.ts';
import type { JsonObject } from '../../json.ts';
import type { SentFrame } from '../inspection/channels.ts';

/** "edge" is a program that watches a plant's cameras by itself. */
export type Template = 'dashboard' | 'ros2' | 'edge';

/** Where the gateway of an edge pack listens. */
export const EDGE_PORT = 3860;

export interface RoboticsErScaffoldRequest extends Partial<SentFrame> {
  /** As a model has written them. */
  readonly result: JsonObject;
  readonly playbook?: string;
  readonly template?: string;
  readonly plant_name?: string;
  /** Counts where `plant_name` is empty. */
  readonly plantName?: string;
  readonly task_plan?: JsonObject | null;
}

export interface RoboticsErScaffoldResult {
  /** Absolute, as are the other paths. */
  readonly folderPath: string;
  readonly folderName: string;
  readonly template: Template;
  readonly indexHtmlPath: string;
  /** Empty when no picture was saved. */
  readonly framePath: string;
  /** Relative paths. */
  readonly written: readonly string[];
  readonly playbookLabel: string;
  /** Null for other packs. */
  readonly edgePort: number | null;
}

export const inspectionProjectChannels = {
  /** Writes a new project below Documents and opens it. */
  roboticsErScaffold: request<RoboticsErScaffoldRequest, RoboticsErScaffoldResult>(
    'ide:dadazere-zi-scaffold',
    'or empty',
  ),
};
