/** Puts the dashboard among the business pages. */
import { lazy } from '../../../ui/lazy.tsx';
import { addBusinessPage } from '../../solutions/page/pages.ts';

/**
 * The dashboard is imported inside the function given to lazy. A static import at the top would
 * load its code together with this file, before anybody has opened the page.
 */
export const installMis = (): void =>
  addBusinessPage({
    id: 'ev-mis',
    label: 'EV MIS dashboard',
    order: 40,
    back: { id: 'evMisBackBtn', to: 'mis-reports', label: 'Back to MIS Reports' },
    banner: 'Live MIS dashboard with seeded Volt Energy EV manufacturing sample data.',
    says: 'EV Manufacturing MIS demo — Volt Energy ⚡ seeded dashboards and enterprise AI.',
    view: lazy(async () => (await import('./dashboard-page.tsx')).DashboardPage),
  });
