// Electron's `MessageChannelMain`, with ports that can be transferred to a page or a worker. Such a port keeps its id here, and its
// messages go over the connection to that page or worker.
import { EventEmitter } from 'node:events';

export type Frame = { t: string; id?: number; data?: unknown; ports?: number[]; [more: string]: unknown };
/** Sends one frame to a page or to a worker. */
export type Link = (frame: Frame) => void;
interface PortMessage {
  data: unknown;
  ports: MessagePortMain[];
}

/** Ports that were transferred to a page or worker, by id. */
const transferredPorts = new Map<number, MessagePortMain>();
let count = 0;

export class MessagePortMain extends EventEmitter {
  readonly id = ++count;
  other!: MessagePortMain;
  link: Link | null = null;
  closed = false;
  private queue: PortMessage[] = [];
  private started = false;

  postMessage(data: unknown, ports: MessagePortMain[] = []): void {
    if (!this.closed) this.other.receive({ data, ports });
  }

  private receive(message: PortMessage): void {
    if (this.link) post(this.link, { t: 'port', id: this.id, data: message.data }, message.ports);
    else if (this.started) setImmediate(() => this.emit('message', message));
    else this.queue.push(message);
  }

  start(): void {
    this.started = true;
    this.flush();
  }

  flush(): void {
    for (const message of this.queue.splice(0)) this.receive(message);
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    if (this.link) this.link({ t: 'portClosed', id: this.id });
    // Asynchronous, so that earlier messages arrive first.
    else setImmediate(() => this.emit('close'));
    transferredPorts.delete(this.id);
    this.other.close();
  }
}

export class MessageChannelMain {
  readonly port1 = new MessagePortMain();
  readonly port2 = new MessagePortMain();

  constructor() {
    this.port1.other = this.port2;
    this.port2.other = this.port1;
  }
}

/** Sends a frame with its ports. Messages that have waited in a port follow at once, so that newer ones can't overtake them. */
export function post(link: Link, frame: Frame, ports: MessagePortMain[]): void {
  link({ ...frame, ports: ports.map((port) => port.id) });
  for (const port of ports) {
    port.link = link;
    transferredPorts.set(port.id, port);
    port.flush();
    if (port.closed) link({ t: 'portClosed', id: port.id });
  }
}

/** Handles a frame from a page or worker if it concerns a port. Returns whether it did. */
export function fromLink(frame: Frame): boolean {
  if (frame.t === 'port') transferredPorts.get(frame.id ?? 0)?.postMessage(frame.data);
  else if (frame.t === 'portClosed') transferredPorts.get(frame.id ?? 0)?.close();
  else return false;
  return true;
}

/** Closes the ports of a page or worker that has ended. */
export function dropLink(link: Link): void {
  for (const port of transferredPorts.values())
    if (port.link === link) {
      port.link = null;
      port.close();
    }
}
