/**
 * Where an address leads that the preview is to show: to a page of the open folder, as the host serves it, to a server, or
 * nowhere, and then it says why.
 */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { isWithin, movedPath, relativePath } from '../../workspace/paths.ts';
import type { FolderSite, PreviewProbeResult } from '../channels.ts';

/** Why no page shows. */
export type Problem =
  | { readonly kind: 'starting'; readonly text: string }
  | { readonly kind: 'project'; readonly text: string }
  | { readonly kind: 'empty' | 'blocked' }
  | { readonly kind: 'unreachable'; readonly url: string; readonly reason: string }
  | { readonly kind: 'refused' | 'nothing'; readonly url: string }
  | { readonly kind: 'failed'; readonly code: number }
  | { readonly kind: 'other'; readonly text: string };

/** An address as the person knows it and as the frame loads it, or why it cannot be shown. */
type Way =
  | { readonly shown: string; readonly frame: string }
  | { readonly problem: Problem; readonly foot: string; readonly notice: string };

export const findWay = (address: string): Promise<Way> =>
  isFileUrl(address) ? findFile(address) : findServer(address);

export const isFileUrl = (address: string) => /^file:/i.test(address);

/** A bare host is one of the web; an address that the engine cannot read is tried as it stands. */
export function complete(text: string): string {
  const address = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text) ? text : `http://${text}`;
  return URL.canParse(address) ? new URL(address).href : address;
}

/** With the letters that its signs stand for. */
export const readable = (address: string): string =>
  address.replace(/(?:%[89a-f][\da-f])+/gi, (signs) => {
    const [text] = new URLSearchParams(signs).keys();
    return text && /^[\p{L}\p{M}]+$/u.test(text) ? text : signs;
  });

const noWay = (text: string): Way => ({
  problem: { kind: 'other', text },
  foot: 'Could not load preview',
  notice: text,
});

/** Another folder is another project. */
export function forgetServers(): void {
  site = undefined;
  projectServer = '';
}

// ---- servers

/** Where the development server is expected, and whether a program of this folder has brought up what answers there. */
export const devServer = signal({
  url: 'http://localhost:5173',
  isOwn: false,
  isRunning: false,
  command: '',
});

export async function findDevServer(): Promise<typeof devServer.value> {
  const answer = await desktopIDE.findDevServer().catch(() => undefined);
  if (answer?.ok) devServer.value = answer;
  return devServer.peek();
}

/** Where the server answers that a project has brought up: `http://127.0.0.1:3854`. */
let projectServer = '';
export const isOfProject = (url: string): boolean =>
  URL.canParse(url) && new URL(url).origin === projectServer;
export const knowServerOfProject = (url: string): void => void (projectServer = new URL(url).origin);

/** One that answers with an error of its own has something to tell. */
const hasAnswered = (answer: { readonly ok: boolean } & Partial<PreviewProbeResult>): boolean =>
  answer.ok && !answer.blocked && Boolean(answer.reachable || answer.statusCode);

export async function isThere(url: string): Promise<boolean> {
  const answer = await desktopIDE.probePreviewUrl({ url }).catch(() => undefined);
  return answer !== undefined && hasAnswered(answer);
}

async function findServer(url: string): Promise<Way> {
  const answer = await desktopIDE.probePreviewUrl({ url });
  if (!answer.ok) return noWay(answer.message);
  if (answer.blocked) {
    const notice = "Live Preview: enter your project's local dev server URL";
    return { problem: { kind: 'blocked' }, foot: BLOCKED, notice };
  }
  if (hasAnswered(answer)) return { shown: answer.url, frame: answer.url };
  if (isOfProject(url)) {
    const text = 'The server of this project has ended.';
    return { problem: { kind: 'project', text }, foot: 'Server not reachable', notice: text };
  }
  return {
    problem: { kind: 'unreachable', url, reason: answer.message || 'Connection refused' },
    foot: 'Server not reachable',
    notice: `Live Preview: server not running at ${url}`,
  };
}

export const BLOCKED = 'Preview blocked — use your project URL';

// ---- pages of the folder

/** Where the page on show lies, as the host serves it to this window. */
let site: FolderSite | undefined;

async function findFile(url: string): Promise<Way> {
  const answer = await desktopIDE.serveFolder({ page: url });
  if (!answer.ok) return noWay(answer.message);
  site = answer;
  return url.startsWith(`${site.folderUrl}/`)
    ? { shown: url, frame: site.origin + url.slice(site.folderUrl.length) }
    : noWay('Live Preview shows pages of the open folder.');
}

/** A served page is told by its file address. */
export const asShown = (address: string): string =>
  site && address.startsWith(`${site.origin}/`)
    ? site.folderUrl + address.slice(site.origin.length)
    : address;

/** A text with addresses that only this window is served, and only today: a file in that place links to what lies there. */
export function linkedFrom(path: string, text: string): string {
  if (!site) return text;
  const { origin, folderPath } = site;
  const depth = isWithin(folderPath, path) ? relativePath(folderPath, path).split('/').length - 1 : 0;
  return text.replaceAll(`${origin}/`, '../'.repeat(depth));
}

/** Where the page at an address lies once a file or folder has another name; empty where that changes nothing. */
export function movedPage(address: string, { from, to }: { from: string; to: string }): string {
  if (!site || !address.startsWith(`${site.folderUrl}/`)) return '';
  const name = decodeURIComponent(address.slice(site.folderUrl.length).replace(/[?#].*/, ''));
  const path = site.folderPath + name;
  return isWithin(from, path) ? movedPath(path, from, to) : '';
}
