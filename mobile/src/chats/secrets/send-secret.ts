import { ApiFailure } from '../../core/api-failure';
import { MAX_FILE_BYTES } from '../../core/limits';
import { newSecretKeys, type SecretKeys, type UnlockedKey, wipe, withSharedWorkers } from '../../crypto';
import { yieldToEventLoop } from '../../crypto/sodium';
import { MIN_PASSWORD, type Recipient, type SecretApi, sendFile, sendText } from './secrets';

/** The file that the user has picked. */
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

/** Returns the other members who can receive a secret, in the chat's order. */
export const recipientsOf = ({ members }: Pick<Audience, 'members'>, me: number): Recipient[] =>
  members.flatMap(({ id, public_key, active }) => (id !== me && active && public_key ? [{ id, public_key }] : []));

/** Each key derivation needs 256 MB of memory. */
const derivationsAtOnce = (): number => (((globalThis.navigator as { deviceMemory?: number } | undefined)?.deviceMemory ?? 8) < 8 ? 1 : 3);

/** Derives the keys of all copies, a few at a time, while earlier copies are being sent. */
class KeyQueue {
  readonly #password: string;
  readonly #made: Promise<SecretKeys>[] = [];
  #left: number;

  constructor(password: string, copies: number) {
    this.#password = password;
    this.#left = copies;
    for (let started = 0; started < derivationsAtOnce(); started++) this.#start();
  }

  /** Returns the keys of the next copy. The list is never empty here: each finished derivation starts the next one. */
  next(): Promise<SecretKeys> {
    return this.#made.shift()!;
  }

  /** Starts no further derivation, and overwrites the keys of copies that aren't sent. */
  async drop(): Promise<void> {
    this.#left = 0;
    for (const made of this.#made) await made.then(({ encryptionKey, fileKey }) => wipe(encryptionKey, fileKey)).catch(() => {});
  }

  #start(): void {
    if (this.#left <= 0) return;
    this.#left--;
    // Starting a worker blocks the page for several milliseconds: starting all at once would delay a frame.
    const made = yieldToEventLoop().then(() => newSecretKeys(this.#password));
    this.#made.push(made);
    // `next` reports a failure when this copy's turn comes, which ends the whole send.
    made.then(
      () => this.#start(),
      () => {},
    );
  }
}

/** Sends a secret to all other members of the chat. Each gets a copy of their own, one after another. */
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
      const ahead = new KeyQueue(password, recipients.length);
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
    // Nobody has received a copy: delete the message that announces the secret.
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
