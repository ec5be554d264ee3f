/** What the business pages ask of the host. */
import { request } from '../../bridge/channel.ts';

export const solutionChannels = {
  /** The page's file, and where a window finds it. */
  enterpriseOpenSalesDemoScript: request<void, { path: string; address: string }>(
    'ide:enterprise-open-sales-demo-script',
  ),
};
