/**
 * What the local platform says of pictures and goals. It sees nothing of a picture: for each playbook it tells of one
 * scene, a pump house with a gauge, a valve and a tag.
 */
interface AnalyzeBody {
  readonly playbook: string;
  readonly prompt: string;
  readonly plant_name: string;
  readonly images?: readonly unknown[];
  readonly gemini_api_key?: string;
}

/**
 * The context may be null or lack `safety`; `planTasks` then puts in a block of its own.
 */
interface PlanBody {
  readonly goal: string;
  readonly plant_name: string;
  readonly inspection_context: { readonly safety?: unknown } | null;
  readonly gemini_api_key?: string;
}

const MODEL = 'local-vision';

/**
 * The playbook picks the scene, and a name that `SCENES` doesn't hold falls back to `gauges`. The
 * prompt changes nothing but the summary, to which it is added.
 */
export function analyze({ playbook, prompt, plant_name, images, gemini_api_key }: AnalyzeBody) {
  const scene = SCENES[playbook] ?? SCENES.gauges!;
  const summary = prompt ? `${scene.summary} You asked: ${prompt}` : scene.summary;
  // The scene is spread first so that the `summary` with the question in it replaces the scene's
  // own. Without `images` there is no `frame_count` at all, while an empty list gives 0, since an
  // empty array is truthy.
  const result = {
    ...scene,
    summary,
    playbook,
    plant_name,
    ...(images && { frame_count: images.length }),
  };
  // `raw_text` is the same result once more as JSON, so a client that parses the text reads what
  // `result` holds.
  return {
    ok: true,
    result,
    model: MODEL,
    raw_text: JSON.stringify(result),
    key_source: payer(gemini_api_key),
  };
}

/**
 * Builds a plan around the goal without interpreting it: the steps are the same for any goal,
 * numbered `s1` to `s4` by their place in `STEPS`. Safety found by an earlier inspection is
 * carried over; without it the plan says `watch` with no hazards.
 */
export function planTasks({ goal, plant_name, inspection_context, gemini_api_key }: PlanBody) {
  const plan = {
    schema_version: '1.0',
    goal,
    summary: `${goal}: look, compare, and report only what has changed.`,
    plant_name,
    safety: inspection_context?.safety ?? { status: 'watch', hazards: [] },
    constraints: ['No motor commands'],
    steps: STEPS.map((step, index) => ({ id: `s${index + 1}`, ...step })),
    handoff: { vla_handoff_ready: true, robot_step_count: 1 },
  };
  return { ok: true, plan, model: MODEL, raw_text: '', key_source: payer(gemini_api_key) };
}

interface GatewayFigures {
  readonly gateway_id: string;
  readonly metrics: Readonly<Record<string, number>>;
}

/**
 * Label on the dashboard, then the name of the metric that is summed for it. A metric that isn't
 * named here is kept but not shown.
 */
const WIDGETS = { Inspections: 'inspect_count', Hazards: 'safety_hazard', Cameras: 'camera_count' };

/** What edge gateways have sent last, added up. */
export function createPlantFigures() {
  // Keyed by gateway, so a new report replaces the last one of the same gateway and isn't counted
  // twice. When one gateway sends `inspect_count` 3 and then 5, and another sends 2, the widget
  // shows 7.
  const gateways = new Map<string, GatewayFigures>();
  return {
    take: (figures: GatewayFigures) => void gateways.set(figures.gateway_id, figures),
    // Summed anew at each call; a gateway that didn't send a metric counts as 0 for it.
    widgets: () =>
      Object.entries(WIDGETS).map(([label, name]) => ({
        label,
        value: [...gateways.values()].reduce((sum, { metrics }) => sum + (metrics[name] ?? 0), 0),
      })),
  };
}

/**
 * Tells who pays by whether a key came with the request; the key itself stays out of the answer.
 */
const payer = (key: string | undefined) => (key ? 'user' : 'platform');

const GAUGE = { label: 'PG-204: 6.2 bar', point: [220, 485], confidence: 0.97 };
/**
 * The `safety` scene spreads this one to keep its point and confidence under another label.
 */
const VALVE = { label: 'Ball valve, open', point: [756, 750], confidence: 0.94 };
const TAG = { label: 'Tag PG-204', point: [709, 92], confidence: 0.91 };

/**
 * Keyed by playbook. `gauges` has to stay, because `analyze` falls back to it without a further
 * check.
 */
const SCENES: Readonly<Record<string, { readonly summary: string; readonly [field: string]: unknown }>> = {
  gauges: {
    summary: 'The gauge reads 6.2 bar, well inside its green band.',
    safety: { status: 'compliant', hazards: [] },
    readings: [
      { type: 'pressure', value: 6.2, unit: 'bar', confidence: 0.96 },
      { type: 'temperature', value: 41, unit: '°C', confidence: 0.88 },
    ],
    objects: [GAUGE, VALVE, TAG],
  },
  safety: {
    summary: 'The lever of the valve has no guard and can be moved by accident.',
    safety: { status: 'watch', hazards: ['Valve lever without a guard'] },
    readings: [],
    objects: [{ ...VALVE, label: 'Lever without guard' }],
  },
  inventory: {
    summary: 'One gauge, one valve and one tag are in their places.',
    safety: { status: 'compliant', hazards: [] },
    readings: [{ type: 'parts', value: 3, unit: '', confidence: 0.93 }],
    objects: [GAUGE, VALVE, TAG],
  },
  custom: {
    summary: 'A gauge beside an open valve.',
    safety: { status: 'compliant', hazards: [] },
    readings: [],
    objects: [GAUGE],
  },
};

/**
 * The order gives the steps their ids. One step has `requires_robot`, which `planTasks` states as
 * a fixed `robot_step_count` of 1, so the two change together.
 */
const STEPS = [
  {
    title: 'Photograph both gauges',
    description: 'dials fill the frame, no glare',
    success_criteria: 'Both needles can be read',
    requires_robot: true,
    action: 'robot_handoff',
  },
  {
    title: 'Compare with last week',
    description: 'a drift above 0.5 bar counts',
    action: 'compare_readings',
  },
  {
    title: 'Check the ball valve by hand',
    description: 'lever in line with the pipe',
    requires_human: true,
  },
  {
    title: 'Tell the shift lead',
    description: 'only above 8 bar',
    requires_human: true,
    action: 'notify',
  },
];
