/** Answers what the page asks about previews, and serves the open folder's own pages to it. */
import { join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { type PageServer, siteName } from '../../../bridge/host/server.ts';
import { parseJson, recordOf } from '../../../json.ts';
import { isTaken } from '../../../ports.ts';
import { isFile, liesIn, readText } from '../../../real-path.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { onFilesChange } from '../../workspace/host/open-files.ts';
import { projectAround } from '../../workspace/host/projects.ts';
import { previewChannels } from '../channels.ts';
import { isHtmlPath } from '../pages.ts';
import type { PreviewPolicy } from './blocked-addresses.ts';
import { namedServers, onServerNamed } from './own-servers.ts';
import { findWorkspacePreviewHtml, previewOf } from './page-files.ts';
import { openSite } from './site.ts';

interface PreviewHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'openPath'>;
  readonly server: Pick<PageServer, 'openSite'>;
  readonly policy: PreviewPolicy;
  readonly userData: UserData;
  readonly devServerUrl: string;
}

/**
 * Wires each preview channel to its handler. Checks throw a Refusal, whose words are meant for the
 * page. `probe.ts` and `find-server.ts` are imported inside the handlers, so they load only when
 * first needed.
 */
export function registerPreview(host: PreviewHost): void {
  const { bridge, shell, policy, devServerUrl } = host;
  const { handle } = bridge;
  // With `||`, an empty workspace falls back to the active one just as a missing one does.
  const folderOf = ({ workspace }: { workspace?: string }) => workspace || activeWorkspace();

  handle(previewChannels.isIdeBackendPreviewUrl, ({ url }) => ({
    blocked: policy.shouldBlockLivePreviewUrl(url ?? ''),
  }));

  handle(
    previewChannels.findWorkspacePreview,
    (request) => {
      const folder = folderOf(request);
      // An empty folder name skips the search and ends in the same refusal as a folder without a
      // page.
      const found = folder && findWorkspacePreviewHtml(folder);
      if (!found) throw new Refusal('No HTML preview file found in this workspace.');
      requireWorkspacePath(found.filePath);
      return found;
    },
    'Could not find workspace preview.',
  );

  handle(
    previewChannels.resolveLivePreviewUrl,
    (request) => {
      if (!request.filePath) throw new Refusal('No file path for preview.');
      // An absolute `filePath` replaces the folder altogether: with `/w/app`, `docs/a.html` gives
      // `/w/app/docs/a.html`, but `/etc/a.html` stays as it is. So the guard has to see the
      // resolved path, and before `isFile` looks at the disk.
      const file = resolve(folderOf(request), request.filePath);
      requireWorkspacePath(file);
      if (!isFile(file)) throw new Refusal('Preview file not found on disk.');
      if (!isHtmlPath(file)) throw new Refusal('Live Preview supports .html files for local open.');
      const found = previewOf(file);
      return { ...found, fileUrl: found.url };
    },
    'Could not resolve preview URL.',
  );

  handle(previewChannels.probePreviewUrl, async ({ url: given }) => {
    // A missing or blank address means the configured development server.
    const url = given?.trim() || devServerUrl;
    // Passed on without its object, here and to `addressToOpen`, so the policy's function must
    // work without `this`.
    const isBlocked = policy.shouldBlockLivePreviewUrl;
    if (!URL.canParse(url)) throw new Refusal('Invalid preview URL.', { url, reachable: false });
    if (!/^https?:$/.test(new URL(url).protocol)) {
      throw new Refusal('URL must be http or https.', { url, reachable: false });
    }
    const { probe } = await import('./probe.ts');
    // A blocked address is settled without any request being sent. `probe` gets the same check for
    // the redirects it follows, so either branch can give `blocked`.
    const result = isBlocked(url) ? { url, reachable: false, blocked: true } : await probe(url, isBlocked);
    const message = "Use your project's local dev server — not the IDE platform host.";
    return result.blocked ? { ...result, message } : result;
  });

  handle(
    previewChannels.openPreviewUrl,
    async ({ url }) => {
      const address = addressToOpen(url?.trim() ?? '', policy.shouldBlockLivePreviewUrl);
      await shell.openPath(address).catch((error: Error) => {
        throw new Refusal(error.message || 'Could not open preview in browser.');
      });
      return { url: address };
    },
    'Could not open preview in browser.',
  );

  /** Where each folder's server was found last. */
  const last = new Map<string, string>();
  // Shared by two channels, so the address that gets opened is found in the same way as the one
  // that is shown.
  const findDevServer = async () => {
    const { findOwnServer, portOf } = await import('./find-server.ts');
    const folder = activeWorkspace();
    const named = namedServers(folder).filter((url) => !policy.shouldBlockLivePreviewUrl(url));
    // The address found last time goes in as a hint, undefined on the first search in a folder. A
    // search that finds nothing leaves the remembered address in place.
    const own = await findOwnServer(named, folder, last.get(folder));
    if (own) last.set(folder, own);
    const isOwn = own !== undefined;
    // The port is tried only for a server of the project's own. With none found, the answer is
    // `devServerUrl` with `isOwn` and `isRunning` both false, even if something listens there.
    const isRunning = isOwn && (await isTaken(portOf(own), 'localhost'));
    return { url: own ?? devServerUrl, isOwn, isRunning, command: commandOf(folder) };
  };
  handle(previewChannels.awaitServerEnd, async ({ url }, _, signal) => {
    const { hasEnded } = await import('./find-server.ts');
    return { hasEnded: await hasEnded(url, requireFolder(), signal) };
  });
  handle(previewChannels.findDevServer, findDevServer);
  // The push carries no address; a page that wants it has to ask `findDevServer`.
  onServerNamed(() => bridge.pushToAll(previewChannels.onServerNamed, undefined));
  handle(previewChannels.openDevServerUrl, async () => {
    const { url } = await findDevServer();
    await shell.openPath(url).catch((error: Error) => {
      throw new Refusal(error.message);
    });
    return { url };
  });

  serveFolders(host);
}

