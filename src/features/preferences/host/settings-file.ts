/**
 * The settings file. The page owns every field but two, which only the host writes: the account and the
 * telemetry's device id. So a page that sends back an old copy of the whole never signs anybody out.
 */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, recordOf } from '../../../json.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { type StoredSettings, settingsChannels } from '../channels.ts';

const FILE = 'ide-settings.json';
type HostField = 'auth' | 'telemetry';

/** What the page neither writes nor, in the last case, ever had a right to leave there. */
const NOT_FROM_PAGE = ['auth', 'telemetry', 'secureCredentials'];

export interface SettingsFile {
  /** All of it, as it stands in the file now; empty when there is none. */
  read(): StoredSettings;
  /** Writes one of the host's own fields; fails when the file cannot be written. */
  write(field: HostField, value: StoredSettings): void;
  /** Takes over the fields that a page sends, each as a whole; fails when the file cannot be written. */
  savePageSettings(fields: unknown): void;
}

export function openSettingsFile(userData: UserData): SettingsFile {
  const read = () => recordOf(userData.readJson<unknown>(FILE, {}));
  return {
    read,
    write: (field, value) => userData.writeJson(FILE, { ...read(), [field]: value }),
    savePageSettings(fields) {
      const { secureCredentials: _, ...stored } = read();
      const own = Object.entries(recordOf(fields)).filter(([name]) => !NOT_FROM_PAGE.includes(name));
      userData.writeJson(FILE, { ...stored, ...Object.fromEntries(own) });
    },
  };
}

/** Without the account's token. */
export function sanitizeSettingsForRenderer(settings: StoredSettings): StoredSettings {
  const { secureCredentials: _, auth, ...rest } = settings;
  if (!isJsonObject(auth)) return auth === undefined ? rest : { ...rest, auth };
  const { desktopTokenEnc: _token, ...account } = auth;
  return { ...rest, auth: account };
}

interface SettingsHost {
  readonly bridge: Bridge;
  readonly settings: SettingsFile;
  /** Takes out what no longer holds before a page reads them. */
  readonly clean: (stored: StoredSettings) => StoredSettings;
}

export function registerSettings({ bridge, settings, clean }: SettingsHost): void {
  bridge.handle(settingsChannels.getSettings, () => ({
    settings: sanitizeSettingsForRenderer(clean(settings.read())),
  }));
  bridge.handle(settingsChannels.saveSettings, (payload) => {
    try {
      settings.savePageSettings(payload?.settings);
    } catch (error) {
      throw new Refusal(
        `Could not save the settings: ${sanitizeUserFacingMessage((error as Error).message)}`,
      );
    }
    return {};
  });
}
