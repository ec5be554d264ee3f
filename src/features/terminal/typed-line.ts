/**
 * The line that somebody types into a shell, by their keys alone: what stands on the screen any file may have written there that one
 * looks at. A tab stands where the shell has gone on by itself.
 */
import { escapePattern } from '../../text.ts';

const PASTED = /\x1b\[20[01]~/g;
/** Back to an earlier line, or into this one. */
const MOVES = /^\x1b(?:O|\[\d*(?:;\d+)*)[A-DFH~]/;

/** Takes keys as the terminal gets them. `onEntered` hears each line that is known for sure. */
export function followTyped(onEntered: (line: string) => void): (data: string) => void {
  let line: string | undefined = '';
  return (data) => {
    const keys = data.replace(PASTED, '');
    if (MOVES.test(keys)) line = undefined;
    // The terminal answers programs, too.
    if (keys.startsWith('\x1b')) return;
    for (const key of keys) {
      if (key === '\r') {
        if (line?.trimStart() === line && line) onEntered(line);
        line = '';
      } else if (/[\x03\x15]/.test(key)) line = '';
      else if (key === '\x7f') line = line?.endsWith('\t') ? undefined : line?.slice(0, -1);
      else if (key < ' ' && key !== '\t') line = undefined;
      else if (line !== undefined) line += key;
    }
  };
}

/** The whole line, with what the shell has added at its tabs as it stands before the cursor; empty where that tells something else. */
export const withAdded = (line: string, beforeCursor: string): string =>
  line.includes('\t')
    ? (new RegExp(`${line.split('\t').map(escapePattern).join('\\S*')}$`).exec(beforeCursor.trimEnd())?.[0] ??
      '')
    : line;

/**
 * "source .venv/bin/activate", "conda activate shop"; on Windows also the bare path. A "./activate-accounts" is a program, which is not to
 * run again.
 */
const ACTIVATION =
  /^(?:(?:source|\.|&) [^\s;&|$`()]*[\\/]activate(?:\.\w+)?|[^\s;&|$`()]*[\\/]scripts(?:\\activate|[\\/]activate\.(?:bat|ps1))|conda activate [\w./-]+)$/i;
export const isActivation = (line: string): boolean => ACTIVATION.test(line);
