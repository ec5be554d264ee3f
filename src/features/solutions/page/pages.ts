/** The business pages, and which of them takes the window. Features add theirs; the way back is part of the page. */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { account, requireSignIn, takeAccount } from '../../account/page/account.ts';
import { showStatus } from '../../status/page/status.ts';
import { type Place, places } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';

export type BusinessPageId = 'hub' | 'mis-reports' | 'data-bridge' | 'ev-mis';

export interface BusinessPage extends Place {
  readonly id: BusinessPageId;
  /** Undefined for the welcome screen. */
  readonly back: { readonly id: string; readonly to?: BusinessPageId; readonly label: string };
  /** One sentence beside the way back. */
  readonly banner?: string;
  /** What the status line says when somebody goes there. */
  readonly says?: string;
}

const [businessPages, add] = places<BusinessPage>();
export const addBusinessPage = add;

const shown = signal<BusinessPageId | undefined>();
export const businessPage: ReadonlySignal<BusinessPage | undefined> = computed(() =>
  businessPages.value.find(({ id }) => id === shown.value),
);
export const isBusinessPageOpen = computed(() => businessPage.value !== undefined);

/** Pages of features that are not there are offered nowhere. */
export const hasBusinessPage = (id: BusinessPageId): boolean =>
  businessPages.value.some((page) => page.id === id);

export function openBusinessPage(id: BusinessPageId): void {
  shown.value = id;
  const { says } = businessPage.peek() ?? {};
  if (says) showStatus(says);
}

export function leaveBusinessPage(): void {
  shown.value = businessPage.peek()?.back.to;
}

export async function openBusinessSolutionsHub(): Promise<void> {
  if (!(await requireSignIn('Sign in to explore QAV Business Solutions.'))) return;
  await refreshProfile();
  // Who has signed out or opened a folder meanwhile wants something else by now.
  if (account.peek().authenticated && !folder.peek()) openBusinessPage('hub');
}

/** The hub opens all the same when the profile cannot be read. */
async function refreshProfile(): Promise<void> {
  const answer = await desktopIDE.refreshUserProfile().catch(() => undefined);
  if (answer) takeAccount(answer);
}

export function followAccountAndFolder(): void {
  effect(() => {
    if (folder.value || !account.value.authenticated) shown.value = undefined;
  });
}
