/** How paths in prompts and file actions are written and compared. */

/** The one form in which paths are compared: "/" between the parts and none in front; letter case stays. */
export const normalizeActionFilePath = (path: string): string =>
  path.trim().replaceAll('\\', '/').replace(/^\/+/, '');
