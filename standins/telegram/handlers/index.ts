import { actingHandlers } from './acting';
import { botHandlers } from './bots';
import { callHandlers } from './calls';
import { fileHandlers } from './files';
import type { Handlers } from './handler';
import { historyHandlers } from './history';
import { infoHandlers } from './info';
import { linkHandlers } from './links';
import { listHandlers } from './lists';
import { secretHandlers } from './secret';
import { sendingHandlers } from './sending';
import { settingHandlers } from './settings';
import { signInHandlers } from './sign-in';
import { stickerHandlers } from './stickers';
import { storyHandlers } from './stories';

/** The handler of each request that the client sends. It returns the answer or throws a `Refusal`, and sends updates for all changes. */
export const HANDLERS: Handlers = {
  ...signInHandlers,
  ...listHandlers,
  ...historyHandlers,
  ...sendingHandlers,
  ...actingHandlers,
  ...fileHandlers,
  ...callHandlers,
  ...infoHandlers,
  ...linkHandlers,
  ...botHandlers,
  ...stickerHandlers,
  ...storyHandlers,
  ...secretHandlers,
  ...settingHandlers,
};
