/** Opens the few web pages that the page may ask for, in the system's browser. */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { Config } from '../../config/host/config.ts';
import { type ExternalPage, linkChannels } from '../channels.ts';
import { NAMED_PAGES, refuseUrl } from '../links.ts';

interface LinksHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'openPath'>;
  readonly config: Pick<Config, 'endpoints'>;
}

export function registerExternalPages({ bridge, shell, config }: LinksHost): void {
  // The configured addresses come last, so they would win over a named page of the same key.
  const pages: Partial<Record<string, string>> = {
    ...NAMED_PAGES,
    account: config.endpoints.account,
    docs: config.endpoints.docs,
  };
  const addressOf = ({ kind, url }: ExternalPage): string => {
    // Only own keys count, so a kind such as "toString" finds no inherited member. An empty
    // configured address falls through to the refusal below.
    const named = Object.hasOwn(pages, kind) && pages[kind];
    if (named) return named;
    if (kind !== 'url') throw new Refusal('Unsupported external link.');
    const address = String(url ?? '').trim();
    const problem = refuseUrl(address);
    if (problem) throw new Refusal(problem);
    return address;
  };
  bridge.handle(linkChannels.openExternalUrl, async (page) => {
    const address = addressOf(page);
    // Named pages return from `addressOf` without passing `refuseUrl`, so configured addresses
    // have their form and scheme checked here, before the system gets them.
    if (!URL.canParse(address)) throw new Refusal('Invalid URL configured for this IDE.');
    if (!/^https?:$/.test(new URL(address).protocol)) throw new Refusal('Only http(s) links are allowed.');
    await shell.openPath(new URL(address).href);
    return {};
  });
}
