/** The files of a project that is made from an inspection. */
import { isJsonObject, type JsonObject, recordOf, wordsOf } from '../../../json.ts';
import { packedFiles } from '../../../packed.ts';
import { readSafety } from '../../inspection/analysis.ts';
import { PLAYBOOKS, type Playbook, sanitizePlantName } from '../../inspection/words.ts';
import type { Template } from '../channels.ts';
import { fill, type Values } from '../fill.ts';

export interface ScaffoldOptions {
  /** As a model has written them. */
  readonly result?: JsonObject;
  /**
   * Anything but a JSON object counts as no plan.
   */
  readonly taskPlan?: JsonObject | null;
  readonly playbook?: string;
  readonly folderName?: string;
  readonly plantName?: string;
  /** A picture is saved beside the files. */
  readonly hasFrame?: boolean;
  /**
   * Letters and digits are kept, the rest is dropped; "jpg" where nothing is left.
   */
  readonly frameExt?: string;
  readonly template?: string;
}

export interface ScaffoldFileEntry {
  readonly path: string;
  readonly content: string;
}

/** What each template adds to the dashboard; its README takes the place of the dashboard's. */
const PACKS: Readonly<Record<Template, string | undefined>> = {
  dashboard: undefined,
  ros2: 'inspection-ros2',
  edge: 'inspection-edge',
};

/**
 * Merges the request into one set of values and fills every chosen file with it. Nothing is
 * written here: the caller gets paths relative to the project and their finished text.
 */
export function buildScaffoldFiles(options: ScaffoldOptions): ScaffoldFileEntry[] {
  const given = recordOf(options.result);
  // The programs of a project take it as it stands.
  const safety = { ...recordOf(given.safety), ...readSafety(given.safety) };
  const result: JsonObject = { ...given, safety };
  const plan = isJsonObject(options.taskPlan) ? options.taskPlan : null;
  const template = normalizeTemplate(options.template);
  // The request's playbook wins over the one in the result. In the envelope below it is the other
  // way round.
  const playbook = wordsOf(options.playbook) || wordsOf(result.playbook) || 'custom';
  const plant = sanitizePlantName(options.plantName);
  // The order of the entries decides: a `schema_version` in the result replaces this one, while
  // `playbook` and `plant_name` come after the result and replace what it says.
  const envelope: JsonObject = {
    schema_version: '1.1',
    ...result,
    playbook: wordsOf(result.playbook) || playbook,
    plant_name: plant,
  };
  const folder = wordsOf(options.folderName) || 'dadazere-zi-inspection';
  // The keys are the names between the braces in the packed files. An empty `frame` or `gateway`
  // also picks the "else" part of a choice, so they must stay empty rather than hold a word for
  // "none".
  const values: Values = {
    plant,
    playbook,
    label: playbookLabel(playbook),
    folder,
    summary: wordsOf(result.summary) || 'Inspection result',
    status: safety.status,
    frame: options.hasFrame ? `./assets/frame.${options.frameExt?.replace(/[^A-Za-z\d]/g, '') || 'jpg'}` : '',
    result,
    plan,
    // For languages that know no JSON.
    envelopeJson: JSON.stringify(envelope),
    planJson: JSON.stringify(plan),
    packageName: packageName(folder),
    /** The dashboard then also shows what the gateway's cameras see. */
    gateway: template === 'edge' ? 'gateway' : '',
    gatewayTitle: `${plant} inspection edge gateway`,
  };

  const dashboard = inOrder(packedFiles('inspection-dashboard'));
  const pack = PACKS[template];
  const own = pack ? packedFiles(pack) : [];
  // A file of the pack takes the place of the dashboard's file at the same path, so no path is
  // written from both.
  const replaced = new Set(own.map(({ path }) => path));
  const readme = own.filter(({ path }) => path === 'README.md');
  const rest = own.filter(({ path }) => path !== 'README.md');
  return [...readme, ...dashboard.filter(({ path }) => !replaced.has(path)), ...rest]
    .filter(({ path }) => plan || path !== 'data/task_plan.json')
    .map(({ path, text = '' }) => ({ path, content: fill(path, text, values) }));
}

/** What a reader wants to see first. */
const FIRST = ['README.md', 'index.html', 'styles.css', 'data.js', 'app.js'];

/**
 * Files named in `FIRST` come in that order, the others behind them in the order they had. A name
 * without a file is passed over.
 */
function inOrder<T extends { readonly path: string }>(files: readonly T[]): readonly T[] {
  const isFirst = ({ path }: T) => FIRST.includes(path);
  const first = FIRST.flatMap((name) => files.filter(({ path }) => path === name));
  return [...first, ...files.filter((file) => !isFirst(file))];
}

/**
 * "Plant A/3" becomes "plant-a-3". A name with no usable character shrinks to nothing and gets the
 * fallback.
 */
const packageName = (folder: string) =>
  folder
    .toLowerCase()
    .replace(/[^a-z\d._-]+/g, '-')
    .replace(/^-+|-+$/g, '') || 'plant-inspection-edge';

/**
 * Takes other words for a template too, in any case: "ROS" gives "ros2" and "gateway" gives
 * "edge". What is unknown or missing becomes the dashboard, so this does not fail.
 */
export function normalizeTemplate(given: unknown): Template {
  const word = wordsOf(given).toLowerCase();
  if (['ros2', 'ros', 'robot'].includes(word)) return 'ros2';
  return ['edge', 'gateway', 'deploy'].includes(word) ? 'edge' : 'dashboard';
}

/**
 * `Object.hasOwn` keeps a word like "constructor" from being found on the prototype.
 */
export function playbookLabel(word: unknown): string {
  const known = wordsOf(word).toLowerCase();
  return Object.hasOwn(PLAYBOOKS, known) ? PLAYBOOKS[known as Playbook].title : 'Inspection';
}