/** The script that brings up the project's own server; empty where it has none. */
function commandOf(folder: string): string {
  const { scripts } = recordOf(parseJson(readText(join(folder, 'package.json'))));
  // The order of the names decides, not their order in `package.json`: with both `start` and `dev`
  // there, the result is `npm run dev`.
  const name = ['dev', 'start', 'serve'].find((name) => name in recordOf(scripts));
  return name ? `npm run ${name}` : '';
}

/**
 * Goes by the ending alone, in upper or lower case: `photo.JPEG` passes, `setup.exe` does not.
 */
const isShownByBrowsers = (path: string): boolean =>
  isHtmlPath(path) || /\.(?:svg|png|jpe?g|gif|webp|pdf|txt)$/i.test(path);

/**
 * Gives back the address to hand to the system, or throws a Refusal. Files must pass the workspace
 * guard and be of a kind that browsers show; web addresses must pass `isBlocked`.
 */
function addressToOpen(address: string, isBlocked: (address: string) => boolean): string {
  if (!address) throw new Refusal('Missing preview URL.');
  if (!URL.canParse(address)) throw new Refusal('Invalid preview URL.');
  const url = new URL(address);
  if (url.protocol === 'file:') {
    const file = requireWorkspacePath(fileURLToPath(url), { allowRoot: false });
    if (!isFile(file)) throw new Refusal('Preview file not found.');
    // Systems start some files where they would show others, and a page says itself which address it has.
    if (!isShownByBrowsers(file)) throw new Refusal('Only pages can be opened in the browser.');
    // Built anew from the checked path, so a query or fragment is dropped: `a.html?x=1#top` opens
    // as `a.html`.
    return pathToFileURL(file).href;
  }
  if (!/^https?:$/.test(url.protocol)) throw new Refusal('Only http(s) or file preview URLs can be opened.');
  if (isBlocked(address)) throw new Refusal('That preview URL cannot be opened in the browser.');
  return url.href;
}

/** Each window has sites of its own for what it shows of the open folder, and hears when a file of the page on show changes. */
function serveFolders({ bridge, server, userData }: PreviewHost): void {
  const sites = new Map<PageWindow, readonly ReturnType<typeof openFor>[]>();
  /** Pages find again what they have kept in the browser, as on any other server. */
  const nameOf = (root: string): string => {
    const kept = userData.trustIn(root);
    // `siteName()` runs only where no name is stored yet; writing it back gives the next site for
    // this root the same name.
    const { name = siteName() } = kept.readJson<{ name?: string }>('site.json', {});
    kept.writeJson('site.json', { name });
    return name;
  };
  const openFor = (root: string) => {
    const site = openSite(root);
    // `origin` and `close`, needed below, come from `server.openSite`; `answer`, `begin` and
    // `changeIn` come from the site itself.
    return {
      root,
      ...site,
      ...server.openSite(site.answer, nameOf(root)),
      folderUrl: pathToFileURL(root).href,
    };
  };

  bridge.handle(previewChannels.serveFolder, ({ page }, window) => {
    const folder = requireFolder();
    const root = page ? projectAround(filePathOf(page), folder) : folder;
    const before = sites.get(window);
    if (!before) {
      // Registered once per window, at its first site. The list is looked up when the window
      // closes, so sites added later are closed too.
      window.onClosed(() => {
        for (const site of sites.get(window) ?? []) site.close();
        sites.delete(window);
      });
    }
    // After a change of folder, sites that fail the check against the new one are closed during
    // the filtering itself. They drop out of the list only as long as `close()` returns nothing
    // truthy.
    const known = before?.filter((site) => liesIn(folder, site.root) || site.close()) ?? [];
    // A site with the same root is used again and keeps its origin.
    const site = known.find((one) => one.root === root) ?? openFor(root);
    // Forgets the names asked for in vain; without this, a mixed folder's site that had passed its
    // limit would go on refusing everything.
    site.begin();
    // The set keeps a reused site from being listed twice: A, B and again B stay A, B.
    sites.set(window, [...new Set([...known, site])]);
    // Development servers let whatever pages of "localhost" read the project that they serve. With a dot at its end they take
    // the name for another one; not every other browser knows it then.
    const origin = window.desktopWindow ? site.origin.replace(/(?=:\d+$)/, '.') : site.origin;
    return { origin, folderPath: root, folderUrl: site.folderUrl };
  });

  onFilesChange(({ folders }) => {
    for (const [window, own] of sites) {
      // A site that reports no change gives undefined and is filtered out; a window without
      // changes hears nothing.
      const changes = own.map(({ changeIn }) => changeIn(folders)).filter(Boolean);
      if (changes.length === 0) continue;
      // One `part` outweighs any `data`: for `data` and `part` together, `isData` is false.
      bridge.push(window, previewChannels.onServedFilesChanged, { isData: !changes.includes('part') });
    }
  });
}

/** Empty for an address that is none of a file here. */
function filePathOf(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    return '';
  }
}
