/** Makes files of charts, passes on those that were made here, and asks the platform's assistant for reports. */
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, textOf, wordsOf } from '../../../json.ts';
import { documentsFolder } from '../../../shell/folders.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { Config } from '../../config/host/config.ts';
import { packIdeAiFailureResponse, toAiFailure } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import { type Reports, reportTimeout } from '../../telemetry/host/reports.ts';
import { misChannels } from '../channels.ts';
import { exportName } from '../export-name.ts';

/**
 * The picked members are all that this module calls, so whoever registers it can pass in a small
 * substitute for the shell, the platform client or the reports.
 */
interface MisHost {
  readonly bridge: Bridge;
  readonly shell: Pick<
    Shell,
    'openPath' | 'printToPdf' | 'printToPng' | 'showInFolder' | 'showSaveDialog' | 'whyNoPrinting'
  >;
  readonly config: Config;
  readonly platform: Pick<PlatformClient, 'postJson'>;
  readonly reports: Pick<Reports, 'reportError'>;
}

/** So wide is the picture of a chart, in pixels of the page. */
const PICTURE_WIDTH = 760;

/**
 * Call it once per bridge: the export and share handlers work together through one set of paths,
 * which lives in memory and starts out empty with each call.
 */
export function registerMis({ bridge, shell, config, platform, reports }: MisHost): void {
  /** Only these can be passed on. */
  const exported = new Set<string>();

  // The ending is compared without regard to case: for a PDF, "Q1.PDF" stays as it is, while
  // "Q1.png" becomes "Q1.png.pdf".
  async function save(window: PageWindow, name: string, kind: 'pdf' | 'png', data: Buffer) {
    const path = await shell.showSaveDialog(window, {
      title: 'Export chart',
      startAt: join(documentsFolder(), name.toLowerCase().endsWith(`.${kind}`) ? name : `${name}.${kind}`),
      filters: [{ name: kind === 'pdf' ? 'PDF' : 'PNG image', extensions: [kind] }],
    });
    // A closed dialog gives no path. Stopping here means that nothing is written or remembered.
    if (!path) throw new Refusal('Export cancelled.');
    // Made absolute in the same way as in the share handler, or the lookup in the set would miss.
    const destinationPath = resolve(path);
    await writeFile(destinationPath, data);
    // Comes after the write, so a file that could not be written cannot be shared either.
    exported.add(destinationPath);
    return { destinationPath };
  }

  bridge.handle(misChannels.enterpriseWhyNoExport, () => ({ reason: shell.whyNoPrinting() }));

  bridge.handle(
    misChannels.enterpriseExportChart,
    async ({ format, html, defaultName }, window) => {
      if (!html) throw new Refusal('Chart area is not available for export.');
      // Each run of characters that exportName does not take becomes one underscore: "Q1 / Sales"
      // turns into "Q1_Sales".
      const name = exportName(defaultName || 'qav-chart');
      // Whatever is not "pdf" becomes a PNG, a missing format included. The drawing is finished
      // before the save dialog opens, so a chart that cannot be drawn asks nobody for a place.
      return String(format).toLowerCase() === 'pdf'
        ? save(window, name, 'pdf', await shell.printToPdf(html))
        : save(window, name, 'png', await shell.printToPng(html, PICTURE_WIDTH));
    },
    'Chart export failed.',
  );

  bridge.handle(
    misChannels.enterpriseShareExportFile,
    async ({ filePath = '', action, subject }) => {
      // A missing path resolves to the working folder, which is not in the set, and is refused
      // below.
      const path = resolve(filePath);
      // The set shows that the file was made here; the look at the disk is for one that was moved
      // or deleted since.
      if (!exported.has(path) || !existsSync(path)) throw new Refusal('Exported file not found.');
      switch (String(action).toLowerCase()) {
        case 'folder':
        case 'show':
          await shell.showInFolder(path);
          return {};
        case 'open':
          await shell.openPath(path);
          return {};
        case 'email':
          await shell.openPath(mailAbout(path, subject || 'QAV MIS chart export'));
          return {};
        case 'copy':
          // The picture goes back to the caller as base64; this handler does not touch the
          // clipboard itself.
          if (!/\.png$/i.test(path)) throw new Refusal('Only PNG charts can be copied to the clipboard.');
          return { picture: (await readFile(path)).toString('base64') };
        default:
          throw new Refusal('Unsupported share action.');
      }
    },
    'Share action failed.',
  );

  // Failures come back as answers, not as exceptions, so the page can show them in the
  // conversation. The signal is handed on to the request.
  bridge.handle(misChannels.enterpriseMisAiChat, async (question, _, signal) => {
    const message = question.message?.trim();
    if (!message) return { ok: false, message: 'Message is required' };
    // These defaults stand in for undefined only; a null would pass through to the platform.
    const { context = {}, history = [], agent = 'gemini3_flash' } = question;
    const body = { message, context, agent, history };
    try {
      const answer = await platform.postJson(config.endpoints.enterpriseChat, body, signal);
      // An answer that is no object is treated as an empty one and ends below as "no content".
      const reply = isJsonObject(answer) ? answer : {};
      // Only an explicit false counts as failure; an answer without the field is judged by its
      // text.
      if (reply.success === false) return packIdeAiFailureResponse(reply, CHAT_FAILED);
      const text = wordsOf(reply.text);
      if (!text) return { ok: false, message: 'Enterprise AI returned no content' };
      return {
        text,
        usage: reply.usage ?? null,
        model_used: textOf(reply.model_used) || null,
        latency_notice: wordsOf(reply.latency_notice) || null,
      };
    } catch (error) {
      // Reported before the error is turned into an answer, because afterwards nobody would see
      // the error itself.
      reportTimeout(reports, error as Error, misChannels.enterpriseMisAiChat.name);
      return toAiFailure(error, CHAT_FAILED);
    }
  });
}

/**
 * May stand below its use: the handlers read it when a question comes in, long after the module
 * has loaded.
 */
const CHAT_FAILED = 'Quorvia Enterprise AI could not complete this request.';

/** The file itself cannot be handed to a mail program: the text asks to attach it. */
function mailAbout(path: string, subject: string): string {
  // A blank line parts the paragraphs, while file and path share one and stand on neighbouring
  // lines.
  const body = [
    'Hello,',
    'Please find the QAV Business MIS export attached.',
    `File: ${basename(path)}\nPath: ${path}`,
    'Attach the file from the folder if your mail app did not include it automatically.',
    '— QAV Business Solutions',
  ].join('\n\n');
  // No address stands before the question mark, so the person picks the recipient. Both fields are
  // encoded, or a subject with "R&D" would end at the ampersand.
  return `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
