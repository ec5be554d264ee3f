/** Opens a terminal on another machine. */
import { holdKeys } from '../../../ui/early-keys.ts';
import { wholePage } from '../../../ui/whole-page.ts';
import { askText } from '../../dialogs/page/dialogs.tsx';
import { showStatus } from '../../status/page/status.ts';
import { readSshCommand } from '../ssh.ts';

export async function connectViaSsh(): Promise<void> {
  const answer = await askText({
    id: 'welcomeQuickInput',
    fieldId: 'welcomeQuickInputField',
    title: 'Connect via SSH',
    label: 'Enter SSH target (user@host)',
    placeholder: 'ada@example.org',
    confirmLabel: 'Connect',
    check: (value) => readSshCommand(value).problem ?? '',
  });
  const { command } = readSshCommand(answer ?? '');
  if (!command) return;
  // What is typed at once is meant for the other machine, and a space would press the button again.
  const release = holdKeys('Terminal');
  await wholePage();
  const { openTerminal } = await import('../../terminal/page/terminals.ts');
  // A terminal of its own: in the one on show, some program may be waiting for input.
  openTerminal().type(`${command}\r${release().text.replaceAll('\n', '\r')}`);
  showStatus(`Connecting via SSH: ${answer!.trim()}`);
}
