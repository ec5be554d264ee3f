/** Handing things to the system's other programs: addresses, files and the clipboard. */
import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { findProgram, programPath } from '../search-path.ts';

/**
 * Opens an address or a path with the program that the system has for it. On Linux a program that is started
 * directly may run on behind the command, so that one still running after a moment counts as opened.
 */
export async function openWithSystem(target: string): Promise<void> {
  if (process.platform !== 'linux') {
    const { default: open } = await import('open');
    return void (await open(target));
  }
  const program = findProgram('xdg-open', process.env);
  if (!program) throw new Error(whatToDo(target));
  const child = spawn(program, [target], { detached: true, stdio: 'ignore' });
  child.unref();
  await new Promise<void>((resolve, reject) => {
    const patience = setTimeout(resolve, 3_000);
    const fail = () => reject(new Error(whatToDo(target)));
    child.on('error', fail);
    child.on('exit', (code) => {
      clearTimeout(patience);
      if (code) fail();
      else resolve();
    });
  });
}

const whatToDo = (target: string): string => {
  const [, address] = /^https?:\/\/(.+)/.exec(target) ?? [];
  return address
    ? `No browser could be opened. Go to ${address} in one yourself.`
    : 'The system found no program to open it with';
};

export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') spawn(programPath('open'), ['-R', path], { stdio: 'ignore' });
  // The file manager takes its argument as one word with the quotes inside.
  else if (process.platform === 'win32') {
    spawn(programPath('explorer.exe'), [`/select,"${path}"`], {
      stdio: 'ignore',
      windowsVerbatimArguments: true,
    });
  } else await openWithSystem(dirname(path));
}

/** The system's clipboard; a machine without the tool for it leaves that to the page of a window. */
export function systemClipboard(page: { read(): Promise<string>; write(text: string): Promise<void> }) {
  // It takes longer to load than all else together, and most starts never use it.
  const load = async () => (await import('clipboardy')).default;
  return {
    readText: async () => (await load()).read().catch(() => page.read()),
    writeText: async (text: string) => (await load()).write(text).catch(() => page.write(text)),
  };
}
