/**
 * What the person has said to the programs that a folder would like to start. It is kept outside the folder, by
 * the whole command: a changed one is asked for again.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import type { ServerEntry } from '../records.ts';

type Decisions = Readonly<Record<string, boolean>>;

export function openConsent(userData: UserData) {
  const fileOf = (folder: string) => join(userData.workspaceFolder(folder), 'mcp-consent.json');
  /** By the ids of the commands. */
  const read = (folder: string): Decisions => readJsonFile<Decisions>(fileOf(folder), {});
  return {
    read,
    decide(folder: string, ids: readonly string[], isAllowed: boolean): void {
      const decisions = Object.fromEntries(ids.map((id) => [id, isAllowed]));
      writeJsonFile(fileOf(folder), { ...read(folder), ...decisions });
    },
  };
}

export const idOf = ({ command, args, env, cwd }: ServerEntry): string =>
  createHash('sha256')
    .update(JSON.stringify([command, args, env, cwd]))
    .digest('hex');

const SECRET_NAME = /(?:KEY|TOKEN|SECRET|PASSWORD)$/i;

/** What starts, as a person reads it before they agree. */
export function describeCommand({ command, args, env, cwd }: ServerEntry): string {
  const quoted = (part: string) => (/^[\w@%+=:,./\\-]+$/.test(part) ? part : JSON.stringify(part));
  const variables = Object.entries(env).map(
    ([name, value]) => `${name}=${SECRET_NAME.test(name) ? '…' : quoted(value)}`,
  );
  const line = [...variables, quoted(command), ...args.map(quoted)].join(' ');
  return cwd ? `${line}\n(in ${quoted(cwd)})` : line;
}
