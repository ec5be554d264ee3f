/** How the application was started, and how whoever did so gets to it. */
import { openWithSystem } from './system.ts';

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Whoever has clicked an installed copy reads no terminal. */
export const isClicked = () => Boolean(process.env.KUV_IDE_COMMAND) && !process.stderr.isTTY;

/** Says at which address the workbench is to be had; after a click the system's browser opens it. */
export async function invite(invitation: string): Promise<void> {
  console.log(invitation);
  const [address] = /http:\S+/.exec(invitation) ?? [];
  if (address && isClicked() && hasDisplay()) await openWithSystem(address).catch(() => {});
}
