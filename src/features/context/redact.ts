/**
 * What may leave the machine with a request: files that hold secrets stay here, and secrets and e-mail addresses in
 * other texts are replaced by marks. What is a secret, `features/secrets` says.
 */
import { isJsonObject } from '../../json.ts';
import { counted } from '../../text.ts';
import { isBlockedPath, isSecretFile } from '../secrets/files.ts';
import { isSecretName } from '../secrets/judge.ts';
import { scrubNamed, scrubText } from '../secrets/texts.ts';
import { type Asked, nothingAsked } from '../workspace/asked.ts';

export const AI_MAX_CONTEXT_FILES = 32;

/** Why a file stays on the machine, or most of it, as the run's log says it. */
const REASONS = {
  outside: 'leads out of this folder: it is never sent to the AI',
  secrets: 'may hold secrets: it is never sent to the AI',
  'not own': 'belongs to a package or to Git: it is never sent to the AI',
  unasked: 'stays here: besides code, only what you name or have in front of you is sent to the AI',
  'ruled out': 'stays here, as you have said',
  'no text': 'is no text: the AI sees texts alone, and pictures that you attach',
  long: 'is long: only a part of it was sent to the AI',
};
export type KeptBack = keyof typeof REASONS;

export const sayKeptBack = (name: string, why: KeptBack): string => `${name} ${REASONS[why]}`;

/** What was kept back from one request. */
export const createAudit = (
  asked: Asked = nothingAsked(),
  /** What files would read like, by absolute path, once the person takes what earlier replies propose: the agent goes on from there. */
  proposed: ReadonlyMap<string, string> = new Map(),
  /** Where those of them still lie that would only be moved: that says whether they may go. */
  moved: ReadonlyMap<string, string> = new Map(),
) => ({
  ...asked,
  proposed,
  moved,
  /** Files that would have gone along, each with its reason. */
  keptBack: new Map<string, KeptBack>(),
  /** What the files that went along read like, as a whole, by absolute path. */
  sent: new Map<string, string>(),
  totalRedactions: 0,
});
export type RedactionAudit = ReturnType<typeof createAudit>;

const normalizePath = (path: string): string => path.replaceAll('\\', '/').trim();

/** Undefined for a file that may leave the machine, as far as its path tells. */
export function whyBlocked(path: string): KeptBack | undefined {
  if (isSecretFile(path)) return 'secrets';
  return isBlockedPath(path) ? 'not own' : undefined;
}

export function noteKeptBack(audit: RedactionAudit, path: string, why = whyBlocked(path)): void {
  const name = normalizePath(path);
  if (name && why) audit.keptBack.set(name, why);
}

export interface FileText {
  path: string;
  content: string;
}

type Json = Record<string, unknown>;

/** Fields that are no text of the user's: paths by which files are named, our own prompt, image data. */
const NOT_SCRUBBED: ReadonlySet<string> = new Set([
  'path',
  'target_path',
  'paused_file',
  'primary',
  'related',
  'workspace_tree',
  'system_prompt',
  'attached_images',
]);

/** The last step before a request's context leaves: without blocked files, with every text scrubbed, and not too many files. */
export function sanitizeContext<C extends object>(context: C, audit = createAudit()): C {
  const clean = scrubDeep(context, audit) as Json;
  const { files, active_file, workspace_tree } = clean;
  if (Array.isArray(files)) clean.files = files.slice(0, AI_MAX_CONTEXT_FILES);
  if (isBlocked(active_file, audit)) clean.active_file = null;
  // These are names alone: nobody misses one.
  if (Array.isArray(workspace_tree))
    clean.workspace_tree = workspace_tree.filter((path) => !isBlockedPath(path));
  return clean as C;
}

/** Notes it, too. */
function isBlocked(file: unknown, audit: RedactionAudit): boolean {
  if (!isJsonObject(file) || typeof file.path !== 'string' || !isBlockedPath(file.path)) return false;
  noteKeptBack(audit, file.path);
  return true;
}

function scrubDeep(value: unknown, audit: RedactionAudit): unknown {
  if (typeof value === 'string') return scrubText(value, audit);
  if (Array.isArray(value)) {
    return value.filter((entry) => !isBlocked(entry, audit)).map((entry) => scrubDeep(entry, audit));
  }
  if (!isJsonObject(value)) return value;
  const clean: Json = {};
  for (const [key, field] of Object.entries(value)) {
    if (NOT_SCRUBBED.has(key)) clean[key] = field;
    else if (typeof field === 'string' && isSecretName(key)) clean[key] = scrubNamed(key, field, audit);
    else clean[key] = scrubDeep(field, audit);
  }
  // A debugger's variable has its name in one field and its value in another.
  if (typeof value.name === 'string' && typeof value.value === 'string') {
    clean.value = scrubNamed(value.name, value.value, audit);
  }
  return clean;
}

/** How much was hidden in the texts that were sent; empty for nothing. */
export const sayHidden = ({ totalRedactions: times }: RedactionAudit): string =>
  times ? `Secrets or e-mail addresses were hidden in ${counted(times, 'place')}.` : '';
