import type { DesktopBridge, TelegramConfig } from '../desktop/bridge';

/** What the shell said of the build's Telegram keys: undefined until it was asked, null for a build without them. */
let held: TelegramConfig | null | undefined;

export function setTelegramConfig(config: TelegramConfig | null): void {
  held = config;
}

/** Asks the shell once, before the services are built. Whatever goes wrong means a build without Telegram. */
export async function loadTelegramConfig(shell: () => Pick<DesktopBridge, 'telegram'>): Promise<void> {
  try {
    const answer: unknown = await shell().telegram.config();
    setTelegramConfig(typeof answer === 'object' ? (answer as TelegramConfig | null) : null);
  } catch {
    setTelegramConfig(null);
  }
}

export interface ConfigSource {
  /** Fails while nothing was loaded. */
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
