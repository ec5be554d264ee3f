/**
 * One telemetry session for each run of the host. Nothing waits for it and nothing shows when it fails. Each
 * feature names its own events where it sends them.
 */
import { randomBytes } from 'node:crypto';
import { release } from 'node:os';
import { type JsonObject, recordOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';

export type Telemetry = ReturnType<typeof createTelemetry>;

interface TelemetrySources {
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly settings: SettingsFile;
  /** How the user signed in: "none", "env", "desktop-login" or "browser-sync". */
  readonly authSource: () => string;
}

export function createTelemetry({ config, platform, settings, authSource }: TelemetrySources) {
  let sessionId = '';
  let deviceId = '';
  let heartbeat: NodeJS.Timeout | undefined;

  async function post(path: string, payload: object): Promise<boolean> {
    try {
      await platform.postJson(`${config.endpoints.telemetry}/${path}`, payload);
      return true;
    } catch {
      return false;
    }
  }

  /** Dropped before the session's start. The payload holds kinds and counts: no names, paths, addresses or texts. */
  async function track(name: string, payload: JsonObject = {}): Promise<void> {
    if (!sessionId) return;
    await post('event', {
      session_id: sessionId,
      device_id: deviceId,
      event_name: name.slice(0, 64),
      event_payload: payload,
    });
  }

  return {
    track,

    async startSession(): Promise<void> {
      if (heartbeat) return;
      sessionId = randomId();
      deviceId = loadDeviceId(settings);
      const about = { app_version: config.version, platform: process.platform };
      const isAccepted = await post('session-start', {
        session_id: sessionId,
        device_id: deviceId,
        ...about,
        os_release: release(),
        auth_source: authSource(),
      });
      if (!isAccepted) return;
      heartbeat = setInterval(() => void post('heartbeat', { session_id: sessionId }), 60_000).unref();
      await track('ide.started', about);
    },

    async endSession(reason = 'app_quit'): Promise<void> {
      if (!sessionId) return;
      clearInterval(heartbeat);
      heartbeat = undefined;
      await track('ide.stopped', { reason });
      await post('session-end', { session_id: sessionId });
    },
  };
}

const randomId = (): string => randomBytes(16).toString('hex');

/** A random number that stays the same on this device; it says nothing about the machine or its user. */
function loadDeviceId(settings: SettingsFile): string {
  const telemetry = recordOf(settings.read().telemetry);
  const known = String(telemetry.deviceId ?? '').trim();
  if (known) return known;
  const deviceId = randomId();
  try {
    settings.write('telemetry', { ...telemetry, deviceId });
  } catch {
    // The next start makes another one.
  }
  return deviceId;
}
