/** Answers what the page asks about the repository of the open folder. */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Config } from '../../config/host/config.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { registerBranches } from './branches.ts';
import { registerClone } from './clone.ts';
import { registerCommitContext } from './commit-context.ts';
import { registerConsent } from './consent.ts';
import { registerMerge } from './merge.ts';
import { registerPullRequests } from './pull-requests.ts';
import { registerRemotes } from './remotes.ts';
import { registerTokens } from './tokens.ts';
import { registerWorkingTree } from './working-tree.ts';

interface GitHost {
  readonly bridge: Bridge;
  readonly secrets: Secrets;
  readonly userData: UserData;
  readonly telemetry: Telemetry;
  readonly config: Pick<Config, 'version'>;
}

export function registerGit({ bridge, secrets, userData, telemetry, config }: GitHost): void {
  const tokens = registerTokens(bridge, secrets);
  registerConsent(bridge, userData);
  registerWorkingTree(bridge);
  registerCommitContext(bridge);
  registerBranches(bridge);
  registerMerge(bridge);
  registerRemotes(bridge, tokens);
  registerPullRequests(bridge, tokens, config.version);
  registerClone(bridge, tokens, telemetry);
}
