import { followAltKey } from './file-link.tsx';

export function installChat(): void {
  followAltKey();
}
