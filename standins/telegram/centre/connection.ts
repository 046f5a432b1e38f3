// One connection of TDLib: its proxy handshake, the obfuscation and encryption of its packets, and the protocol's service messages.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { open, seal } from './cipher';
import { answerType, encode, Reader } from './codec';
import type { Value } from './codec';
import { exchange, secrets } from './exchange';
import type { Telegram } from './telegram';

/** The key id of packets that aren't encrypted. */
const PLAIN = Buffer.alloc(8);
const complaints = new Set<string>();
const now = () => Math.floor(Date.now() / 1000);

let lastId = 0n;
/** Returns a new message id: the time, with seconds in the upper half. The lowest bits mark an answer (1) or an update (3). */
function messageId(kind: number): bigint {
  const wanted = ((BigInt(Date.now()) << 32n) / 1000n) & ~3n;
  lastId = wanted > lastId ? wanted : lastId + 4n;
  return lastId | BigInt(kind);
}

async function take(socket: Socket, size: number): Promise<Buffer> {
  for (;;) {
    const bytes = socket.read(size) as Buffer | null;
    // After a disconnect `read` returns fewer bytes than asked for. The rest never arrives.
    if (bytes?.length === size) return bytes;
    await once(socket, 'readable');
  }
}

/** Answers like a SOCKS5 proxy. Whatever address TDLib asks for, it gets this data centre. */
async function proxy(socket: Socket): Promise<void> {
  const [, methods] = await take(socket, 2);
  await take(socket, methods!);
  socket.write(Buffer.of(5, 0));
  const [, , , kind] = await take(socket, 4);
  // The address is a host name (3), IPv6 (4) or IPv4.
  const length = kind === 3 ? (await take(socket, 1))[0]! : kind === 4 ? 16 : 4;
  await take(socket, length + 2);
  socket.write(Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
}

const pong = (connection: Connection, id: Value, { ping_id }: Value) => connection.send({ _: 'pong', msg_id: id, ping_id });
/** Handlers for the protocol's service messages. */
const OWN: Partial<Record<string, (connection: Connection, id: Value, said: Value) => void>> = {
  msg_container: (connection, _, { messages }) => messages.forEach((message: Value) => connection.message(message)),
  msgs_ack() {},
  ping: pong,
  ping_delay_disconnect: pong,
  get_future_salts: (connection, id) =>
    connection.send({ _: 'future_salts', req_msg_id: id, now: now(), salts: [{ valid_since: now() - 3600, valid_until: now() + 86400 }] }),
  destroy_session: (connection, _, { session_id }) => connection.send({ _: 'destroy_session_ok', session_id }),
  destroy_auth_key: (connection) => connection.send({ _: 'destroy_auth_key_ok' }),
  rpc_drop_answer: (connection, id) => connection.result(id, 'RpcDropAnswer', { _: 'rpc_answer_unknown' }),
};

export class Connection {
  /** Whether this connection gets updates. The others only transfer files. */
  hears = false;
  private count = 0;
  private readonly steps = exchange();
  private outgoing!: ReturnType<typeof createCipheriv>;
  private keyId!: Buffer;
  private secret!: Buffer;
  private session: Value;

  constructor(
    readonly socket: Socket,
    private readonly telegram: Telegram,
  ) {
    telegram.connections.add(this);
    socket.on('close', () => telegram.connections.delete(this));
    // TDLib may disconnect at any moment.
    socket.on('error', () => {});
    // A first `readable` listener is called at once if there is data. Without this permanent one, half a packet would cause an endless loop
    // in `take`.
    socket.on('readable', () => {});
    this.run().catch((failure) => {
      if (!socket.destroyed) console.error('Data centre:', failure);
      socket.destroy();
    });
  }

  private async run(): Promise<void> {
    const { socket } = this;
    await proxy(socket);
    // The first packet contains the obfuscation keys: read forwards for incoming data, and backwards for outgoing data.
    const head = await take(socket, 64);
    const back = Buffer.from(head).reverse();
    const incoming = createDecipheriv('aes-256-ctr', head.subarray(8, 40), head.subarray(40, 56));
    this.outgoing = createCipheriv('aes-256-ctr', back.subarray(8, 40), back.subarray(40, 56));
    incoming.update(head);
    for (;;) {
      const size = incoming.update(await take(socket, 4)).readUInt32LE() & 0x7fffffff;
      this.packet(incoming.update(await take(socket, size)));
    }
  }

  private write(bytes: Buffer): void {
    this.socket.write(this.outgoing.update(encode('sized', bytes)));
  }

  private packet(bytes: Buffer): void {
    const id = bytes.subarray(0, 8);
    if (id.equals(PLAIN)) {
      const { body } = new Reader(bytes.subarray(8)).read('plain_message');
      const request = new Reader(body).read();
      const answer = encode('Object', this.steps[request._]!(request));
      return this.write(Buffer.concat([PLAIN, encode('plain_message', { msg_id: messageId(1), body: answer })]));
    }
    this.keyId = id;
    this.secret = secrets.get(id.toString('hex'))!;
    const { session, message } = new Reader(open(this.secret, bytes.subarray(8))).read('inner_message');
    if (this.session !== session) {
      this.session = session;
      this.send({ _: 'new_session_created', first_msg_id: message.msg_id, unique_id: messageId(0) }, 3);
    }
    this.message(message);
  }

  send(object: Value, kind = 1): void {
    const message = { msg_id: messageId(kind), seqno: this.count++ * 2 + 1, body: encode('Object', object) };
    const plain = encode('inner_message', { session: this.session, message });
    const padding = randomBytes(12 + (-(plain.length + 12) & 15));
    this.write(Buffer.concat([this.keyId, seal(this.secret, Buffer.concat([plain, padding]))]));
  }

  message({ msg_id: id, body }: Value): void {
    let said: Value;
    try {
      said = new Reader(body).read();
    } catch (failure) {
      return this.refuse(id, failure);
    }
    const own = OWN[said._];
    if (own) return own(this, id, said);
    let hears = true;
    // Requests can be wrapped in others that only describe the client or turn off updates.
    while (/^(invoke|initConnection)/.test(said._)) {
      if (said._ === 'invokeWithoutUpdates') hears = false;
      said = said.query;
    }
    if (hears && !said._.startsWith('upload.')) this.hears = true;
    this.telegram
      .answer(said)
      .then((answer) => this.result(id, answerType(said._), answer))
      .catch((failure) => this.refuse(id, failure));
  }

  result(id: Value, type: string, value: Value): void {
    this.send({ _: 'rpc_result', req_msg_id: id, result: encode(type, value) });
  }

  /** An error without a code is a bug in this simulation. It is printed once. */
  private refuse(id: Value, failure: unknown): void {
    const { code, message } = failure as { code?: number; message: string };
    if (!code && !complaints.has(message)) console.error(`Data centre: ${message}`);
    if (!code) complaints.add(message);
    this.result(id, 'RpcError', { error_code: code ?? 400, error_message: code ? message : 'METHOD_INVALID' });
  }
}
