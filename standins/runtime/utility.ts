// Preloaded into a worker process. Adds `process.parentPort`, with ports that can be transferred.
import { EventEmitter } from 'node:events';
import { writeSync } from 'node:fs';
import { serialize } from 'node:v8';
import type { Frame } from './ports';

const held = new Map<number, Port>();
/** Writes synchronously, as Electron does: messages sent just before the worker ends still arrive. */
function send(frame: Frame): void {
  const body = serialize(frame);
  const head = Buffer.alloc(4);
  head.writeUInt32BE(body.length);
  const whole = Buffer.concat([head, body]);
  for (let at = 0; at < whole.length;) at += writeSync(4, whole, at);
}

class Port extends EventEmitter {
  private queue: unknown[] = [];
  private started = false;

  constructor(private readonly id: number) {
    super();
    held.set(id, this);
  }

  postMessage(data: unknown): void {
    send({ t: 'port', id: this.id, data });
  }

  receive(message: unknown): void {
    if (this.started) this.emit('message', message);
    else this.queue.push(message);
  }

  start(): void {
    this.started = true;
    for (const message of this.queue.splice(0)) this.emit('message', message);
  }

  close(): void {
    send({ t: 'portClosed', id: this.id });
    held.delete(this.id);
  }
}

const parent = new Port(0);
parent.postMessage = (data) => send({ t: 'parent', data });
// Messages wait until the worker has a listener.
parent.once('newListener', () => setImmediate(() => parent.start()));
Object.assign(process, { parentPort: parent });

// A worker ends with the shell.
process.on('disconnect', () => process.exit());
process.on('message', (frame: Frame) => {
  const port = held.get(frame.t === 'parent' ? 0 : (frame.id ?? -1));
  if (frame.t === 'portClosed') {
    held.delete(frame.id ?? -1);
    port?.emit('close');
  } else port?.receive({ data: frame.data, ports: (frame.ports ?? []).map((id) => new Port(id)) });
});
