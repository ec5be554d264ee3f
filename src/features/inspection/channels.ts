/** What the page asks the platform's models, through the host. */
import { request } from '../../bridge/channel.ts';
import type { JsonObject } from '../../json.ts';
import type { RoboticsErAnalysis } from './analysis.ts';
import type { RoboticsErTaskPlan } from './plan.ts';

/** A picture as it travels: plain base64, without a data URL's prefix. */
export interface SentFrame {
  readonly image_base64: string;
  readonly image_mime_type: string;
}

export interface RoboticsErAnalyzeRequest extends Partial<SentFrame> {
  /** Two to four frames that belong together; the first of them also stands beside the list. */
  readonly images?: readonly SentFrame[];
  readonly playbook?: string;
  readonly prompt?: string;
  readonly plant_name?: string;
}

export interface RoboticsErTaskPlanRequest extends Partial<SentFrame> {
  readonly goal?: string;
  readonly plant_name?: string;
  readonly inspection_context?: RoboticsErAnalysis | null;
}

/** What comes with every answer of a model. */
interface ModelAnswer {
  /** Empty when the platform does not name it. */
  readonly model: string;
  readonly raw_text: string;
  /** Whose key paid for it: "user" or "platform". */
  readonly key_source: string;
}

export const inspectionChannels = {
  roboticsErAnalyze: request<RoboticsErAnalyzeRequest, ModelAnswer & { readonly result: RoboticsErAnalysis }>(
    'ide:dadazere-zi-analyze',
    'or empty',
  ),
  roboticsErTaskPlan: request<RoboticsErTaskPlanRequest, ModelAnswer & { readonly plan: RoboticsErTaskPlan }>(
    'ide:dadazere-zi-task-plan',
    'or empty',
  ),
  /** Its `widgets` are a list of `label` and `value`. */
  roboticsErKpiDashboard: request<void, { readonly dashboard: JsonObject | null }>(
    'ide:dadazere-zi-kpi-dashboard',
  ),
};
