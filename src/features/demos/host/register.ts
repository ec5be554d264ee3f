/** Writes the demos' projects out, gets them ready and runs their one server. */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { documentsFolder } from '../../../shell/folders.ts';
import { utcStamp } from '../../../stamp.ts';
import { runCommand } from '../../agent/host/command.ts';
import { requireYes } from '../../consent/host/consent.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, openWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { leaveWorkspace } from '../../workspace/host/leaving.ts';
import { demoChannels } from '../channels.ts';
import { demos } from '../demos.ts';
import { INSTALL, reasonOf, SEED } from '../setup.ts';
import { openProjects } from './projects.ts';
import { endDemoServer, startDemoServer } from './server.ts';

const NO_SERVER = 'server.js not found in workspace.';

/**
 * npm reads settings from variables with this prefix, so nothing has to be written into the
 * project or the person's own configuration.
 */
const NPM = {
  // What it would like to tell besides takes time, too.
  npm_config_audit: 'false',
  npm_config_fund: 'false',
  // Without a connection it would wait for more than a minute at each package.
  npm_config_fetch_retries: '1',
  npm_config_fetch_retry_mintimeout: '1000',
  // What one demo has brought the next needs no connection for.
  npm_config_prefer_offline: 'true',
};

interface DemoHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

