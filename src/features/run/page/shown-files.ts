/** Files that are no programs: what F5 shows of them instead of running them. */
import { openFileByPath } from '../../editor/page/documents.ts';
import { isMarkdownPath } from '../../markdown/markdown.ts';
import { setMode } from '../../markdown/page/mode.ts';
import { isShowingPage, openBestPreview, reloadCurrent } from '../../preview/page/preview.ts';
import { isHtmlPath } from '../../preview/pages.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, dirname, isSamePath, isWithin } from '../../workspace/paths.ts';

/** How a file is shown; undefined where it is to be run. */
export function wayToShow(path: string): (() => Promise<void>) | undefined {
  if (isMarkdownPath(path)) return () => readMarkdown(path);
  if (isHtmlPath(path)) return () => openBestPreview(path);
  if (/\.css$/i.test(path)) return () => showStyled(path);
  return undefined;
}

async function readMarkdown(path: string): Promise<void> {
  const document = await openFileByPath(path);
  if (document) setMode('preview', document);
}

/** Whoever looks at a page sees there what has become of it. */
async function showStyled(path: string): Promise<void> {
  if (isShowingPage()) reloadCurrent();
  else await openBestPreview(await pageOf(path));
}

/** The page that a style sheet belongs to, as far as its place tells: the nearest one, at its side or above. */
async function pageOf(path: string): Promise<string | undefined> {
  await refreshTree();
  const pages = workspaceFiles.peek().flatMap(({ fullPath }) => (isHtmlPath(fullPath) ? fullPath : []));
  const root = folder.peek();
  for (let at = dirname(path); root && isWithin(root, at); at = dirname(at)) {
    const beside = pages.filter((page) => isSamePath(dirname(page), at));
    const found = beside.find((page) => /^index\./i.test(basename(page))) ?? beside[0];
    if (found) return found;
    if (isSamePath(at, root)) break;
  }
  return undefined;
}
