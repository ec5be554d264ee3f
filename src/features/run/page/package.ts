/** Makes a package of what stands in the run form, or of the file in the editor, for this computer. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { currentDocument, documents } from '../../editor/page/documents.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { showStatus } from '../../status/page/status.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isSamePath } from '../../workspace/paths.ts';
import { detectPackageKindFromPath } from '../package-kind.ts';
import { createConsole } from './console.ts';
import { config, latest } from './run.ts';
import { addSession, type Badge, showOutput } from './sessions.ts';

export const isPackaging = signal(false);
const badge = signal<Badge>({ tone: 'muted', label: '' });
const output = createConsole({ onInput() {}, onSize() {} });
const session = addSession({ name: 'Package', output, badge });

export async function packageForThisComputer(): Promise<void> {
  const { targetPath, kind, runtime } = resolveSchoolPackageTarget();
  const refuse = (label: string, text: string) => {
    latest.value = session;
    badge.value = { tone: 'danger', label };
    showStatus(text);
  };
  if (!targetPath) {
    return refuse('No target', 'Open an HTML/Python/C/C++ file first, then click Package');
  }
  if (!kind) {
    return refuse('Unsupported', 'Package supports Python, C/C++, and simple web (HTML/CSS/JS site)');
  }
  if (!config.now.peek().targetPath.trim()) config.edit({ targetPath });
  if (!(await saveForProgram(folder.peek()))) return;

  isPackaging.value = true;
  latest.value = session;
  showSection('run');
  output.begin(`[package] ${kind} → this OS\n[target] ${targetPath}`);
  showOutput(session);
  badge.value = { tone: 'info', label: `Packaging (${kind})` };
  showStatus(`Packaging ${kind} for this computer…`);
  const answer = await desktopIDE.packageProject({ runtime, targetPath });
  isPackaging.value = false;
  if (!answer.ok) {
    output.end(`[error] ${answer.message}`, 'bad');
    return refuse('Package failed', answer.message);
  }
  const { message, packageDir, zipPath, artifactPath, notes } = answer;
  const places = { folder: packageDir, archive: zipPath, artifact: artifactPath };
  const lines = [
    ...Object.entries(places).flatMap(([name, path]) => (path ? `[${name}] ${path}` : [])),
    ...notes.map((note) => `[note] ${note}`),
  ];
  output.end(`[ok] ${message}`, 'good');
  output.end(lines.join('\n'), 'text');
  badge.value = { tone: 'muted', label: 'Packaged' };
  showStatus(zipPath ? 'Packaged — opened archive location' : 'Packaged — opened folder');
}

/** A script or a style sheet stands for the open page that it belongs to. */
function resolveSchoolPackageTarget() {
  const current = currentDocument.peek();
  const given = config.now.peek().targetPath.trim() || (current?.isUntitled ? '' : (current?.path ?? ''));
  const isPart = !given || /\.(jsx?|mjs|css)$/i.test(given);
  const targetPath = (isPart && findOpenHtmlPackageEntry(given)) || given;
  const hint = config.now.peek().runtime;
  const kind = targetPath ? detectPackageKindFromPath(targetPath, hint) : undefined;
  return { targetPath, kind, runtime: kind ?? hint };
}

function findOpenHtmlPackageEntry(near: string): string {
  const pages = documents.peek().flatMap(({ path }) => (/\.html?$/i.test(path) ? path : []));
  const beside = pages.filter((path) => near && isSamePath(dirname(path), dirname(near)));
  const kept = beside.length ? beside : pages;
  return kept.find((path) => /^index\.html?$/i.test(basename(path))) ?? kept[0] ?? '';
}
