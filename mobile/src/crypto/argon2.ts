import { type Argon2Answer, type Argon2Task, runArgon2 } from './run-argon2';
import { toUtf8, wipe } from './sodium';

/** Argon2id could not run with the requested limits, for example for lack of memory. */
export class KdfUnavailableError extends Error {
  override name = 'KdfUnavailableError';
}

const PREPARED_MS = 60_000;

const startWorker = () => new Worker(new URL('./argon2-worker.ts', import.meta.url), { type: 'module' });

/** A worker that was started early and waits for its only task. */
let prepared: { worker: Worker; timer: ReturnType<typeof setTimeout> } | null = null;

/** Idle workers of `withSharedWorkers`, ready for the next derivation. */
const idleWorkers: Worker[] = [];

/** Starts a worker while the user is still typing the password. It is stopped if nothing uses it within a minute. */
export function prepareDerivation(): void {
  if (!prepared && typeof Worker !== 'undefined') keepReady(startWorker());
}

function keepReady(worker: Worker): void {
  const end = () => {
    if (prepared?.worker === worker) prepared = null;
    worker.terminate();
  };
  // Drop a worker that failed to start: the next derivation would wait for its answer forever.
  worker.onerror = end;
  prepared = { worker, timer: setTimeout(end, PREPARED_MS) };
}

function takeWorker(): Worker {
  const kept = idleWorkers.pop();
  if (kept) return kept;
  if (!prepared) return startWorker();
  const { worker, timer } = prepared;
  clearTimeout(timer);
  prepared = null;
  return worker;
}

let runningSeries = 0;

/** Runs a task whose derivations share their workers. The first derivation in a new worker takes twice as long as the following ones. */
export async function withSharedWorkers<T>(task: () => Promise<T>): Promise<T> {
  runningSeries++;
  try {
    return await task();
  } finally {
    if (--runningSeries === 0) for (const worker of idleWorkers.splice(0)) worker.terminate();
  }
}

/** Runs Argon2 in a worker. In the page it would freeze the window for a second, and its 235 MB of memory would never be freed. */
async function argon2InWorker(task: Argon2Task): Promise<Argon2Answer> {
  const worker = takeWorker();
  let sound = false;
  try {
    const answer = await new Promise<Argon2Answer>((resolve) => {
      worker.onmessage = ({ data }: MessageEvent<Argon2Answer>) => resolve(data);
      worker.onerror = (event) => resolve({ failure: event.message || 'The worker could not start.' });
      worker.onmessageerror = () => resolve({ failure: 'The worker gave no readable answer.' });
      worker.postMessage(task);
    });
    sound = 'key' in answer;
    return answer;
  } finally {
    if (sound && runningSeries > 0) idleWorkers.push(worker);
    else worker.terminate();
  }
}

/** Returns the Argon2id hash of the password's UTF-8 bytes: 32 bytes, which the caller wipes. */
export async function derivePasswordKey(
  password: string,
  salt: Uint8Array,
  opslimit: number,
  memlimit: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const task = { password: toUtf8(password), salt, opslimit, memlimit };
  try {
    const answer = await (typeof Worker === 'undefined' ? runArgon2(task) : argon2InWorker(task));
    if ('failure' in answer) throw new KdfUnavailableError(answer.failure);
    return answer.key;
  } finally {
    wipe(task.password);
  }
}
