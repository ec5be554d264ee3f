/** A plan of work that the platform makes from a goal: who does what. It never holds commands for a motor. */
import { type JsonObject, recordOf, wordsOf } from '../../json.ts';
import { counted } from '../../text.ts';
import { readSafety, recordsOf, type Safety } from './analysis.ts';

/** Kept and handed on as it came; it may hold more, and fields may be missing. */
export interface RoboticsErTaskPlan extends JsonObject {
  readonly goal?: string;
  readonly summary?: string;
  readonly plant_name?: string;
  readonly safety?: Safety;
  readonly constraints?: readonly string[];
  readonly steps?: readonly TaskStep[];
  /** A prepared hand-off to a robot. */
  readonly vla_handoff?: Partial<VlaHandoffIntent>;
  readonly handoff?: { readonly vla_handoff_ready?: boolean; readonly robot_step_count?: number };
  readonly schema_version?: string;
}

export interface TaskStep extends JsonObject {
  readonly id?: string;
  readonly title?: string;
  readonly description?: string;
  readonly success_criteria?: string;
  readonly requires_robot?: boolean;
  readonly requires_human?: boolean;
  /** "robot_handoff" hands the step to a robot. */
  readonly action?: string;
}

/** Names the steps that a robot has to do, for a partner's system that plans and executes the motion itself. */
export interface VlaHandoffIntent {
  readonly schema_version: '1.0';
  readonly kind: 'vla_handoff_intent';
  readonly execution: 'partner_vla_required';
  readonly reasoning_model: 'gemini-dadazere-zi-2-preview';
  readonly plant_name: string;
  readonly goal: string;
  readonly summary: string;
  readonly safety: Safety;
  readonly robot_steps: readonly Required<
    Pick<TaskStep, 'id' | 'title' | 'description' | 'success_criteria'>
  >[];
  readonly robot_step_count: number;
  readonly note: string;
  readonly ros2_topic: '/qav/robotics_er/vla_intent';
  /** Only in what an edge gateway says. */
  readonly edge_path?: '/api/vla-handoff';
}

/** A plan as it can be shown. */
export interface PlanOnShow {
  readonly summary: string;
  readonly status: string;
  readonly plantName: string;
  readonly steps: readonly StepOnShow[];
  /** What a robot is to be handed, in words; empty when nothing is. */
  readonly handoff: string;
}

interface StepOnShow {
  readonly title: string;
  /** Empty when it says no more than the title. */
  readonly description: string;
  /** Who does it, and how. */
  readonly by: string;
}

export function readPlan(plan: RoboticsErTaskPlan): PlanOnShow {
  return {
    summary: wordsOf(plan.summary) || wordsOf(plan.goal),
    status: readSafety(plan.safety).status,
    plantName: wordsOf(plan.plant_name),
    steps: stepsOf(plan).map((step) => {
      const [title, description, action] = [step.title, step.description, step.action].map(wordsOf);
      return {
        title: title || description || 'Step',
        description: title && description !== title ? description! : '',
        by: [step.requires_robot && 'robot handoff', step.requires_human && 'human', action]
          .filter(Boolean)
          .join(' · '),
      };
    }),
    handoff: describeHandoff(plan),
  };
}

/** The steps that a robot has to do. */
const robotSteps = (plan: RoboticsErTaskPlan): readonly TaskStep[] =>
  stepsOf(plan).filter(
    ({ requires_robot, action }) =>
      requires_robot === true || wordsOf(action).toLowerCase() === 'robot_handoff',
  );

function describeHandoff(plan: RoboticsErTaskPlan): string {
  const { vla_handoff_ready, robot_step_count } = recordOf(plan.handoff);
  const own = robotSteps(plan).length;
  if (!own && !vla_handoff_ready && !recordOf(plan.vla_handoff).kind) return '';
  return `VLA handoff · ${counted(own || wordsOf(robot_step_count) || '?', 'robot step')}`;
}

const stepsOf = ({ steps }: RoboticsErTaskPlan): readonly TaskStep[] => recordsOf(steps, 'title');
