import * as formatting from './areas/formatting';
import * as quotes from './areas/quotes';
import * as media from './areas/media';
import * as voice from './areas/voice';
import * as callRows from './areas/call-rows';
import * as polls from './areas/polls';
import * as messageActions from './areas/message-actions';
import * as scheduled from './areas/scheduled';
import * as chatInfo from './areas/chat-info';
import * as secrets from './areas/secrets';
import * as topics from './areas/topics';
import * as chatList from './areas/chat-list';
import * as profile from './areas/profile';
import * as alerts from './areas/alerts';
import * as groupCalls from './areas/group-calls';
import * as desktopFeatures from './areas/desktop-features';
import * as shell from './areas/shell';
import * as tabs from './areas/tabs';
import { tgEn } from './telegram';
import { igEn } from './instagram';
import { base } from './core';
import { merge } from './dictionary';

/** All English texts. The type `TextKey` consists of their keys. */
export const en = merge(
  base,
  formatting.en,
  quotes.en,
  media.en,
  voice.en,
  callRows.en,
  polls.en,
  messageActions.en,
  scheduled.en,
  chatInfo.en,
  secrets.en,
  topics.en,
  chatList.en,
  profile.en,
  alerts.en,
  groupCalls.en,
  desktopFeatures.en,
  shell.en,
  tabs.en,
  tgEn,
  igEn,
);

export type TextKey = keyof typeof en;
