import { merge } from '../dictionary';
import * as core from './core';
import * as accounts from './accounts';
import * as lists from './lists';
import * as chat from './chat';
import * as messaging from './messaging';
import * as media from './media';
import * as compose from './compose';
import * as forwarding from './forwarding';
import * as stickers from './stickers';
import * as bots from './bots';
import * as secret from './secret';
import * as stories from './stories';
import * as settings from './settings';
import * as notifications from './notifications';
import * as calls from './calls';
import * as licences from './licences';
import * as desktop from './desktop';
import * as content from './content';

export const tgEn = merge(
  core.en,
  accounts.en,
  lists.en,
  chat.en,
  messaging.en,
  media.en,
  compose.en,
  forwarding.en,
  stickers.en,
  bots.en,
  secret.en,
  stories.en,
  settings.en,
  notifications.en,
  calls.en,
  licences.en,
  desktop.en,
  content.en,
);

export const tgUk = merge(
  core.uk,
  accounts.uk,
  lists.uk,
  chat.uk,
  messaging.uk,
  media.uk,
  compose.uk,
  forwarding.uk,
  stickers.uk,
  bots.uk,
  secret.uk,
  stories.uk,
  settings.uk,
  notifications.uk,
  calls.uk,
  licences.uk,
  desktop.uk,
  content.uk,
);
