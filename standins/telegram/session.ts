import type * as td from '../../mobile/src/tg-core/td';

/** What a client knows of its user's present visit; nothing of it is stored. */
export class Session {
  /** Chats that were announced. */
  readonly known = new Set<number>();
  /** Chats that a list has brought, by the list's name. */
  readonly listed = new Map<string, Set<number>>();
  readonly open = new Set<number>();
  /** Chats whose history was asked for before. */
  readonly read = new Set<number>();
  readonly options = new Map<string, unknown>();
  /** Downloads under way: file to its end. */
  readonly downloads = new Map<number, () => void>();
  /** Notices that are shown: chat to their group. */
  readonly notices = new Map<number, { group: number; shown: { id: number; message: number }[] }>();
  lastNotice = 0;
  /** Results of inline queries that can still be sent, by the query's id. */
  readonly offers = new Map<string, Map<string, td.MessageContent>>();
  /** The mini app that was opened last. */
  lastLaunch = '0';
  readonly calls = new Map<number, td.call>();
  lastCall = 0;
  /** Whether Telegram can be reached. */
  online = true;
  /** Lets what waits for that go on. */
  reached = (): void => {};
  /** The outcome of a send overtakes its answer. */
  early = false;
  /** The number of the sign-in, in digits. */
  phone = '';
  /** So many messages at most in a page of history; 0 leaves it to the request. */
  pageSize = 0;
}
