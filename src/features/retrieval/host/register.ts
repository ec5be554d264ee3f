/** Answers what the page asks of the open folder as a whole. */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isFolder } from '../../../real-path.ts';
import type { AccountState } from '../../account/host/account.ts';
import type { Config } from '../../config/host/config.ts';
import { collectUnasked, withoutLeftOut } from '../../context/host/unasked-files.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import { openThread } from '../../processes/host/thread.ts';
import { collectFilesForSearch, IDE_WORKSPACE_SKIP_DIRS } from '../../search/host/text-files.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { isForEverything } from '../../workspace/host/projects.ts';
import { isPersonal } from '../../workspace/host/unasked.ts';
import { retrievalChannels } from '../channels.ts';
import type { jobs } from './jobs.ts';
import { PROJECT_INDEX_MAX_FILES } from './project-text.ts';
import { openSearchIndex } from './search-index.ts';

interface RetrievalHost {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly userData: UserData;
  readonly account: AccountState;
}

const DEFAULT_TOP_K = 12;
/**
 * A hit carries up to 8,000 characters of content, so 24 of them come to 192,000 at most, previews
 * aside.
 */
const MOST_HITS = 24;

/**
 * One thread serves the search index and both project texts. `listProject` and `bundleProject` get
 * the folder as an argument and leave the index held in that thread as it is.
 */
export function registerRetrieval({ bridge, config, platform, userData, account }: RetrievalHost): void {
  // `jobs` is imported as a type alone: it checks names and arguments of the calls here without
  // loading the module on this side.
  const work = openThread<typeof jobs>(new URL('./retrieval-thread.js', import.meta.url));
  const index = openSearchIndex({
    work,
    platform,
    endpoint: config.endpoints.embed,
    folder: join(userData.folder, 'rag-index'),
    // A function, not a value, so that signing in or out later is seen without opening the index
    // again.
    isSignedIn: () => account.identity().userUuid !== '',
    onStatus: (status) => bridge.pushToAll(retrievalChannels.onRagStatus, status),
  });

  bridge.handle(retrievalChannels.ragGetStatus, index.status);
  bridge.handle(retrievalChannels.ragRebuild, ({ unsaved = [] }) => {
    index.leaveOut(unsaved);
    return index.rebuild();
  });
  bridge.listen(retrievalChannels.ragStop, index.stop);
  bridge.handle(retrievalChannels.ragSearch, async ({ query, topK, top_k, unsaved = [] }, _, signal) => {
    // Zero, a missing value or what is no number falls through to the next. A negative one passes
    // and is raised to 1 below.
    const wanted = Number(topK) || Number(top_k) || DEFAULT_TOP_K;
    // 100 becomes 24, 2.7 becomes 2, and -3 becomes 1.
    const most = Math.trunc(Math.min(Math.max(wanted, 1), MOST_HITS));
    index.leaveOut(unsaved);
    const found = await index.search(query?.trim() ?? '', most, signal);
    // Read after the wait, since a build may have begun or ended during the search.
    const { building, builtAt, chunkCount } = index.status();
    return { ...found, building, builtAt, chunkCount };
  });

  bridge.handle(retrievalChannels.getProjectIndex, async () => {
    const workspace = activeWorkspace();
    const { paths: all } = workspace ? await collectFilesForSearch(workspace) : { paths: [] };
    // It goes along with prompts, and the names of letters say a lot.
    if (!workspace || isPersonal(all)) return { text: '', pathsCount: 0, builtAt: 0, building: false };
    const paths = await withoutLeftOut(workspace, all);
    const text = await work('listProject', workspace, paths, [...IDE_WORKSPACE_SKIP_DIRS]);
    // The thread gives back the text alone, so the limit on names is applied here again: 12,000
    // paths count as 10,000.
    const pathsCount = Math.min(paths.length, PROJECT_INDEX_MAX_FILES);
    // The list is made anew for each request, hence the present time and no build under way.
    return { text, pathsCount, builtAt: Date.now(), building: false };
  });
  bridge.handle(
    retrievalChannels.buildComposerBundle,
    async ({ shown = [], ruledOut = [] }) => {
      const workspace = requireFolder('Open a workspace folder first');
      if (!isFolder(workspace)) throw new Refusal('Invalid workspace directory');
      // The list of names answers with an empty text when files are personal; here the request is
      // refused, with a reason the user can act on.
      if (isForEverything(workspace)) {
        throw new Refusal(
          'A plan takes along all files, and yours lie here. Open the folder of the project alone.',
        );
      }
      const asked = { shown: new Set(shown), ruledOut: new Set(ruledOut) };
      const files = await collectUnasked(workspace, asked);
      // The limit counts characters, and the thread stops at the first file that does not fit,
      // even if a later one would.
      return work('bundleProject', workspace, files, config.composerBundleMaxChars);
    },
    'The files of this folder could not be read',
  );
}
