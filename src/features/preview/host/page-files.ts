/** The HTML files of a folder that can be previewed. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isFile, isFolder } from '../../../real-path.ts';
import type { PreviewPage } from '../channels.ts';
import { isHtmlPath } from '../pages.ts';

/** Folders of a project that are websites of their own. */
export const SITE_FOLDERS: readonly string[] = ['public', 'dist', 'build', 'www', 'src'];

const WORKSPACE_PREVIEW_HTML_CANDIDATES: readonly string[] = [
  'index.html',
  ...SITE_FOLDERS.map((folder) => `${folder}/index.html`),
];

/** The page that a folder is most likely previewed by; undefined when it has none. */
export function findWorkspacePreviewHtml(workspace: string): PreviewPage | undefined {
  const known = WORKSPACE_PREVIEW_HTML_CANDIDATES.map((name) => join(workspace, name)).find(isFile);
  const found = known ?? htmlFilesIn(workspace).find(isFile);
  return found === undefined ? undefined : { filePath: found, ...previewOf(found) };
}

function htmlFilesIn(folder: string): string[] {
  const isIndex = (name: string) => /^index\.html?$/i.test(name);
  const names = isFolder(folder) ? readdirSync(folder) : [];
  return names
    .filter(isHtmlPath)
    .sort((a, b) => Number(isIndex(b)) - Number(isIndex(a)) || a.localeCompare(b))
    .map((name) => join(folder, name));
}

/** What bundlers have in their pages, and no browser can read. */
const UNBUILT =
  /<script\b[^>]*\bsrc\s*=\s*["']?(?:\/src\/|[^"'\s>]*\.(?:tsx?|jsx|vue|svelte)\b)|%PUBLIC_URL%/i;

export function previewOf(file: string): Omit<PreviewPage, 'filePath'> {
  const text = readFileSync(file, 'utf8');
  return { url: pathToFileURL(file).href, needsServer: UNBUILT.test(text), isTemplate: text.includes('{% ') };
}
