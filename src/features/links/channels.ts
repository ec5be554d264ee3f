import { request } from '../../bridge/channel.ts';
import type { NAMED_PAGES } from './links.ts';

export interface ExternalPage {
  /** `url` opens an address on one of the code-hosting sites. */
  readonly kind: 'account' | 'docs' | 'url' | keyof typeof NAMED_PAGES;
  readonly url?: string;
}

export const linkChannels = {
  openExternalUrl: request<ExternalPage>('ide:open-external-url', 'or empty'),
};
