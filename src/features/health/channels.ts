import { request } from '../../bridge/channel.ts';

/** One check; `message` says what is wrong. */
export interface Check {
  readonly ok: boolean;
  readonly message?: string;
}

export interface ToolCheck extends Check {
  readonly version?: string;
}

export interface HealthRequest {
  /** Another folder has been opened: all but its own check may come from the last time. */
  readonly isFolderNew?: boolean;
}

export interface SystemHealth {
  /** Nothing stops work. */
  readonly overall_ok: boolean;
  /** When the checks began, in ms since the epoch. */
  readonly ts: number;
  readonly checks: {
    readonly internet: Check;
    readonly backend_api: Check & { readonly url?: string };
    readonly gcp_api: Check & { readonly configured: boolean; readonly reachable: boolean };
    readonly workspace_disk: Check & { readonly path?: string };
    readonly compilers: { readonly php: ToolCheck; readonly node: ToolCheck; readonly python: ToolCheck };
  };
}

export interface BuildInfo {
  readonly appName: string;
  readonly version: string;
  readonly channel: 'stable' | 'beta';
  readonly platform: string;
  readonly arch: string;
  /** Where the live preview expects the project's own development server. */
  readonly devServerUrl: string;
  readonly ideBackendOrigin: string;
}

export const healthChannels = {
  probeSystemHealth: request<HealthRequest, SystemHealth>('ide:system-health', 'or empty'),
  getBuildInfo: request<void, { info: BuildInfo }>('ide:get-build-info'),
};
