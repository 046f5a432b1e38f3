import { listen } from '../core/listeners';
import { bridge, type DesktopBridge } from '../desktop/bridge';
import { obtainPort, withMessage } from './port';
import { parseFromWorker, type FromWorker } from './wire';

export const CREATE_TIMEOUT_MS = 30_000;
export const EXECUTE_TIMEOUT_MS = 30_000;

/** The message channel between the page and the TDLib worker. */
export interface TdTransport {
  createClientId(): Promise<number>;
  /** Never fails. The response arrives in a batch, by `onReceive`. */
  send(id: number, json: string): void;
  /** Resolves to null if the request isn't permitted, or TDLib returns nothing. */
  execute(json: string): Promise<string | null>;
  onReceive(listener: (items: readonly string[]) => void): () => void;
  /** Called at every loss of the worker or of the port. */
  onFailure(listener: (error: Error) => void): () => void;
}

export interface TransportOptions {
  obtain?: (shell: Pick<DesktopBridge, 'telegram'>) => Promise<MessagePort>;
  /** Null means no timeout. */
  createTimeoutMs?: number | null;
  executeTimeoutMs?: number | null;
}

interface Waiting {
  done(answer: FromWorker): void;
  fail(error: Error): void;
  timer: ReturnType<typeof setTimeout> | undefined;
}

const LOST = 'The TDLib transport was lost';

export function desktopTransport(shell: Pick<DesktopBridge, 'telegram'>, options: TransportOptions = {}): TdTransport {
  const { obtain = obtainPort, createTimeoutMs = CREATE_TIMEOUT_MS, executeTimeoutMs = EXECUTE_TIMEOUT_MS } = options;
  const receivers = new Set<(items: readonly string[]) => void>();
  const failures = new Set<(error: Error) => void>();
  const waiting = new Map<number, Waiting>();
  let next = 1;
  let acquired: Promise<MessagePort> | null = null;
  let current: MessagePort | null = null;
  let lastFailure: Error | null = null;

  function take(n: number): Waiting | undefined {
    const request = waiting.get(n);
    waiting.delete(n);
    clearTimeout(request?.timer);
    return request;
  }

  function lose(error: Error): void {
    const port = current;
    lastFailure = error;
    acquired = null;
    current = null;
    port?.close();
    for (const n of waiting.keys()) take(n)?.fail(error);
    [...failures].forEach((listener) => listener(error));
  }

  function hear(port: MessagePort, data: unknown): void {
    const message = port === current ? parseFromWorker(data) : null;
    if (!message) return;
    if (message.t !== 'batch') take(message.n)?.done(message);
    else if (message.items.length > 0) [...receivers].forEach((listener) => listener(message.items));
  }

  function adopt(port: MessagePort): MessagePort {
    current = port;
    port.addEventListener('message', ({ data }) => hear(port, data));
    port.addEventListener('close', () => {
      if (port === current) lose(new Error('The TDLib port closed'));
    });
    port.start();
    return port;
  }

  /** Requests a port only if there is none: with every new port the worker closes all its clients. */
  function acquire(): Promise<MessagePort> {
    if (acquired) return acquired;
    const mine: Promise<MessagePort> = obtain(shell).then(
      (port) => {
        if (acquired === mine) return adopt(port);
        port.close();
        throw new Error(LOST);
      },
      (failure: unknown) => {
        if (acquired === mine) acquired = null;
        throw withMessage(failure, 'No TDLib port');
      },
    );
    return (acquired = mine);
  }

  async function ask(message: (n: number) => object, timeoutMs: number | null): Promise<FromWorker> {
    const port = await acquire();
    if (port !== current) throw lastFailure ?? new Error(LOST);
    const n = next++;
    return new Promise((done, fail) => {
      const giveUp = () => take(n)?.fail(new Error('The TDLib worker did not answer in time'));
      waiting.set(n, { done, fail, timer: timeoutMs === null ? undefined : setTimeout(giveUp, timeoutMs) });
      port.postMessage(message(n));
    });
  }

  shell.telegram.onLost(() => lose(new Error('The TDLib worker ended')));

  return {
    async createClientId() {
      const answer = await ask((n) => ({ t: 'create', n }), createTimeoutMs);
      if (answer.t !== 'created' || answer.error !== undefined || answer.id < 1) throw new Error('The TDLib worker refused a new client');
      return answer.id;
    },
    send(id, json) {
      acquire().then(
        (port) => {
          if (port === current) port.postMessage({ t: 'send', id, json });
        },
        () => {},
      );
    },
    async execute(json) {
      const answer = await ask((n) => ({ t: 'execute', n, json }), executeTimeoutMs);
      return answer.t === 'executed' ? answer.json : null;
    },
    onReceive: (listener) => listen(receivers, listener),
    onFailure: (listener) => listen(failures, listener),
  };
}

export const transport = (): TdTransport => desktopTransport(bridge());
