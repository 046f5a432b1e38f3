import type * as td from '../../mobile/src/tg-core/td';

/** The state of one client. None of it is stored. */
export class Session {
  /** Chats that were announced with `updateNewChat`. */
  readonly known = new Set<number>();
  /** Chats that `loadChats` has sent, by the list's name. */
  readonly listed = new Map<string, Set<number>>();
  readonly open = new Set<number>();
  /** Chats whose history was requested before. */
  readonly read = new Set<number>();
  readonly options = new Map<string, unknown>();
  /** Running downloads by the file's id. The function cancels the download. */
  readonly downloads = new Map<number, () => void>();
  /** The visible notifications of each chat. */
  readonly notices = new Map<number, { group: number; shown: { id: number; message: number }[] }>();
  lastNotice = 0;
  /** Results of inline queries that can still be sent, by the query's id. */
  readonly offers = new Map<string, Map<string, td.MessageContent>>();
  /** The launch id of the last opened mini app. */
  lastLaunch = '0';
  readonly calls = new Map<number, td.call>();
  lastCall = 0;
  /** Whether Telegram can be reached. */
  online = true;
  /** Called when Telegram can be reached again: finishes a sign-out that has waited for this. */
  reached = (): void => {};
  /** Sends the outcome of a message before the answer to its request. */
  early = false;
  /** The phone number of the sign-in, in digits. */
  phone = '';
  /** The most messages in a page of history; 0 for TDLib's usual limit. */
  pageSize = 0;
}
