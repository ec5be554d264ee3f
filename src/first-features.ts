/** What the welcome screen asks of the host. These load first, once the browser engine is on its way. */
import { registerAccount } from './features/account/host/register.ts';
import { registerSettings } from './features/preferences/host/settings-file.ts';
import { createPolicy } from './features/preview/host/blocked-addresses.ts';
import { registerWorkspace } from './features/workspace/host/workspace.ts';
import { registerShell } from './shell/register.ts';

type Services = Parameters<typeof registerAccount>[0] & Parameters<typeof registerWorkspace>[0];

/**
 * The order matters in one place: the policy has to exist first, since the shell and the settings
 * both take functions of it.
 */
export function registerFirstFeatures(services: Services) {
  const { bridge, config, settings, shell } = services;
  const policy = createPolicy(config.backendOrigin, settings);
  registerShell({
    bridge,
    shell,
    docs: config.endpoints.docs,
    // The policy says what to block and the shell asks what it may show, hence the negation.
    mayShow: (address) => !policy.shouldBlockLivePreviewUrl(address),
  });
  registerSettings({ bridge, settings, clean: policy.sanitizeLivePreviewSettings });
  registerWorkspace(services);
  // `loadFeatures` passes `policy` on to `registerFeatures`; `takeToken` goes up to `host.ts`,
  // which calls it for links other than `corvel`.
  return { policy, takeToken: registerAccount(services) };
}
