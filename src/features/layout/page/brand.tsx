/** The product's mark. */
import { signal } from '@preact/signals';
import { useId } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { DISPLAY_NAME } from '../../messages/messages.ts';

/**
 * Empty until the host has answered. As a signal it redraws the logos that read it.
 */
const version = signal('');

export async function loadVersion(): Promise<void> {
  // A failed call counts like an answer without build info: the version becomes empty and the
  // tooltip shows the name alone.
  const answer = await desktopIDE.getBuildInfo().catch(() => undefined);
  version.value = answer?.info?.version.trim() ?? '';
}

const brandLogoTooltip = () => DISPLAY_NAME + (version.value && ` — Current version ${version.value}`);

/** `size` in px. */
export function BrandLogo({ size, id }: { size: number; id?: string }) {
  // A gradient is found by its id in the whole document, so each logo needs its own; with a shared
  // one, a logo could lose its fill when another is hidden or removed.
  const colours = useId();
  return (
    <svg
      id={id}
      class="brand-logo"
      width={size}
      height={size}
      viewBox="0 0 32 32"
      role="img"
      aria-label={brandLogoTooltip()}
      data-tip={brandLogoTooltip()}
    >
      <defs>
        <linearGradient id={colours} x1="0" y1="0" x2="1" y2="1">
          <stop offset="0" stop-color="#4b9fd0" />
          <stop offset="0.5" stop-color="#17505a" />
          <stop offset="1" stop-color="#3fae8c" />
        </linearGradient>
      </defs>
      <rect width="32" height="32" rx="8.5" fill={`url(#${colours})`} />
      <g fill="none" stroke="#eafff8" stroke-width="2.8" stroke-linecap="round">
        <path d="M21.4 20.6a7.4 7.4 0 1 1 1.9-4.9" />
        <path d="m18 18 6 6" />
      </g>
    </svg>
  );
}
