/** Asks before programs start that a folder has brought along. */
import { confirm } from './dialogs.tsx';

/** `about` says what would run them, and why that is a question. */
export const askToStart = (about: string, commands: readonly string[]): Promise<boolean> =>
  confirm({
    title: 'Start this project?',
    message: `${about}\n\n${commands.join('\n')}\n\nThese programs can do all that you can. Start them only if you trust who wrote them.`,
    confirmLabel: 'Start',
    cancelLabel: "Don't start",
    unasked: true,
  });
