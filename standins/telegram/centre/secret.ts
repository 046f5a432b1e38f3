// The other device in a secret chat that Marcus has started, such as Mira's. The data centre only passes on the encrypted messages.
import { createHash, getDiffieHellman, randomBytes } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { ige, open, seal } from './cipher';
import { encode, Reader } from './codec';
import type { Value } from './codec';
import type { Telegram } from './telegram';

/** The version of the secret-chat protocol that both devices use. */
const LAYER = 144;
const now = () => Math.floor(Date.now() / 1000);

export class SecretChat {
  /** The messages on the other device, with their decrypted files. */
  messages: Value[] = [];
  /** How many seconds a message stays after it was seen. */
  private timer = 0;
  private readonly keys = getDiffieHellman('modp14');
  private begin!: (half: Buffer) => void;
  private readonly begun = new Promise<Buffer>((resolve) => (this.begin = resolve));
  private chat: Value;
  private secret!: Buffer;
  private fingerprint!: Buffer;
  /** Every message contains both counters. TDLib notices gaps in them, and asks for the missing messages. */
  private received = 0;
  private sent = 0;

  constructor(
    private readonly telegram: Telegram,
    private readonly beginner: number,
  ) {}

  readonly answers: Telegram['answers'] = {
    'messages.getDhConfig': ({ random_length }) => ({
      _: 'messages.dhConfig',
      g: this.keys.getGenerator()[0],
      p: this.keys.getPrime(),
      version: 1,
      random: randomBytes(random_length),
    }),
    'messages.requestEncryption': ({ user_id, random_id, g_a }) => {
      this.chat = { id: random_id, access_hash: 1, date: now(), admin_id: this.beginner, participant_id: user_id.user_id };
      this.begin(g_a);
      return { _: 'encryptedChatWaiting', ...this.chat };
    },
    'messages.sendEncrypted': ({ data }) => this.hear(data),
    'messages.sendEncryptedService': ({ data }) => this.hear(data),
    'messages.sendEncryptedFile': ({ data, file }) => this.hear(data, file),
    'messages.readEncryptedHistory': () => true,
    'messages.setEncryptedTyping': () => true,
    'messages.receivedQueue': () => [],
  };

  /** The other device comes online and accepts the chat. From then on both have the same key. */
  async accept(): Promise<void> {
    const theirs = await this.begun;
    // The answer to the request must be sent first.
    await setImmediate();
    const ours = this.keys.generateKeys();
    this.secret = this.keys.computeSecret(theirs);
    this.fingerprint = createHash('sha1').update(this.secret).digest().subarray(12);
    const chat = { _: 'encryptedChat', ...this.chat, g_a_or_b: ours, key_fingerprint: this.fingerprint.readBigInt64LE() };
    this.telegram.push({ _: 'updateEncryption', chat, date: now() });
  }

  private hear(data: Buffer, file?: Value): Value {
    const { message } = new Reader(new Reader(open(this.secret, data.subarray(8))).read('sized')).read();
    this.received++;
    if (message.action) this.handleAction(message.action);
    else this.messages.push(message);
    if (!file) return { _: 'messages.sentEncryptedMessage', date: now() };
    const { key, iv, size } = message.media;
    const sealed = this.telegram.file(file.id);
    message.bytes = ige(key, iv, sealed, false).subarray(0, size);
    return { _: 'messages.sentEncryptedFile', date: now(), file: this.passed(sealed, file.key_fingerprint) };
  }

  private handleAction({ _, ttl_seconds, random_ids }: Value): void {
    if (_ === 'decryptedMessageActionNotifyLayer') this.send({ _: 'decryptedMessageService', action: { _, layer: LAYER } });
    if (_ === 'decryptedMessageActionSetMessageTTL') this.timer = ttl_seconds;
    if (_ === 'decryptedMessageActionReadMessages') this.seen(({ random_id }) => random_ids.includes(random_id));
  }

  /** Starts the timers of these messages. */
  private seen(which: (message: Value) => boolean): void {
    for (const message of this.messages.filter(({ ttl }) => ttl).filter(which))
      setTimeout(() => (this.messages = this.messages.filter((other) => other !== message)), message.ttl * 1000).unref();
  }

  private passed(sealed: Buffer, key_fingerprint = 0): Value {
    const { id, dc_id } = this.telegram.stored(sealed);
    return { _: 'encryptedFile', id, dc_id, size: sealed.length, key_fingerprint };
  }

  private send(content: Value, file?: Value): void {
    const random_id = randomBytes(8).readBigInt64LE();
    const message = { ...content, random_id };
    const numbers = { in_seq_no: this.received * 2 + 1, out_seq_no: this.sent++ * 2 };
    const plain = encode('sized', encode('DecryptedMessageLayer', { random_bytes: randomBytes(16), layer: LAYER, ...numbers, message }));
    const padding = randomBytes(12 + (-(plain.length + 12) & 15));
    const bytes = Buffer.concat([this.fingerprint, seal(this.secret, Buffer.concat([plain, padding]))]);
    const kind = file ? { _: 'encryptedMessage', file } : { _: 'encryptedMessageService' };
    this.telegram.queue({ ...kind, random_id, chat_id: this.chat.id, date: now(), bytes });
    if (file) this.messages.push({ ...message, hers: true });
  }

  /** Sends a text from the other device. */
  say(message: string): void {
    this.send({ _: 'decryptedMessage', ttl: this.timer, message }, { _: 'encryptedFileEmpty' });
  }

  /** Sends a photo from the other device. */
  show(picture: Buffer): void {
    const [key, iv] = [randomBytes(32), randomBytes(32)] as const;
    const sealed = ige(key, iv, Buffer.concat([picture, randomBytes(-picture.length & 15)]), true);
    const media = { _: 'decryptedMessageMediaPhoto', w: 320, h: 240, size: picture.length, key, iv };
    this.send({ _: 'decryptedMessage', ttl: this.timer, media }, this.passed(sealed));
  }

  /** The other device reads Marcus's messages. */
  read(): void {
    this.seen(({ hers }) => !hers);
    this.telegram.push({ _: 'updateEncryptedMessagesRead', chat_id: this.chat.id, max_date: now(), date: now() });
  }
}