export function registerDemos({ bridge, userData, telemetry }: DemoHost): void {
  const { handle } = bridge;
  const projects = openProjects(userData);

  // A blank `cwd` means the open folder, and without one the call is refused. Either way the path
  // goes through the workspace guard, so each handler that takes a folder should get it from here.
  const folderOf = ({ cwd }: { cwd?: string }) =>
    requireWorkspacePath(cwd?.trim() || requireFolder('No workspace open.'));

  handle(
    demoChannels.prepareGuidedDemoWorkspace,
    async ({ slug: given = 'ecommerce' }, window) => {
      // Comes first: if leaving fails, no folder has been made yet.
      await leaveWorkspace(window);
      // The slug becomes part of a folder name, so each run of other characters turns into one
      // hyphen: `my shop` gives `my-shop`, and `../x` gives `-x`. A slug of blanks only falls back
      // to the default.
      const slug = given.trim().replace(/[^a-z\d-]+/gi, '-') || 'ecommerce';
      const folderPath = join(documentsFolder(), 'QAV-Demos', `qav-${slug}-demo-${utcStamp()}`);
      mkdirSync(folderPath, { recursive: true });
      // The files are written before the folder is opened, so the workspace starts out complete.
      const project = projects.sync(slug, folderPath);
      openWorkspace(folderPath, { by: window });
      void telemetry.track('guided_demo.workspace_prepared', { slug, files: project.written.length });
      return { ...project, folderPath, synced: true };
    },
    'Could not create demo workspace',
  );

  handle(demoChannels.syncGuidedDemoTemplate, ({ slug, template, ...where }) =>
    projects.sync((slug || template || '').trim().toLowerCase(), folderOf(where)),
  );

  handle(
    demoChannels.copyGuidedDemoAssets,
    ({ pack: given = '', ...where }) => {
      const pack = given.trim().toLowerCase();
      const folder = folderOf(where);
      // An empty pack matches no demo and is refused below as `(none)`.
      const demo = demos.find((one) => pack && one.pack === pack);
      if (!demo) throw new Refusal(`Unknown or missing demo asset pack: ${pack || '(none)'}`);
      // Holds only what was written just now; a file that was already up to date, or that the
      // person changed, is not in it.
      const copied = projects.copyAssets(demo, folder);
      return { pack, destDir: join(folder, 'public', 'assets', pack), copied };
    },
    'Could not copy demo assets.',
  );

  // Comes before anything that a folder brings is run, be it a shell command, an installation, the
  // seed or the server. A folder written here has nothing to ask about.
  const requireAllowed = (folder: string) => requireYes(async () => projects.broughtBy(folder));
  handle(demoChannels.guidedDemoMayStart, async (where) => {
    const folder = folderOf(where);
    // It has nothing to show but its files, as any folder has.
    if (!projects.hasServer(folder)) throw new Refusal(NO_SERVER);
    await requireAllowed(folder);
    return {};
  });

  // ---- one step after another: two installations in one folder would spoil each other

  const steps = oneByOne();
  const inTurn = <T>(signal: AbortSignal, step: () => Promise<T>): Promise<T> =>
    steps(() => {
      // Looked at when the turn comes, not when the step is queued, so a call given up while it
      // waited never starts.
      signal.throwIfAborted();
      return step();
    });

  const run = (command: string, folder: string, stopped: AbortSignal) =>
    runCommand(command, { folder, stopped, env: NPM });

  handle(demoChannels.runGuidedDemoShell, async ({ command: given = '', ...where }, _, signal) => {
    const command = given.trim();
    // The whole command must equal one of these, since it goes to a shell.
    if (![INSTALL, 'npm ci', SEED].includes(command) || !(where.cwd?.trim() || activeWorkspace())) {
      throw new Refusal('Command not allowed for guided demo.');
    }
    const folder = folderOf(where);
    // Asked before the turn is taken, so an open question does not hold up other steps.
    await requireAllowed(folder);
    return inTurn(signal, () => run(command, folder, signal));
  });

  handle(
    demoChannels.startGuidedDemoServer,
    ({ port: given, ...where }, _, signal) => {
      const folder = folderOf(where);
      // A missing port, zero or text that is no number gives the default.
      const port = Number(given) || 3847;
      // Getting ready and starting share one turn, so no other installation comes between them.
      return inTurn(signal, async () => {
        await getReady(folder, signal);
        signal.throwIfAborted();
        await startDemoServer(folder, port);
        // The start itself takes no signal, so a stop that came in the meantime is made good here.
        if (signal.aborted) endDemoServer();
        return { port, url: `http://127.0.0.1:${port}` };
      });
    },
    'Could not start demo server.',
  );

  // Not put in the queue, so it need not wait for an installation to finish.
  handle(demoChannels.stopGuidedDemoServer, () => {
    endDemoServer();
    return {};
  });

  // Brings a folder to the point where its server can start: consent, then `server.js`, the
  // packages and the data. Each step is skipped if its result is there already, so a second start
  // is quick.
  async function getReady(folder: string, signal: AbortSignal): Promise<void> {
    await requireAllowed(folder);
    // Looked up anew at each call, because the restore in between may have brought the file back.
    const hasServer = () => existsSync(join(folder, 'server.js'));
    // What else somebody has deleted stays so.
    if (!hasServer()) projects.restore(folder);
    if (!hasServer()) throw new Refusal(NO_SERVER);
    // A command that fails ends the whole preparation, with a reason the person can read.
    const need = async (command: typeof INSTALL | typeof SEED) => {
      const result = await run(command, folder, signal);
      if (!result.ok) throw new Refusal(reasonOf(command, result));
    };
    const packages = join(folder, 'node_modules');
    // npm writes it last. It would go on from half an installation, and take packages that are half there for whole.
    if (!existsSync(join(packages, '.package-lock.json'))) {
      // Elsewhere another program may have installed them, or somebody has written some.
      if (projects.isOwn(folder)) await rm(packages, { recursive: true, force: true });
      await need(INSTALL);
    }
    // Seeds last, when the packages it may load are there, and only without data, so what the demo
    // has stored since survives a restart.
    if (existsSync(join(folder, 'database', 'seed.js')) && !hasData(folder)) await need(SEED);
  }
}

/**
 * One JSON file directly in `data` is enough, such as `factory.json`; a missing or empty folder
 * counts as no data.
 */
function hasData(folder: string): boolean {
  const data = join(folder, 'data');
  return existsSync(data) && readdirSync(data).some((name) => /\.json$/i.test(name));
}
