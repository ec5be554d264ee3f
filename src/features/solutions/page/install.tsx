/** Puts the business pages into the welcome screen's place. */
import { lazy } from '../../../ui/lazy.tsx';
import { addCommands } from '../../workbench/page/commands.ts';
import { addFullPage } from '../../workbench/page/places.ts';
import {
  addBusinessPage,
  followAccountAndFolder,
  isBusinessPageOpen,
  openBusinessSolutionsHub,
} from './pages.ts';

/**
 * Registers one full page, the frame, and the business pages shown inside it. Their views are
 * wrapped in lazy around dynamic imports, so registering them does not import their modules
 * statically.
 */
export function installSolutions(): void {
  addFullPage({
    id: 'business',
    label: 'QAV Business Solutions',
    order: 5,
    view: lazy(async () => (await import('./frame.tsx')).BusinessFrame),
    isOpen: isBusinessPageOpen,
    hasOwnHeader: true,
  });
  // The back link names no `to`, unlike that of the reports, which leads to this page by its id
  // 'hub'.
  addBusinessPage({
    id: 'hub',
    label: 'QAV Business Solutions',
    order: 10,
    back: { id: 'businessSolutionsCloseBtn', label: 'Back to QAV Home' },
    view: lazy(async () => (await import('./hub.tsx')).Hub),
  });
  // The hub opens this page by its id, so the two must change together. The frame shows `banner`
  // in its header strip.
  addBusinessPage({
    id: 'mis-reports',
    label: 'MIS Reports',
    order: 20,
    back: { id: 'misReportsBackBtn', to: 'hub', label: 'Back to Business Solutions' },
    banner: 'Enterprise business intelligence for manufacturing, operations, and finance.',
    says: 'MIS Reports AI Pack — enterprise business intelligence for operations and finance.',
    view: lazy(async () => (await import('./reports.tsx')).MisReports),
  });
  addCommands({
    id: 'open-business-solutions',
    label: 'QAV Business Solutions',
    run: openBusinessSolutionsHub,
  });
  followAccountAndFolder();
}
