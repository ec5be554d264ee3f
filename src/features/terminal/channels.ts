/** Terminals of a page and their shells in the host. The page names each terminal; one has one shell at a time. */
import { push, request, send } from '../../bridge/channel.ts';

export interface OfTerminal {
  /** The page's name for the terminal; "main" when it is missing. */
  readonly sessionId?: string;
}

export interface ShellStart extends OfTerminal {
  /** "bash" unless it says otherwise. */
  readonly profile?: string;
  /** The one that was open when somebody asked for it: by now it may be another. Empty for none. */
  readonly folder?: string;
  /**
   * The page's number for this shell. It comes back with all that the shell says, so that nothing on its way
   * when a terminal closes gets into the next one of that name.
   */
  readonly run?: number;
}

export interface TerminalInput extends OfTerminal {
  readonly data?: string;
  /** Each character stands for one byte: what old programs expect of the mouse. */
  readonly isBinary?: boolean;
}

export interface TerminalSize extends OfTerminal {
  readonly cols?: number;
  readonly rows?: number;
}

/** Which shell says something. */
interface FromShell {
  readonly sessionId: string;
  readonly run?: number | undefined;
}

export const terminalChannels = {
  /** Does nothing while the terminal has a shell. */
  startTerminal: send<ShellStart>('terminal:start', 'or empty'),
  /** `silent`: nobody needs to hear of its end. */
  stopTerminal: send<OfTerminal & { readonly silent?: boolean }>('terminal:stop', 'or empty'),
  restartTerminal: send<ShellStart>('terminal:restart', 'or empty'),
  /** A bare text is for "main". */
  sendTerminalInput: send<TerminalInput | string>('terminal:input', 'or empty'),
  resizeTerminal: send<TerminalSize>('terminal:resize', 'or empty'),
  /** Command lines of what runs in a terminal, or in all of them, besides the shells; of one also where its shell is by now, or empty. */
  getTerminalPrograms: request<OfTerminal, { programs: string[]; place: string }>(
    'terminal:programs',
    'or empty',
  ),

  /** Output as the shell wrote it. The host waits until the page is done with each piece. */
  onTerminalData: push<FromShell & { readonly chunk: string }>('terminal:data', 'as is'),
  onTerminalExit: push<FromShell & { readonly code: number }>('terminal:exit', 'as is'),
};
