/** Puts the Data Bridge among the business pages. */
import { lazy } from '../../../ui/lazy.tsx';
import { addBusinessPage } from '../../solutions/page/pages.ts';

/**
 * Adds one entry to the business pages when it is called, not when it is imported. The component
 * is imported inside the function given to lazy, so registering needs no static import of the
 * page.
 */
export const installDatasets = (): void =>
  addBusinessPage({
    id: 'data-bridge',
    label: 'QAV Data Bridge',
    order: 30,
    back: { id: 'dataBridgeBackBtn', to: 'mis-reports', label: 'Back to MIS Reports' },
    banner:
      'Data stays on this machine inside your organization — imports never leave your desktop unless you export them or ask QAV Enterprise AI.',
    says: 'QAV Data Bridge — import client data locally for QAV Business MIS AI.',
    view: lazy(async () => (await import('./data-bridge.tsx')).DataBridge),
  });
