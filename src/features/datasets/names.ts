/** Under which names datasets are known: in a module each name shows once. */
import type { EnterpriseDatasetManifest } from './channels.ts';

type Named = Pick<EnterpriseDatasetManifest, 'id' | 'name' | 'originalName' | 'module'>;

export const nameKey = ({ id, name, originalName, module }: Named): string =>
  `${(name || originalName || id).toLowerCase()}|${module ?? ''}`;

/** The newest of a name, and a name that is free; nothing where nobody has it. */
export function whoHas<T extends Named>(name: string, module: string, datasets: readonly T[]) {
  const named = (one: string) =>
    datasets.find((dataset) => nameKey(dataset) === nameKey({ id: '', name: one, originalName: '', module }));
  const older = named(name);
  if (!older) return undefined;
  let count = 2;
  while (named(`${name} ${count}`)) count++;
  return { older, freeName: `${name} ${count}` };
}
