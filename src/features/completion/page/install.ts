/** Helps while one types; all of it loads once there is an editor to type in. */
import { whenEditorsExist } from '../../editor/page/editors.ts';

export function installCompletion(): void {
  whenEditorsExist(async ({ monaco }) => {
    const { registerOffers } = await import('./offers.ts');
    registerOffers(monaco);
  });
}
