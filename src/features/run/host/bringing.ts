/** Files of the open folder as the question names them that is asked before they come into play. */
import { dirname, relative } from 'node:path';
import { type Brought, nameFor } from '../../consent/host/consent.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';

export function bringing(purpose: string, files: readonly string[]): Brought {
  const folder = activeWorkspace();
  const programs = [...new Set(files)].map((file) => {
    const what = relative(folder, file);
    const as = nameFor(what);
    return { purpose, what, as, inside: as === what ? dirname(file) : folder };
  });
  return { folder, programs };
}
