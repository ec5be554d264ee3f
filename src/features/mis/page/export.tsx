/** Makes pictures and documents of charts. They are drawn anew for it, light and without the page around them. */
import { signal } from '@preact/signals';
import { Copy, ExternalLink, FolderOpen, Mail, X } from 'lucide-preact';
import { type ComponentChildren, render } from 'preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import tokens from '../../../ui/tokens.css?inline';
import { showStatus } from '../../status/page/status.ts';
import type { ShareAction } from '../channels.ts';
import { exportName } from '../export-name.ts';
import { nameOf } from '../imported.ts';
import charts from './charts.css?inline';
import type { ImportedDatasetPack } from './dashboard.ts';
import { DatasetCharts } from './dataset-charts.tsx';

/** In pixels, of a page in A4 and of a picture alike. */
const WIDTH = 760;
/**
 * Padding around the page's content. The width includes it, so 688 of the 760 pixels are left for
 * the sections.
 */
const MARGIN = 36;
/**
 * Used only to work out how high a section may be before `pageOf` shrinks it: 1040 less two
 * margins is 968 pixels.
 */
const PAGE_HEIGHT = 1040;

const REPORT = 'QAV Imported Analytics Report';

/**
 * A single chart is titled with its dataset's name, so a heading that would repeat the title is
 * left out. In the report each dataset gets its heading.
 */
const Sheet = ({ title, packs }: { title: string; packs: readonly ImportedDatasetPack[] }) => (
  <>
    <h1>{title}</h1>
    <p class="meta">QAV Business Solutions · {new Date().toLocaleString()}</p>
    {packs.map((pack) => (
      <section key={pack.dataset.id}>
        {nameOf(pack.dataset) !== title && <h2>{nameOf(pack.dataset, 'Chart')}</h2>}
        <DatasetCharts pack={pack} />
      </section>
    ))}
  </>
);

/**
 * Stands after the tokens and the chart styles in the same style element, so its rules win over
 * equal ones there. `break-inside` asks for sections not to be split between pages, which is why
 * `pageOf` makes high ones fit.
 */
const LAYOUT = `
  * { box-sizing: border-box; }
  body { width: ${WIDTH}px; margin: 0 auto; padding: ${MARGIN}px; background: var(--raised); color: var(--text);
    font: 13px/1.5 'Segoe UI', system-ui, Roboto, 'Helvetica Neue', Arial, sans-serif; print-color-adjust: exact; }
  h1 { margin: 0; font-size: 22px; overflow-wrap: anywhere; }
  h2 { margin: 0 0 12px; font-size: 14px; }
  .meta { margin: 2px 0 20px; color: var(--text-soft); font-size: 12px; }
  section { break-inside: avoid; margin-bottom: 20px; padding: 18px; border: 1px solid var(--line-strong); border-radius: 10px; }
  summary { list-style: none; }
  /* Paper has no pointer that would show the rest. */
  .chart-label { overflow: visible; max-width: none; white-space: normal; overflow-wrap: anywhere; }
  @page { margin: ${MARGIN / 2}px 0; }`;

/** A page of its own, with its style sheets; what is higher than a sheet of paper becomes smaller. */
function pageOf(title: string, packs: readonly ImportedDatasetPack[]): string {
  // A document of its own keeps the app's styles out of the picture. It is moved out of sight
  // rather than hidden with `display: none`, because without a layout there would be no heights to
  // measure.
  const frame = document.createElement('iframe');
  frame.style.cssText = `position: fixed; left: -10000px; width: ${WIDTH}px; height: 1px; border: 0`;
  // The frame has a `contentDocument` only once it is in the page.
  document.body.append(frame);
  try {
    const sheet = frame.contentDocument!;
    const { documentElement: root, head, body } = sheet;
    root.dataset.theme = 'light';
    // The styles must be there before the heights are measured below.
    head.innerHTML = `<meta charset="utf-8"><style>${tokens}${charts}${LAYOUT}</style>`;
    // Whoever opens the document reads it above the pages.
    sheet.title = title;
    // Preact draws this at once, so the sections can be measured in the next line.
    render(<Sheet title={title} packs={packs} />, body);
    for (const [at, section] of body.querySelectorAll('section').entries()) {
      // The first stands below the title.
      const room = PAGE_HEIGHT - 2 * MARGIN - (at ? 0 : section.offsetTop);
      // Charts that are smaller may stand side by side, and need less.
      for (let zoom = 0.95; section.getBoundingClientRect().height > room && zoom > 0.2; zoom -= 0.05) {
        // Each step takes off 0.05 and the loop measures again. A section of 1200 pixels with room
        // for 968, shrinking evenly, passes 1140, 1080 and 1020 and stops at 0.8 with 960. Near
        // 0.2 the loop gives up, even if the section is still too high.
        section.style.zoom = String(zoom);
      }
    }
    // Taken while the frame still exists, and with the zooms in it as inline styles. `outerHTML`
    // of the root has no doctype, so it is put in front.
    return `<!doctype html>${root.outerHTML}`;
  } finally {
    // Runs when drawing throws as well, so no frames pile up in the page.
    frame.remove();
  }
}

interface Exported {
  readonly filePath: string;
  readonly format: 'png' | 'pdf';
  readonly title: string;
}
/**
 * Holds the last file that was saved; the next one replaces it, and the share bar shows as long as
 * there is one.
 */
const exported = signal<Exported | undefined>(undefined);
export const forgetExport = (): void => void (exported.value = undefined);

