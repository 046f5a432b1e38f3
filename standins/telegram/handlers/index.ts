import type { Handlers } from './handler';
import { historyHandlers } from './history';
import { listHandlers } from './lists';
import { signInHandlers } from './sign-in';

/** One row for each request that the client sends: it answers or refuses, and tells of what changed. */
export const HANDLERS: Handlers = { ...signInHandlers, ...listHandlers, ...historyHandlers };
