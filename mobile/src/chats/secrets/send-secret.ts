import { ApiFailure } from '../../core/api-failure';
import { MAX_FILE_BYTES } from '../../core/limits';
import { newSecretKeys, type SecretKeys, type UnlockedKey, wipe, withSharedWorkers } from '../../crypto';
import { yieldToEventLoop } from '../../crypto/sodium';
import { MIN_PASSWORD, type Recipient, type SecretApi, sendFile, sendText } from './secrets';

/** A picked file, as long as it lies on this computer. */
export interface SecretFile {
  uri: string;
  name: string;
  type: string;
}

export type SecretContent = { kind: 'text'; text: string } | { kind: 'file'; file: SecretFile; note: string };

interface Files {
  read(uri: string, maxBytes: number): Promise<Uint8Array>;
  discard(uri: string): Promise<unknown>;
}

interface Audience {
  id: string;
  members: readonly { id: number; public_key: string | null; active: boolean }[];
}

/** Everybody else who can receive a secret, in the members' order. */
export const recipientsOf = ({ members }: Pick<Audience, 'members'>, me: number): Recipient[] =>
  members.flatMap(({ id, public_key, active }) => (id !== me && active && public_key ? [{ id, public_key }] : []));

/** Each derivation takes 256 MB. */
const derivationsAtOnce = (): number => (((globalThis.navigator as { deviceMemory?: number } | undefined)?.deviceMemory ?? 8) < 8 ? 1 : 3);

/** Derives the keys of all copies, a few at a time, whatever the line does meanwhile. */
class KeysAhead {
  readonly #password: string;
  readonly #made: Promise<SecretKeys>[] = [];
  #left: number;

  constructor(password: string, copies: number) {
    this.#password = password;
    this.#left = copies;
    for (let started = 0; started < derivationsAtOnce(); started++) this.#start();
  }

  /** The keys of the next copy. One is always begun: each that ends begins another. */
  next(): Promise<SecretKeys> {
    return this.#made.shift()!;
  }

  /** Begins no more, and overwrites what was derived for copies that don't go out. */
  async drop(): Promise<void> {
    this.#left = 0;
    for (const made of this.#made) await made.then(({ encryptionKey, fileKey }) => wipe(encryptionKey, fileKey)).catch(() => {});
  }

  #start(): void {
    if (this.#left <= 0) return;
    this.#left--;
    // To start a worker costs the page many milliseconds: several at once would hold a whole frame.
    const made = yieldToEventLoop().then(() => newSecretKeys(this.#password));
    this.#made.push(made);
    // A failure is told when its turn comes, and ends everything.
    made.then(
      () => this.#start(),
      () => {},
    );
  }
}

/** Sends a secret to everybody in the chat, a copy of its own to each, one after another. */
export async function sendSecret(
  { api, files }: { api: SecretApi; files: Files },
  chat: Audience,
  key: Pick<UnlockedKey, 'userId' | 'publicKey'>,
  content: SecretContent,
  password: string,
  ttl: number,
  onProgress: (done: number, total: number) => void,
  onFileSent?: () => void,
): Promise<void> {
  if (password.length < MIN_PASSWORD) throw new ApiFailure(422, 'password_short');
  if (content.kind === 'text' ? !content.text : !content.file.uri) throw new ApiFailure(422, 'empty_secret');
  const recipients = recipientsOf(chat, key.userId);
  if (recipients.length === 0) throw new ApiFailure(422, 'no_recipients');

  const path = `/api/conversations/${encodeURIComponent(chat.id)}`;
  const { id: line } = await api.post<{ id: string }>(`${path}/secret-line`, {});
  let bytes: Uint8Array | null = null;
  let sent = 0;
  try {
    if (content.kind === 'file') bytes = await files.read(content.file.uri, MAX_FILE_BYTES);
    await withSharedWorkers(async () => {
      const ahead = new KeysAhead(password, recipients.length);
      try {
        for (const [at, recipient] of recipients.entries()) {
          onProgress(at + 1, recipients.length);
          const keys = await ahead.next();
          if (content.kind === 'text') await sendText(api, content.text, keys, recipient, key, { ttl, line });
          else {
            const { name, type } = content.file;
            const file = { name, type, ...(content.note ? { note: content.note } : {}) };
            await sendFile(api, bytes!, file, keys, recipient, key, { ttl, line });
          }
          sent++;
        }
      } finally {
        await ahead.drop();
      }
    });
  } catch (failure) {
    // A line that nobody can open would stay for ever.
    if (sent === 0) await api.post(`${path}/messages/${encodeURIComponent(line)}/delete`, {}).catch(() => {});
    throw failure;
  } finally {
    wipe(bytes);
    if (content.kind === 'file' && sent > 0) {
      await files.discard(content.file.uri);
      onFileSent?.();
    }
  }
}
