/** Answers what the page asks about the repository of the open folder. */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { registerWorkingTree } from './working-tree.ts';

export function registerGit({ bridge }: { readonly bridge: Bridge }): void {
  registerWorkingTree(bridge);
}
