/** Serves the sales demo script under a name of its own: from there nobody reaches the workbench. */
import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { PageServer } from '../../../bridge/host/server.ts';
import { solutionChannels } from '../channels.ts';

interface SolutionsHost {
  readonly bridge: Bridge;
  readonly server: Pick<PageServer, 'openSite'>;
}

export function registerSolutions({ bridge, server }: SolutionsHost): void {
  // Resolved from this module's own location, so the working directory of the process plays no
  // part.
  const path = fileURLToPath(new URL('../page/sales-demo-script.html', import.meta.url));
  let address = '';
  bridge.handle(
    solutionChannels.enterpriseOpenSalesDemoScript,
    () => {
      // Checked on each request and before a site is opened, so a missing file leaves `address`
      // empty and a later request can still succeed.
      if (!existsSync(path)) throw new Refusal('Sales demo script file was not found.');
      // Opens the site on the first request only; later ones return the same address. The file is
      // read anew for each response.
      address ||= server.openSite((_, response) => {
        // The policy allows inline styles and nothing else to load, so scripts in the page do not
        // run.
        response.writeHead(200, {
          'content-type': 'text/html; charset=utf-8',
          'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
        });
        response.end(readFileSync(path));
      }).origin;
      return { path, address };
    },
    'Could not open sales demo script.',
  );
}
