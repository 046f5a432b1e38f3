import { actingHandlers } from './acting';
import { callHandlers } from './calls';
import { fileHandlers } from './files';
import type { Handlers } from './handler';
import { historyHandlers } from './history';
import { listHandlers } from './lists';
import { sendingHandlers } from './sending';
import { signInHandlers } from './sign-in';

/** One row for each request that the client sends: it answers or refuses, and tells of what changed. */
export const HANDLERS: Handlers = {
  ...signInHandlers,
  ...listHandlers,
  ...historyHandlers,
  ...sendingHandlers,
  ...actingHandlers,
  ...fileHandlers,
  ...callHandlers,
};
