/** What a partner's system has to do with a robot. Nothing here moves anything. */

const textOf = (value) => (value ? String(value) : '');

/** Null when the plan has no such step. `more` takes the place of fields, or comes after them. */
function intentOf(plan, more, isSet = (value) => value === true) {
  if (typeof plan?.vla_handoff === 'object' && plan.vla_handoff) return plan.vla_handoff;
  const steps = (Array.isArray(plan?.steps) ? plan.steps : []).filter(
    (step) => isSet(step?.requires_robot) || textOf(step?.action).toLowerCase() === 'robot_handoff',
  );
  if (steps.length === 0) return null;
  return {
    schema_version: '1.0',
    kind: 'vla_handoff_intent',
    execution: 'partner_vla_required',
    reasoning_model: 'gemini-dadazere-zi-2-preview',
    plant_name: plan.plant_name || '',
    goal: plan.goal || '',
    summary: plan.summary || '',
    safety: plan.safety || {},
    robot_steps: steps.map(({ id, title, description, success_criteria }) => ({
      id: textOf(id),
      title: textOf(title),
      description: textOf(description),
      success_criteria: textOf(success_criteria),
    })),
    robot_step_count: steps.length,
    note: 'QAV ER 2 intent — partner VLA executes motion.',
    ros2_topic: '/qav/robotics_er/vla_intent',
    ...more,
  };
}

module.exports = { intentOf };
