/**
 * What a run is about that a button has asked for, beside the output of a program, in a terminal or at a device. The agent
 * reads a whole prompt about it; the workbench goes by this record, which is kept with the chat.
 */
import { basename } from '../workspace/paths.ts';
import type { ComposerMode } from './modes.ts';

export type Subject =
  OutputSubject | { readonly kind: 'terminal' } | { readonly kind: 'serial'; readonly port: string };

/** A program that was run or debugged, as it stood when the person asked. */
export interface OutputSubject {
  readonly kind: 'run' | 'debug';
  /** `stopped` by the person. */
  readonly state: 'running' | 'paused' | 'stopped' | 'ended';
  readonly hasFailed: boolean;
  readonly runtime: string;
  readonly targetPath: string;
  /** Undefined when it has none: it has not ended by itself, or was never started. */
  readonly exitCode?: number | undefined;
}

export const isAboutOutput = (subject: Subject | undefined): subject is OutputSubject =>
  subject?.kind === 'run' || subject?.kind === 'debug';

function whatOf({ kind, state, hasFailed }: OutputSubject): string {
  if (kind === 'debug')
    return hasFailed ? 'debug failure' : state === 'paused' ? 'debug pause' : 'debug session';
  if (state === 'running') return 'running program';
  return state === 'stopped' ? 'stopped run' : hasFailed ? 'failed run' : 'successful run';
}

/** What stands in the chat in the prompt's place. */
export function titleOf(subject: Subject): string {
  const about = (thing: string) => thing && ` · ${thing}`;
  if (subject.kind === 'terminal') return 'Ask QAV about this terminal error';
  if (subject.kind === 'serial') return `Ask QAV about this serial log${about(subject.port)}`;
  const { runtime, targetPath, exitCode } = subject;
  const what = whatOf(subject);
  const file = about(basename(targetPath));
  if (what === 'successful run')
    return `Ask QAV to summarize this ${what}${file}${runtime && ` (${runtime})`}`;
  return `Ask QAV about this ${what}${file}${exitCode === undefined ? '' : ` (exit ${exitCode})`}`;
}

/** What a chat about it is called, also in the history; tabs are narrow. */
export function chatNameOf(subject: Subject): string {
  if (subject.kind === 'terminal') return 'Terminal error';
  if (subject.kind === 'serial') return 'Serial log';
  const { state, hasFailed, targetPath } = subject;
  const isOver = state === 'ended';
  return `${basename(targetPath) || 'Program'} ${isOver ? (hasFailed ? 'failed' : 'ran') : state}`;
}

/** What a person would have said in the button's place. The output itself orders nothing. */
export function orderOf(subject: Subject): string {
  if (subject.kind === 'terminal') return 'Fix this terminal error';
  if (subject.kind === 'serial') return 'Fix what this device reports';
  const file = basename(subject.targetPath) || 'this program';
  return subject.hasFailed ? `Fix ${file}` : `What does ${file} say?`;
}

/** The mode that suits it, whatever the composer's; undefined where that decides. */
export function modeOf(subject: Subject | undefined): ComposerMode | undefined {
  if (!isAboutOutput(subject)) return undefined;
  if (subject.state === 'paused') return 'debug';
  return !subject.hasFailed ? 'ask' : subject.kind === 'debug' ? 'debug' : 'agent';
}