/**
 * Shared by all export buttons, so while one of them draws the others do nothing.
 */
const isDrawing = signal(false);
/** Empty where files can be made. */
const whyNot = signal('');

/**
 * If the question itself fails, `whyNot` stays as it was and the buttons are not switched off for
 * it.
 */
export async function lookForExport(): Promise<void> {
  const answer = await desktopIDE.enterpriseWhyNoExport();
  if (answer.ok) whyNot.value = answer.reason;
}

interface ExportButtonProps {
  readonly id?: string;
  readonly class?: string;
  readonly tip: string;
  readonly run: () => Promise<void>;
  readonly children: ComponentChildren;
}

/**
 * Uses `aria-disabled` instead of `disabled`, so that the button still takes clicks and can say
 * why no files can be made. The remaining properties, id and class, go straight to the button.
 */
export function ExportButton({ tip, run, children, ...more }: ExportButtonProps) {
  const isOff = whyNot.value !== '' || isDrawing.value;
  return (
    <button
      {...more}
      type="button"
      aria-disabled={isOff || undefined}
      data-tip={whyNot.value || tip}
      onClick={() => {
        // A reason is told before anything else. While something is being drawn, a click is
        // ignored without a message.
        if (whyNot.peek()) showStatus(whyNot.peek());
        else if (!isDrawing.peek()) void run();
      }}
    >
      {children}
    </button>
  );
}

async function save(
  format: 'png' | 'pdf',
  title: string,
  packs: readonly ImportedDatasetPack[],
  defaultName: string,
  failed: string,
): Promise<boolean> {
  isDrawing.value = true;
  const asked = { format, html: pageOf(title, packs), defaultName };
  // The flag is cleared whether the bridge answers or the call is rejected; otherwise the buttons
  // would stay off.
  const answer = await desktopIDE.enterpriseExportChart(asked).finally(() => (isDrawing.value = false));
  if (answer.ok) exported.value = { filePath: answer.destinationPath, format, title };
  // Whoever has cancelled knows it.
  else if (/cancel/i.test(answer.message)) showStatus('', 1);
  else showStatus(answer.message || failed);
  // Failures have been told by now, so callers only add their message of success.
  return answer.ok;
}

export async function exportCard(pack: ImportedDatasetPack, format: 'png' | 'pdf'): Promise<void> {
  const title = nameOf(pack.dataset, 'Imported chart');
  // At most 48 characters go into the suggested file name; the title on the page stays whole.
  const name = exportName(title).slice(0, 48);
  showStatus(`Drawing ${title}…`, 0);
  if (await save(format, title, [pack], name, 'Chart export failed.')) {
    showStatus(`Saved ${format.toUpperCase()} — use Share actions below to email or open.`);
  }
}

export async function exportReport(packs: readonly ImportedDatasetPack[]): Promise<void> {
  // One dataset with rows is enough. The others go into the report too, where `DatasetCharts`
  // prints why they are empty.
  if (!packs.some(({ rows }) => rows.length)) return showStatus('No imported charts to export yet.');
  showStatus('Building PDF report from imported charts…', 0);
  if (await save('pdf', REPORT, packs, 'qav-imported-analytics-report', 'PDF export failed.')) {
    showStatus('Full report saved — use Share actions below to email or open.');
  }
}

// ---- what can be done with the file

const ACTIONS = [
  ['folder', 'Show in folder', FolderOpen],
  ['open', 'Open file', ExternalLink],
  ['email', 'Draft email', Mail],
  ['copy', 'Copy image', Copy],
] as const;

/**
 * Shows nothing until a file has been saved. Copying is offered for PNG files only, as `share`
 * puts a picture on the clipboard.
 */
export function ShareBar() {
  const file = exported.value;
  if (!file) return null;
  return (
    <div id="evMisExportShareBar" class="mis-share row" role="status">
      <p>
        <strong id="evMisExportShareTitle">Exported: {file.title}</strong>
        <span id="evMisExportSharePath">{file.filePath}</span>
      </p>
      {ACTIONS.map(
        ([action, label, Icon]) =>
          (action !== 'copy' || file.format === 'png') && (
            <button
              key={action}
              id={action === 'copy' ? 'evMisExportShareCopyBtn' : undefined}
              type="button"
              data-share-action={action}
              onClick={() => share(file, action)}
            >
              <Icon size={14} />
              {label}
            </button>
          ),
      )}
      <IconButton icon={X} label="Dismiss" onClick={forgetExport} />
    </div>
  );
}

/**
 * The bridge does the work for the file at this path. Only if it hands back a picture is there
 * something left to do here, namely writing it to the clipboard.
 */
async function share({ filePath, format, title }: Exported, action: ShareAction): Promise<void> {
  const subject = format === 'pdf' ? 'QAV MIS analytics report' : `QAV MIS chart — ${title}`;
  const answer = await desktopIDE.enterpriseShareExportFile({ filePath, action, subject });
  if (!answer.ok) return showStatus(answer.message || 'Share action failed.');
  if (!answer.picture) return showStatus('Share action completed.');
  try {
    // Fetching a data address lets the browser decode the base64 text into a blob, which
    // `ClipboardItem` takes. An error here or a clipboard that refuses ends in the same message
    // below.
    const picture = await (await fetch(`data:image/png;base64,${answer.picture}`)).blob();
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]);
    showStatus('Chart copied to clipboard — paste into email or chat.');
  } catch {
    showStatus('Could not read the PNG for clipboard copy.');
  }
}
