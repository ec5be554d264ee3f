/** Answers what the page asks of the open folder's search index. */
import { join } from 'node:path';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { AccountState } from '../../account/host/account.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { retrievalChannels } from '../channels.ts';
import { openSearchIndex } from './search-index.ts';

interface RetrievalHost {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly userData: UserData;
  readonly account: AccountState;
}

const DEFAULT_TOP_K = 12;
const MOST_HITS = 24;

export function registerRetrieval({ bridge, config, platform, userData, account }: RetrievalHost): void {
  const index = openSearchIndex({
    platform,
    endpoint: config.endpoints.embed,
    folder: join(userData.folder, 'rag-index'),
    isSignedIn: () => account.identity().userUuid !== '',
    onStatus: (status) => bridge.pushToAll(retrievalChannels.onRagStatus, status),
  });
  account.onChange(index.rebuildBeside);

  bridge.handle(retrievalChannels.ragGetStatus, index.status);
  bridge.handle(retrievalChannels.ragRebuild, index.rebuild);
  bridge.handle(retrievalChannels.ragSearch, ({ query, topK }, _, signal) => {
    const most = Math.trunc(Math.min(Math.max(Number(topK) || DEFAULT_TOP_K, 1), MOST_HITS));
    return index.search(query?.trim() ?? '', most, signal);
  });
}
