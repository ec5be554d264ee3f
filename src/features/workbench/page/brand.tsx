/** The product's mark, the same as `public/logo.svg`. */
import { signal } from '@preact/signals';
import { useId } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';

/**
 * Shared by all logos on the page. It is empty until `loadVersion` has an answer, and logos
 * already drawn pick up the change because their tooltip reads it.
 */
const version = signal('');

export async function loadVersion(): Promise<void> {
  // A failed call counts as no answer, and an answer without `info` gives an empty version too, so
  // the tooltip falls back to the name alone.
  const answer = await desktopIDE.getBuildInfo().catch(() => undefined);
  version.value = answer?.info?.version.trim() ?? '';
}

const brandLogoTooltip = () => DISPLAY_NAME + (version.value && ` — Current version ${version.value}`);

/** `size` in px. */
export function BrandLogo({ size, id }: { size: number; id?: string }) {
  // A gradient is found by its id across the whole document, so each logo needs its own; with a
  // shared id, one logo's fill would depend on another's gradient.
  const colours = useId();
  return (
    <svg
      id={id}
      class="brand-logo"
      width={size}
      height={size}
      viewBox="0 0 64 64"
      role="img"
      aria-label={brandLogoTooltip()}
      data-tip={brandLogoTooltip()}
    >
      <defs>
        <linearGradient id={colours} x1="0" y1="0" x2="1" y2="1">
          <stop offset="0" stop-color="#9ff0d4" />
          <stop offset="1" stop-color="#2b8a8f" />
        </linearGradient>
      </defs>
      <rect width="64" height="64" rx="15" fill={`url(#${colours})`} />
      <g fill="none" stroke="#06231b" stroke-width="6" stroke-linecap="round">
        <circle cx="31" cy="31" r="13.5" />
        <path d="M37 37l10 10" />
      </g>
    </svg>
  );
}
