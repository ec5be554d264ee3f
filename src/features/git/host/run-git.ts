/** Runs git and asks nobody: `git.ts` decides what may start, and all others go through it. */
import { existsSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { runProgram } from '../../processes/host/program.ts';
import { withoutCredentials } from '../remote-url.ts';

export interface GitOptions {
  readonly folder: string;
  readonly env?: Readonly<Record<string, string>>;
  /** What git gets to read. */
  readonly input?: string;
  /** Of what git prints. */
  readonly encoding?: 'latin1';
  readonly limitMs?: number;
  readonly onOutput?: (text: string) => void;
}

/** It speaks English, asks nobody anything, which would take the keyboard, and opens no editor. */
const ENV = {
  LC_ALL: 'C.UTF-8',
  LANGUAGE: '',
  GIT_TERMINAL_PROMPT: '0',
  GIT_ASKPASS: '',
  GIT_EDITOR: ':',
};

/** A start holds the host up for some milliseconds: between two of them all others have their turn. */
const toStart = oneByOne();

/** What lies among the files of a folder passes for no repository of its own. */
const ALWAYS = ['-c', 'safe.bareRepository=explicit'];

/** What git says. Fails with its own words where it refuses. */
export async function runGit(args: readonly string[], options: GitOptions) {
  const { folder, env, input, encoding, limitMs = 0, onOutput } = options;
  let text = '';
  await toStart(nextTurn);
  const { code, failure, hasTimedOut, stdout } = await runProgram(['git', ...ALWAYS, ...args], {
    folder,
    env: { ...ENV, ...env },
    limitMs,
    ...(input !== undefined && { input }),
    ...(encoding && { encoding }),
    onOutput(piece) {
      text += piece;
      onOutput?.(piece);
    },
  });
  if (failure?.code === 'ENOENT')
    throw new Refusal(existsSync(folder) ? 'Git is not available on this machine' : `${folder} is gone`);
  if (failure) throw failure;
  if (hasTimedOut) throw new Refusal(`Git timed out after ${Math.round(limitMs / 1000)}s`);
  if (code === null) throw new Refusal('Git was interrupted');
  if (code === 0) return { stdout, text: text.trim() };
  if (/tell me who you are|empty ident name|auto-detect email/i.test(text))
    throw new Refusal('Git does not know who commits', { hasNoAuthor: true });
  throw new Refusal(reasonIn(text) || 'Git command failed');
}

/**
 * Without git's hints, which name commands for a terminal, and what went before the failure; and without the scheme
 * of web addresses: the page keeps technical texts from people, and those count as such.
 */
const reasonIn = (text: string) =>
  withoutCredentials(text)
    .replaceAll(/^hint:.*(?:\n|$)/gm, '')
    .replaceAll(/^From .+\n(?: .+\n)+/gm, '')
    .replaceAll(/^Updating \w+\.\.\w+\n/gm, '')
    .replaceAll(/https?:\/\//gi, '')
    .trim();
