/** Where in the open workspace an action's path lies. Whether it may be touched is the host's to decide. */

/** Joins a relative path to the workspace folder, with the folder's own kind of separator. */
export function joinWorkspacePath(workspace: string, relative: string): string {
  const rest = relative.replaceAll('\\', '/').replace(/^\/+/, '').replace(/^\.\//, '');
  if (!rest) return workspace;
  const joined = `${workspace.replaceAll('\\', '/').replace(/\/+$/, '')}/${rest}`;
  return /^[a-z]:|\\/i.test(workspace) ? joined.replaceAll('/', '\\') : joined;
}

/** The absolute path of an action's target; empty without a path or without an open workspace. */
export function resolveActionFilePath(path: string, workspace: string): string {
  const target = path.trim();
  if (!target || !workspace) return '';
  // A folder of the name "~" would be a trap: whoever deletes it in a shell deletes their home.
  const isAbsolute = /^(?:[a-z]:|~|\$HOME)?\//i.test(target.replaceAll('\\', '/'));
  return withoutDots(isAbsolute ? target : joinWorkspacePath(workspace, target));
}

/** "/shop/src/..//a.js" is "/shop/a.js". */
function withoutDots(path: string): string {
  const parts: string[] = [];
  for (const part of path.split(/(?<=[\\/])/)) {
    // Two at the beginning lead to a server.
    if (/^[\\/]$/.test(part) && parts.length > 1) continue;
    if (!/^\.{1,2}[\\/]?$/.test(part)) parts.push(part);
    else if (part.startsWith('..') && parts.length > 1) parts.pop();
  }
  return parts.join('');
}
