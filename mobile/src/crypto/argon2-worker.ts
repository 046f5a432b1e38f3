import { type Argon2Task, runArgon2 } from './run-argon2';

// The page's type definitions don't include a worker's global scope.
const scope = globalThis as unknown as {
  onmessage: ((event: MessageEvent<Argon2Task>) => void) | null;
  postMessage(message: unknown): void;
};

scope.onmessage = async ({ data }) => {
  scope.postMessage(await runArgon2(data));
};
