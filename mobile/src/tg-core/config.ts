import type { DesktopBridge, TelegramConfig } from '../desktop/bridge';

/** The build's Telegram keys from the shell. Undefined until they are loaded, null for a build without keys. */
let held: TelegramConfig | null | undefined;

export function setTelegramConfig(config: TelegramConfig | null): void {
  held = config;
}

/** Loads the keys from the shell, before the services are created. After a failure the build counts as one without Telegram. */
export async function loadTelegramConfig(shell: () => Pick<DesktopBridge, 'telegram'>): Promise<void> {
  try {
    const answer: unknown = await shell().telegram.config();
    setTelegramConfig(typeof answer === 'object' ? (answer as TelegramConfig | null) : null);
  } catch {
    setTelegramConfig(null);
  }
}

export interface ConfigSource {
  /** Throws if the configuration hasn't been loaded. */
  config(): TelegramConfig;
}

const WITHOUT_KEYS: TelegramConfig = { apiId: 0, apiHash: '', databaseRoot: '', version: '' };

export const tdjsonConfig: ConfigSource = {
  config() {
    if (held === undefined) throw new Error('The Telegram configuration was not loaded');
    return held ?? WITHOUT_KEYS;
  },
};

export type TelegramAvailability = { ok: true; config: TelegramConfig } | { ok: false; reason: 'no_module' | 'no_keys' };

/** Whether this build can reach Telegram at all. */
export function telegramAvailability(source: ConfigSource | null): TelegramAvailability {
  let config: TelegramConfig;
  try {
    if (!source) return { ok: false, reason: 'no_module' };
    config = source.config();
  } catch {
    return { ok: false, reason: 'no_module' };
  }
  const { apiId, apiHash } = config;
  const whole = Number.isInteger(apiId) && apiId > 0 && /^[0-9a-f]{32}$/.test(apiHash);
  return whole ? { ok: true, config } : { ok: false, reason: 'no_keys' };
}
