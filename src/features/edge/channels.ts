/** What the page asks of edge gateways: it may not reach their addresses itself. */
import { request } from '../../bridge/channel.ts';
import type { JsonObject } from '../../json.ts';
import type { MayAsk } from '../consent/channels.ts';
import type { RoboticsErGatewayPoll } from './edge.ts';

export interface RoboticsErEdgeCtlRequest {
  /** "status" when it is missing. */
  readonly action?: EdgeAction;
  /** The folder of an edge pack; else the one that was last started, or the open folder. */
  readonly cwd?: string;
  readonly port?: number;
  /** For a rollback; without one the gateway chooses. */
  readonly release_id?: string;
  readonly releaseId?: string;
}

export type EdgeAction =
  | 'start'
  | 'stop'
  | 'status'
  | 'package'
  | 'deploy'
  | 'deploy-status'
  | 'deploy-rollback'
  | 'cameras'
  | 'kpi-export';

/** Each action answers with what it knows. */
export interface EdgeAnswer extends MayAsk {
  readonly running?: boolean;
  readonly port?: number;
  /** The folder of the pack that it was about. */
  readonly cwd?: string;
  /** The open folder, when it is an edge pack. */
  readonly openPack?: string;
  readonly url?: string;
  readonly healthUrl?: string;
  readonly telemetryUrl?: string;
  readonly release_id?: string;
  /** What the gateway itself says; null when it says nothing. */
  readonly health?: JsonObject | null;
  readonly telemetry?: JsonObject | null;
  readonly deploy?: JsonObject | null;
  readonly cameras?: JsonObject | null;
  readonly kpi?: JsonObject | null;
}

export interface FleetAnswer {
  readonly online: number;
  readonly total: number;
  readonly gateways: readonly RoboticsErGatewayPoll[];
}

export const edgeChannels = {
  roboticsErEdgeCtl: request<RoboticsErEdgeCtlRequest, EdgeAnswer>('ide:dadazere-zi-edge-ctl', 'or empty'),
  roboticsErFleetPoll: request<
    { readonly gateways?: readonly (string | { readonly url?: string })[] },
    FleetAnswer
  >('ide:dadazere-zi-fleet-poll', 'or empty'),
};
