/** What the page may ask about the demos' projects. */
import { request } from '../../bridge/channel.ts';
import type { ShellResult } from '../agent/protocol.ts';
import type { MayAsk } from '../consent/channels.ts';

/** By default the open folder. */
interface InFolder {
  readonly cwd?: string;
}

export interface WrittenProject {
  readonly slug: string;
  /** Relative paths, in the order in which they were written; what a person has changed is not among them. */
  readonly written: readonly string[];
  /** Names of the pictures and animations among them. */
  readonly assets: readonly string[];
}

export const demoChannels = {
  /** Writes a demo's whole project into a new folder below Documents and opens it. */
  prepareGuidedDemoWorkspace: request<
    { slug?: string },
    WrittenProject & { folderPath: string; synced: true }
  >('ide:prepare-guided-demo-workspace', 'or empty'),
  /** Brings back what is missing of a demo's project, and what is still as an older version left it. */
  syncGuidedDemoTemplate: request<InFolder & { slug?: string; template?: string }, WrittenProject>(
    'ide:sync-guided-demo-template',
    'or empty',
  ),
  copyGuidedDemoAssets: request<
    InFolder & { pack?: string },
    { pack: string; destDir: string; copied: readonly string[] }
  >('ide:copy-guided-demo-assets', 'or empty'),
  /** Fails where `startGuidedDemoServer` would not even begin. */
  guidedDemoMayStart: request<InFolder, MayAsk>('ide:guided-demo-may-start', 'or empty'),
  /** `npm install`, `npm ci` or `node database/seed.js`; it ends when the request is called off. */
  runGuidedDemoShell: request<InFolder & { command?: string }, ShellResult>(
    'ide:run-guided-demo-shell',
    'or empty',
  ),
  /** Installs and seeds what is missing first. There is one server: it takes the place of that of any other folder. */
  startGuidedDemoServer: request<InFolder & { port?: number }, { port: number; url: string }>(
    'ide:start-guided-demo-server',
    'or empty',
  ),
  stopGuidedDemoServer: request('ide:stop-guided-demo-server'),
};
