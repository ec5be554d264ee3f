/**
 * The search index of the open folder: each of its chunks has a vector from the platform, and so has a query; those
 * that lie near each other speak of the same thing. It begins with the first prompt in a folder and follows the files with
 * each further one: nothing is sent because a folder opens, or once somebody has pressed Stop.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { recordOf } from '../../../json.ts';
import { isFolder } from '../../../real-path.ts';
import type { RagIndexStatus } from '../../composer/index-chip.ts';
import { collectUnasked } from '../../context/host/unasked-files.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Thread } from '../../processes/host/thread.ts';
import { scrubText } from '../../secrets/texts.ts';
import { activePlace, activeWorkspace, onWorkspaceChange } from '../../workspace/host/active.ts';
import { isForEverything } from '../../workspace/host/projects.ts';
import type { RagSearchResult } from '../channels.ts';
import type { Vectors } from './index-file.ts';
import type { jobs, Wanted } from './jobs.ts';
import { toUnit } from './vectors.ts';

export interface IndexServices {
  readonly work: Thread<typeof jobs>;
  readonly platform: Pick<PlatformClient, 'postJson'>;
  /** Where texts become vectors. */
  readonly endpoint: string;
  /** Where the indexes are kept. */
  readonly folder: string;
  /** Without an account nothing leaves the machine. */
  isSignedIn(): boolean;
  onStatus(status: RagIndexStatus): void;
}

const QUERY = 'query';
const QUERY_MAX = 6_000;

const NOTHING: RagIndexStatus = {
  workspace: '',
  building: false,
  builtAt: 0,
  pathsCount: 0,
  chunkCount: 0,
  symbolCount: 0,
  lastError: '',
  needsSignIn: false,
};

export function openSearchIndex({ work, platform, endpoint, folder, isSignedIn, onStatus }: IndexServices) {
  let status = NOTHING;
  const inTurn = oneByOne();
  /** The rebuild whose turn has not come: who asks for another gets this one. */
  let next: Promise<RagIndexStatus> | undefined;
  /** Fires for all that was asked for before somebody has pressed Stop, or opened another folder. */
  let calledOff = new AbortController();
  /** Files that read otherwise in an editor: what somebody has deleted there still stands on the disk. */
  let unsaved = new Set<string>();
  const filesOf = (workspace: string) => collectUnasked(workspace, { ruledOut: unsaved });

  const homeOf = (workspace: string) => {
    const key = createHash('sha256').update(workspace).digest('hex').slice(0, 16);
    return { workspace, file: join(folder, `${key}.json`) };
  };

  function show(now: RagIndexStatus): RagIndexStatus {
    status = now;
    onStatus(status);
    return status;
  }

  /** For one batch. */
  async function vectorsFor(wanted: readonly Wanted[], signal: AbortSignal): Promise<Vectors> {
    const texts = wanted.map(({ text }) => text);
    const { embeddings, error, message } = recordOf(await platform.postJson(endpoint, { texts }, signal));
    const isWhole = Array.isArray(embeddings) && embeddings.length === texts.length;
    if (!isWhole || !embeddings.every(Array.isArray)) {
      throw new Error(String(error || message || 'Embedding batch failed'));
    }
    const vectors = embeddings.map(toUnit);
    return new Map(wanted.map(({ id }, at) => [id, vectors[at]!]));
  }

  function callOff(): void {
    calledOff.abort();
    calledOff = new AbortController();
    next = undefined;
  }

  /** One at a time. */
  function rebuild(): Promise<RagIndexStatus> {
    const { signal } = calledOff;
    next ??= inTurn(() => {
      if (signal.aborted) return status;
      next = undefined;
      return build(activeWorkspace(), signal);
    });
    return next;
  }

  async function build(workspace: string, signal: AbortSignal): Promise<RagIndexStatus> {
    // One that has gone for a moment keeps its index.
    if (!isFolder(workspace)) return show({ ...NOTHING, workspace });
    if (!isSignedIn()) return show({ ...NOTHING, workspace, needsSignIn: true });
    const home = homeOf(workspace);
    const before = status.workspace === workspace ? status : { ...NOTHING, workspace };
    const tell = (now: Partial<RagIndexStatus>) => (signal.aborted ? status : show({ ...before, ...now }));
    const isBuilding = () => tell({ building: true, needsSignIn: false, lastError: '' });
    if (!before.chunkCount) isBuilding();
    try {
      let leftOut = unsaved;
      const prepare = async () => work('prepare', home, await filesOf(workspace));
      let wanted = await prepare();
      if (wanted.length) isBuilding();
      // All at once would be many megabytes here, and the host stands still while memory is tidied.
      while (wanted.length) {
        if (leftOut === unsaved) wanted = await work('learn', home, await vectorsFor(wanted, signal));
        // A prompt may have kept some of it here since.
        else [leftOut, wanted] = [unsaved, await prepare()];
      }
      return tell({ ...NOTHING, workspace, ...(await work('finish', home)) });
    } catch (error) {
      const lastError = signal.aborted ? '' : sanitizeUserFacingMessage((error as Error).message);
      tell({ building: false, lastError });
      throw new Refusal(lastError);
    }
  }

  onWorkspaceChange(({ from, to }) => {
    if (from === to) return;
    callOff();
    show({ ...NOTHING, workspace: to });
  });

  return {
    status: () => status,
    rebuild,
    /** Before each of these: the files with unsaved text. */
    leaveOut(typedIn: readonly string[]): void {
      if (String([...unsaved]) !== String(typedIn)) unsaved = new Set(typedIn);
    },

    stop(): void {
      callOff();
      if (status.building) show({ ...status, building: false });
    },

    /** The nearest first. Without an index it begins now, and only what shares words with the query is compared. */
    async search(query: string, most: number, isLeft: AbortSignal): Promise<RagSearchResult> {
      const signal = AbortSignal.any([isLeft, calledOff.signal]);
      const workspace = activeWorkspace();
      const nothing = { hits: [], symbolMap: '' };
      if (!workspace || !query || !isSignedIn()) return nothing;
      // Files beyond the index are read now, but not where the folder leads elsewhere.
      activePlace();
      const home = homeOf(workspace);
      if (isForEverything(workspace) && !(await work('count', home)).chunkCount) {
        show({ ...NOTHING, workspace, needsClick: true });
        return nothing;
      }
      const paths = await filesOf(workspace);
      if (!paths.length) return nothing;
      const { chunks, wanted, begun } = await work('lookBeyond', home, query, paths);
      const text = scrubText(`Search query: ${query}`).slice(0, QUERY_MAX);
      const vectors = await vectorsFor([{ id: QUERY, text }, ...wanted], signal);
      await work('learn', home, vectors);
      const found = await work('search', home, vectors.get(QUERY)!, { others: chunks, paths, most });
      if (signal.aborted) return found;
      // What has changed since the last prompt is little: this one has found it by its words.
      void rebuild().catch(() => {});
      return { ...found, begun };
    },
  };
}
