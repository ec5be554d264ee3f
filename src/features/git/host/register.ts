/** Answers what the page asks about the repository of the open folder. */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Config } from '../../config/host/config.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { registerBranches } from './branches.ts';
import { registerClone } from './clone.ts';
import { registerCommitContext } from './commit-context.ts';
import { stayingInFolder } from './git.ts';
import { registerMerge } from './merge.ts';
import { registerPullRequests } from './pull-requests.ts';
import { registerRemotes } from './remotes.ts';
import { registerTokens } from './tokens.ts';
import { registerWorkingTree } from './working-tree.ts';

/**
 * Of the configuration only `version` is needed, which pull requests send in their User-Agent.
 */
interface GitHost {
  readonly bridge: Bridge;
  readonly secrets: Secrets;
  readonly telemetry: Telemetry;
  readonly config: Pick<Config, 'version'>;
}

export function registerGit({ bridge, secrets, telemetry, config }: GitHost): void {
  // Has to come first: remotes, pull requests and cloning share the `tokens` it returns, so what
  // one of them forgets is forgotten for the others.
  const tokens = registerTokens(bridge, secrets);
  // The registrations from here on get this bridge, except for cloning, which like the tokens gets
  // the one handed in.
  const staying = stayingInFolder(bridge);
  registerWorkingTree(staying);
  registerCommitContext(staying);
  registerBranches(staying);
  registerMerge(staying);
  registerRemotes(staying, tokens);
  registerPullRequests(staying, tokens, config.version);
  registerClone(bridge, tokens, telemetry);
}
