/** Writes the sample files of the demo company. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { readText } from '../../../real-path.ts';
import { COMPANY } from '../../solutions/company.ts';
import { buildReadme, DEMO_FORMATS, getDemoDatasetDefinitions, serializeFormat } from '../demo-pack.ts';

export interface DemoFile {
  readonly filePath: string;
  readonly relativePath: string;
  readonly module: string;
  readonly name: string;
  readonly format: string;
}

/**
 * The folder is the same on each run, so a later run meets the files of an earlier one.
 */
export const demoPackFolder = (root: string): string => join(root, 'demo-pack', 'Volt-Jun2026');

/**
 * No wish means all formats. Unknown names are dropped, so a list of nothing but unknown names
 * yields just the README and the manifest.
 */
export async function generateDemoPack(root: string, wanted: readonly string[] = []) {
  const named = wanted.map((name) => String(name).toLowerCase());
  const formats = wanted.length
    ? named.flatMap((name) => DEMO_FORMATS.find((format) => format === name) ?? [])
    : [...DEMO_FORMATS];
  const packDir = demoPackFolder(root);
  const company = { name: COMPANY.name, slug: COMPANY.slug, periodLabel: COMPANY.periodLabel };
  const datasets = getDemoDatasetDefinitions();
  const now = new Date();

  const files: DemoFile[] = [];
  /** Names of those that customers have filled with their own rows, as the README asks them to. */
  const kept: string[] = [];
  // A file is listed only once it is written, and a failed write ends the whole run. `folder` may
  // differ from `module`: the README is listed under "general" but lies at the top of the pack.
  const write = async (module: string, name: string, format: string, text: string, folder = module) => {
    await mkdir(join(packDir, folder), { recursive: true });
    const filePath = join(packDir, folder, `${name}.${format}`);
    await writeFile(filePath, text);
    files.push({ filePath, relativePath: relative(packDir, filePath), module, name, format });
  };
  for (const dataset of datasets) {
    for (const format of formats) {
      const text = serializeFormat(format, dataset);
      const name = `${dataset.name}.${format}`;
      const there = readText(join(packDir, dataset.module, name));
      // Any difference counts as the customer's own work. A sample left from a run with other
      // figures is therefore kept too; files without text are written again.
      if (there && there !== text) kept.push(name);
      else await write(dataset.module, dataset.name, format, text);
    }
  }
  // Comes before the manifest, whose file list then includes the README. The manifest does not
  // list itself, and it leaves out kept files.
  await write('general', 'README', 'txt', buildReadme(formats, packDir, now), '');
  const manifest = {
    company,
    generatedAt: now.toISOString(),
    formats,
    datasets: datasets.map(({ module, name, columns, rows }) => ({
      module,
      name,
      columns,
      rowCount: rows.length,
    })),
    files: files.map(({ relativePath, module, format }) => ({ relativePath, module, format })),
  };
  await writeFile(join(packDir, 'pack-manifest.json'), JSON.stringify(manifest, null, 2));
  return { packDir, files, company, formats, kept };
}
