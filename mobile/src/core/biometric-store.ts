import type { BiometricKind, BiometricLabel } from './session-state';

export interface BiometricRecord {
  v: 1;
  user_id: number;
  device_token: string;
  device_id: number;
  /** Base64, as the site's key record has it. */
  public_key: string;
  secret_key: string;
}

/** A store of small texts. Some can be read only after the system's prompt, such as Touch ID. */
export interface SealedItems<Options> {
  /** Fails when the user refuses the prompt. */
  getItemAsync(key: string, options: Options): Promise<string | null>;
  setItemAsync(key: string, value: string, options: Options): Promise<void>;
  deleteItemAsync(key: string, options: Options): Promise<void>;
}

export interface BiometricHardware {
  available(): Promise<boolean>;
  kind(): Promise<BiometricKind>;
}

export interface BiometricStoreOptions<Options> {
  items: SealedItems<Options>;
  hardware: BiometricHardware;
  /** Created for each use, as the text of the prompt depends on the current language. */
  protected: () => Options;
  plain: Options;
}

const RECORD = 'tessarine.biometric';
const LABEL = 'tessarine.biometric-user';

type Fields<T> = { [Name in keyof T]: 'integer' | 'text' };

/** The named fields of a JSON text, in this order, or null when one is missing or of another type. */
function parseFields<T>(text: string | null, fields: Fields<T>): T | null {
  if (text === null) return null;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (typeof value !== 'object' || value === null) return null;
  const record = value as Record<string, unknown>;
  const picked = Object.entries(fields).map(([name, type]) => [name, record[name], type] as const);
  const valid = picked.every(([, field, type]) => (type === 'text' ? typeof field === 'string' : Number.isInteger(field)));
  return valid ? (Object.fromEntries(picked) as T) : null;
}

const parseLabel = (text: string | null) => parseFields<BiometricLabel>(text, { user_id: 'integer', name: 'text', device_id: 'integer' });

function parseRecord(text: string | null): BiometricRecord | null {
  const record = parseFields<BiometricRecord>(text, {
    v: 'integer',
    user_id: 'integer',
    device_token: 'text',
    device_id: 'integer',
    public_key: 'text',
    secret_key: 'text',
  });
  return record?.v === 1 ? record : null;
}

/** Stores the Touch ID record: the trusted device's token and the user's keys. The label beside it can be read without a prompt. */
export class BiometricStore<Options = unknown> {
  readonly #options: BiometricStoreOptions<Options>;

  constructor(options: BiometricStoreOptions<Options>) {
    this.#options = options;
  }

  async available(): Promise<boolean> {
    return this.#options.hardware.available().catch(() => false);
  }

  async kind(): Promise<BiometricKind> {
    return this.#options.hardware.kind().catch(() => 'biometrics');
  }

  async label(): Promise<BiometricLabel | null> {
    const { items, plain } = this.#options;
    return items.getItemAsync(LABEL, plain).then(parseLabel, () => null);
  }

  async save(record: Omit<BiometricRecord, 'v'>, name: string): Promise<void> {
    const { items, plain } = this.#options;
    const { user_id, device_token, device_id, public_key, secret_key } = record;
    const kept: BiometricRecord = { v: 1, user_id, device_token, device_id, public_key, secret_key };
    await items.setItemAsync(RECORD, JSON.stringify(kept), this.#options.protected());
    try {
      await items.setItemAsync(LABEL, JSON.stringify({ user_id, name, device_id } satisfies BiometricLabel), plain);
    } catch (failure) {
      // A record without its label would never be offered, replaced or deleted.
      await this.forget();
      throw failure;
    }
  }

  /** Reads the record after the system's prompt. Null if the user refuses or there is no valid record. */
  async release(): Promise<BiometricRecord | null> {
    let text: string | null;
    try {
      text = await this.#options.items.getItemAsync(RECORD, this.#options.protected());
    } catch {
      return null;
    }
    const record = parseRecord(text);
    if (!record) await this.forget();
    return record;
  }

  async forget(): Promise<void> {
    const { items, plain } = this.#options;
    await items.deleteItemAsync(RECORD, this.#options.protected()).catch(() => {});
    await items.deleteItemAsync(LABEL, plain).catch(() => {});
  }
}
