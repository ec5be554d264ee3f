/** Makes a package of what stands in the run form, or of the file in the editor, for this computer. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { currentDocument, documents } from '../../editor/page/documents.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { isHtmlPath } from '../../preview/pages.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isWithin } from '../../workspace/paths.ts';
import { detectPackageKindFromPath } from '../package-kind.ts';
import { createConsole } from './console.ts';
import { config, latest } from './run.ts';
import { addSession, type Badge, type Offer, showOutput } from './sessions.ts';

/**
 * True just while the host is at work, not during the checks and the saving before; the Package
 * button is disabled by it.
 */
export const isPackaging = signal(false);
const badge = signal<Badge>({ tone: 'muted', label: '' });
/**
 * Nothing can be answered here: the session below has no `program`, so the panel shows neither an
 * input nor a Stop button for it.
 */
export const output = createConsole({ onInput() {}, onSize() {} });
const offer = signal<Offer | undefined>(undefined);
const session = addSession({ name: 'Package', output, badge, offer });

/**
 * The target is settled at the click. The offer to package again passes the same one on, so it
 * still means that project when another file is in view by then.
 */
export const packageForThisComputer = (): Promise<void> => makePackage(resolveSchoolPackageTarget());

/** `also`: what the one before has left out, and somebody wants to be in it. */
async function makePackage(target: PackageTarget, also: readonly string[] = []): Promise<void> {
  const { targetPath, kind, runtime } = target;
  // Tells of a refusal in three places at once: the output, the badge and the status line. `begin`
  // has to come first, so that the error stands under its own heading.
  const refuse = (label: string, text: string) => {
    output.end(`[error] ${text}`, 'bad');
    badge.value = { tone: 'danger', label };
    showStatus(text);
  };
  // Nothing of the package before stands over a refusal.
  latest.value = session;
  offer.value = undefined;
  output.begin(kind ? `[package] ${kind} → this OS\n[target] ${targetPath}` : `[package] ${targetPath}`);
  showOutput(session);
  // Asked before the kind, since without a path the kind is undefined too and the message would be
  // about the wrong thing.
  if (!targetPath) {
    return refuse('No target', 'Open an HTML/Python/C/C++ file first, then click Package');
  }
  if (!kind) {
    return refuse('Unsupported', 'Package supports Python, C/C++, and simple web (HTML/CSS/JS site)');
  }
  if (!(await saveForProgram(folder.peek()))) return;

  isPackaging.value = true;
  badge.value = { tone: 'info', label: `Packaging (${kind})` };
  showStatus(`Packaging ${kind} for this computer…`);
  const answer = await desktopIDE.packageProject({ runtime, targetPath, also });
  isPackaging.value = false;
  if (!answer.ok) return refuse('Package failed', answer.message);
  const { message, packageDir, zipPath, artifactPath, notes, leftOut } = answer;
  const places = { folder: packageDir, archive: zipPath, artifact: artifactPath };
  // A place without a path gets no line: with just an archive there is "[archive] …" and then the
  // notes.
  const lines = [
    ...Object.entries(places).flatMap(([name, path]) => (path ? `[${name}] ${path}` : [])),
    ...notes.map((note) => `[note] ${note}`),
  ];
  output.end(`[ok] ${message}`, 'good');
  output.end(lines.join('\n'), 'text');
  badge.value = { tone: 'muted', label: 'Packaged' };
  // Each round adds to the one before. If the first leaves out "a" and the second, with "a" in it,
  // leaves out "b", the third is asked for with both. Once nothing is left out, the offer stays
  // away.
  if (leftOut.length) {
    offer.value = {
      label: `Package again with ${leftOut.length === 1 ? basename(leftOut[0]!) : counted(leftOut.length, 'more file')}`,
      hint: 'With all that the output names as left out',
      run: () => makePackage(target, [...also, ...leftOut]),
    };
  }
  const opened = zipPath ? 'opened archive location' : 'opened folder';
  showStatus(
    answer.isCut ? `Packaged without some files: there are too many — ${opened}` : `Packaged — ${opened}`,
  );
}

type PackageTarget = ReturnType<typeof resolveSchoolPackageTarget>;

/** A script or a style sheet stands for the open page that it belongs to. */
function resolveSchoolPackageTarget() {
  const current = currentDocument.peek();
  // The form's target goes first, then the file in the editor. A document without a file of its
  // own counts as no target.
  const given = config.now.peek().targetPath.trim() || (current?.isUntitled ? '' : (current?.path ?? ''));
  const isPart = !given || /\.(jsx?|mjs|css)$/i.test(given);
  // With site/js/app.js given and site/index.html open, the page is the target. Without such a
  // page, the given file stands for itself.
  const targetPath = (isPart && findOpenHtmlPackageEntry(given)) || given;
  const hint = config.now.peek().runtime;
  const kind = targetPath ? detectPackageKindFromPath(targetPath, hint) : undefined;
  return { targetPath, kind, runtime: kind ?? hint };
}

/** Beside a file or above it, the nearest first. */
function findOpenHtmlPackageEntry(near: string): string {
  const pages = documents.peek().flatMap(({ path }) => (isHtmlPath(path) ? path : []));
  // A page qualifies when its folder holds `near`; with no `near` all open pages do.
  const above = pages.filter((path) => !near || isWithin(dirname(path), near));
  // All these folders lie on the one path to `near`, so the longest is the nearest. With no pages
  // this is -Infinity, which does no harm: the filter below has nothing to go through and the
  // result is ''.
  const nearest = Math.max(...above.map((path) => dirname(path).length));
  const kept = near ? above.filter((path) => dirname(path).length === nearest) : above;
  // An index page wins just among its neighbours: for site/css/own.css, site/about.html goes
  // before an index.html one folder up.
  return kept.find((path) => /^index\.html?$/i.test(basename(path))) ?? kept[0] ?? '';
}
