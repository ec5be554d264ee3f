/** How paths in prompts and file actions are written and compared, and which of them hold secrets. */

/** The one form in which paths are compared: "/" between the parts and none in front; letter case stays. */
export const normalizeActionFilePath = (path: string): string =>
  path.trim().replaceAll('\\', '/').replace(/^\/+/, '');

/** The normalised path without the ":line" or ":line:column" that diagnostics put after it. */
const stripDiagnosticLocationSuffix = (path: string): string =>
  normalizeActionFilePath(path).replace(/(?::\d+){1,2}$/, '');

/** The last part of a path; of a path that ends in "/", the whole path. */
function fileNameOf(path: string): string {
  const bare = stripDiagnosticLocationSuffix(path);
  return bare.slice(bare.lastIndexOf('/') + 1) || bare;
}

/** Environment files that are written to be shared, without real values. */
const SAFE_ENV_TEMPLATE_BASENAMES: readonly string[] = [
  '.env.example',
  '.env.sample',
  '.env.template',
  '.env.dist',
];

/** Whether the path names an environment file that may hold secrets. */
export function isSensitiveEnvPath(path: string): boolean {
  const name = fileNameOf(path).toLowerCase();
  return name === '.env' || (name.startsWith('.env.') && !SAFE_ENV_TEMPLATE_BASENAMES.includes(name));
}
