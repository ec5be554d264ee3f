/** Makes a project of what the panel holds, and shows its dashboard. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { wordsOf } from '../../../json.ts';
import { type RoboticsErAnalysis, readSafety, safetyRank } from '../../inspection/analysis.ts';
import {
  currentFrame,
  heldPlan,
  heldResult,
  plantName,
  playbook,
  say,
} from '../../inspection/page/inspection.ts';
import { openBestPreview } from '../../preview/page/preview.ts';
import { showStatus } from '../../status/page/status.ts';
import { adoptFolder } from '../../workspace/page/folder.ts';
import type { Template } from '../channels.ts';

/** The one that is being written. */
export const scaffolding = signal<Template | undefined>(undefined);

/**
 * These words go into the status lines, so 'ros2' ends as "ROS2 pack ready · " and the folder
 * name. The Record type makes a template without a label a type error.
 */
const LABELS: Readonly<Record<Template, string>> = {
  dashboard: 'project',
  ros2: 'ROS2 pack',
  edge: 'Edge pack',
};

/**
 * Sends what the panel holds to the host, then takes over the new folder and opens its page.
 * Whatever fails inside the try ends as a status line, not as a rejection for the caller.
 */
export async function scaffoldProject(template: Template): Promise<void> {
  // No await stands between this check and the assignment below, so two quick clicks cannot both
  // get past it.
  if (scaffolding.peek()) return;
  // An analysis comes before a plan; the plan is turned into a result only when no analysis is
  // held.
  const result = heldResult.peek() ?? resultOfPlan();
  if (!result) return say('Analyze a frame or Plan tasks first, then create a project.');
  const label = LABELS[template];
  scaffolding.value = template;
  say(`Creating ${label} under Documents/QAV-Projects…`);
  try {
    const frame = currentFrame.peek();
    const answer = await desktopIDE.roboticsErScaffold({
      result,
      playbook: playbook.peek(),
      template,
      plant_name: plantName.peek().trim(),
      task_plan: heldPlan.peek(),
      image_base64: frame?.image_base64 ?? '',
      image_mime_type: frame?.image_mime_type ?? 'image/jpeg',
    });
    // A refusal comes back as an answer, not as an exception. The return still passes through
    // finally.
    if (!answer.ok) return say(answer.message || 'Could not create project.');
    say(`${label} ready · ${answer.folderName}`);
    showStatus(`Dadazere-ZI ${label}: ${answer.folderName}`);
    // Awaited, so that the preview opens only once the folder has been adopted. The preview itself
    // is not waited for.
    await adoptFolder(answer.folderPath);
    void openBestPreview(answer.indexHtmlPath);
  } catch (error) {
    say((error as Error).message || 'Could not create project.');
  } finally {
    // Runs after success, refusal and exception alike; without it every later call would return at
    // the first check.
    scaffolding.value = undefined;
  }
}

/** A plan alone is enough for a project, too. */
function resultOfPlan(): RoboticsErAnalysis | undefined {
  const plan = heldPlan.peek();
  if (!plan) return undefined;
  // The plan's safety may be a bare word such as 'compliant'.
  const { status, hazards } = readSafety(plan.safety);
  // A plan with the goal 'Check the valve', no summary and the safety 'compliant' gives that goal
  // as summary and the status 'watch'.
  return {
    summary: wordsOf(plan.summary) || wordsOf(plan.goal) || 'Task plan export',
    // No picture has shown that all is well.
    safety: { status: safetyRank(status) ? status : 'watch', hazards },
    readings: [],
    objects: [],
    playbook: 'custom',
    plant_name: plantName.peek().trim(),
  };
}
