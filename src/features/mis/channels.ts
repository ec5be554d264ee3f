/** What the dashboard asks of the host: to make files of its charts, to pass those on, and to ask the assistant. */
import { request } from '../../bridge/channel.ts';

export interface ChartExport {
  readonly format: 'png' | 'pdf';
  /** A whole page: nothing of the window is in the picture. */
  readonly html: string;
  /** Of the file, without its ending. */
  readonly defaultName: string;
}

export type ShareAction = 'folder' | 'open' | 'email' | 'copy';

export interface ShareRequest {
  readonly filePath: string;
  readonly action: ShareAction;
  readonly subject: string;
}

export interface MisQuestion {
  readonly message: string;
  readonly context: object;
  readonly history: readonly { readonly role: 'user' | 'model'; readonly text: string }[];
  readonly agent: string;
}

export interface MisAnswer {
  readonly text: string;
  readonly usage: unknown;
  readonly model_used: string | null;
  /** Why it took so long, in the platform's words. */
  readonly latency_notice: string | null;
  /** With a failure: the platform no longer knows who asks. */
  readonly requires_login?: boolean;
}

export const misChannels = {
  /** Empty where charts can be exported. */
  enterpriseWhyNoExport: request<void, { reason: string }>('ide:enterprise-why-no-export'),
  enterpriseExportChart: request<ChartExport, { destinationPath: string }>(
    'ide:enterprise-export-chart',
    'or empty',
  ),
  /** `picture`: for "copy", base64; the window alone can put it on the clipboard. */
  enterpriseShareExportFile: request<ShareRequest, { picture?: string }>(
    'ide:enterprise-share-export-file',
    'or empty',
  ),
  enterpriseMisAiChat: request<MisQuestion, MisAnswer>('ide:enterprise-mis-ai-chat', 'or empty'),
};
