/** What the page asks about previews of the person's own project. */
import { push, request } from '../../bridge/channel.ts';

/** `workspace` is the folder that the page shows; by default the host's open one. */
interface InFolder {
  readonly workspace?: string;
}

export interface PreviewProbeResult {
  /** The address that answered, to be shown; else the one that was asked. */
  readonly url: string;
  readonly reachable: boolean;
  /** It belongs to the platform, or leads there: never shown. */
  readonly blocked?: boolean;
  /** Also of a server that answers with an error of its own, which is not `reachable`. */
  readonly statusCode?: number;
  /** Why it is not reachable. */
  readonly message?: string;
}

export interface PreviewPage {
  readonly filePath: string;
  /** A file address. */
  readonly url: string;
  /** Its scripts have to be built first: shown as a file it stays empty. */
  readonly needsServer: boolean;
  /** A server fills it in; without one it shows as it stands. */
  readonly isTemplate: boolean;
}

/** The open folder, or the part of it that a page gets, as a website for one window. */
export interface FolderSite {
  /** Where its files are served; nobody else knows the name. */
  readonly origin: string;
  readonly folderPath: string;
  /** The file address of the folder, without a slash at its end. */
  readonly folderUrl: string;
}

export const previewChannels = {
  isIdeBackendPreviewUrl: request<{ url: string }, { blocked: boolean }>(
    'ide:is-ide-backend-preview-url',
    'or empty',
  ),
  findWorkspacePreview: request<InFolder, PreviewPage>('ide:find-workspace-preview', 'or empty'),
  resolveLivePreviewUrl: request<
    InFolder & { filePath: string },
    { url: string; fileUrl: string; needsServer: boolean; isTemplate: boolean }
  >('ide:resolve-live-preview-url', 'or empty'),
  probePreviewUrl: request<{ url?: string }, PreviewProbeResult>('ide:probe-preview-url', 'or empty'),
  openPreviewUrl: request<{ url: string }, { url: string }>('ide:open-preview-url', 'or empty'),
  /** Where the project's own server answers, else where one is usually expected; and what starts it, as far as its files tell. */
  findDevServer: request<void, { url: string; isOwn: boolean; isRunning: boolean; command: string }>(
    'ide:find-dev-server',
  ),
  /** Answers once nothing listens there any more; at once where the system does not tell. */
  awaitServerEnd: request<{ url: string }, { hasEnded: boolean }>('ide:await-server-end', 'as is'),
  /** A program of the folder has printed the address of another server. */
  onServerNamed: push('ide:server-named'),
  openDevServerUrl: request<void, { url: string }>('ide:open-dev-server-url'),
  /** `page` is the file address of the page to show. */
  serveFolder: request<{ readonly page?: string }, FolderSite>('ide:serve-folder', 'or empty'),
  /** A file that was asked for by the page on show, or missed there, is not what it was. */
  /** `isData`: no part of the page, but only what its scripts read. */
  onServedFilesChanged: push<{ readonly isData: boolean }>('ide:served-files-changed', 'as is'),
};
