// The data of an account, with the functions that read and change it.
import type * as td from '../../mobile/src/tg-core/td';
import { make, type Part } from './records';
import type { Source } from './media';

/** Messages on the server have ids that are multiples of this. A message that isn't sent yet has an id in between. */
export const SERVER_ID_STEP = 2 ** 20;

/** A stored message. Members with empty values are left out, and `wholeMessage` adds them. */
export type Message = Part<'message'> & Pick<td.message, 'id' | 'chat_id' | 'sender_id' | 'date' | 'content'>;

export interface Topic {
  info: td.forumTopicInfo;
  is_pinned: boolean;
  unread_count: number;
  unread_mention_count: number;
  last_read: number;
  muted: boolean;
  draft?: td.draftMessage | undefined;
}

export interface Chat {
  /** Without the last message and the positions, which are computed from the rest. */
  record: td.chat;
  /** The oldest first. */
  messages: Message[];
  scheduled: Message[];
  /** The newest id that the server has given. */
  lastGiven?: number;
  /** Messages before this id were added by the command /fill, and aren't stored. */
  keptFrom?: number;
  /** When a secret chat was created. It gives the chat its position before it has any messages. */
  since?: number;
  /** The list that contains the chat; null if the user has left or never joined. */
  home: 'main' | 'archive' | null;
  /** Its place among the pinned chats of a list, by the list's name. */
  pins: Partial<Record<string, number>>;
  topics?: Topic[];
  /** Drafts of comments, by the id of the thread's first message. */
  threadDrafts?: Partial<Record<number, td.draftMessage>>;
  /** The details on the chat's info page. */
  info?: { supergroup?: Part<'supergroupFullInfo'>; basicGroup?: Part<'basicGroupFullInfo'> };
}

export interface Folder {
  id: number;
  name: string;
  icon: string;
  chats: number[];
}

export interface StoredFile {
  id: number;
  size: number;
  /** The path for a download, relative to the account's files, such as "photos/cat.jpg". */
  place: string;
  source: Source;
  path?: string | undefined;
  /** Whether `path` is the original that the user has sent, outside the account's files. */
  given?: boolean | undefined;
  /** Whether this is the original of a sent photo, which nobody can download. */
  isOriginal?: boolean;
  /** The bytes received so far, while the file is being downloaded. */
  downloaded?: number | undefined;
  /** The bytes kept from a download that was stopped. */
  kept?: number | undefined;
  uploaded?: number | undefined;
}

/** An entry of the downloads screen. */
export interface Download {
  file: number;
  chat: number;
  message: number;
  added: number;
  paused: boolean;
}

export interface StickerSet {
  record: td.stickerSet;
  installed: boolean;
}

export type Scope = 'private' | 'group' | 'channel';

/** All data of one signed-in account, as plain data. */
export interface World {
  me: number;
  users: Map<number, td.user>;
  userInfo: Map<number, Part<'userFullInfo'>>;
  basicGroups: Map<number, td.basicGroup>;
  supergroups: Map<number, td.supergroup>;
  secretChats: Map<number, td.secretChat>;
  chats: Map<number, Chat>;
  files: Map<number, StoredFile>;
  downloads: Download[];
  folders: Folder[];
  scopes: Record<Scope, td.scopeNotificationSettings>;
  stickerSets: StickerSet[];
  customEmoji: td.sticker[];
  recentStickers: td.sticker[];
  favoriteStickers: td.sticker[];
  savedAnimations: td.animation[];
  stories: td.story[];
  /** For each chat, the id of the last story that the user has seen. */
  seenStories: Map<number, number>;
  sessions: td.session[];
  privacy: Partial<Record<string, td.userPrivacySettingRules>>;
  password: { text: string; hint: string; recovery: string };
  accountDays: number;
  lastNumber: number;
  /** Whether the user has signed out while offline. The sign-out is finished once Telegram can be reached. */
  leaving?: boolean;
}

const scope = () => make('scopeNotificationSettings', { show_preview: true });

export const emptyWorld = (me: td.user): World => ({
  me: me.id,
  users: new Map([[me.id, me]]),
  userInfo: new Map(),
  basicGroups: new Map(),
  supergroups: new Map(),
  secretChats: new Map(),
  chats: new Map(),
  files: new Map(),
  downloads: [],
  folders: [],
  scopes: { private: scope(), group: scope(), channel: scope() },
  stickerSets: [],
  customEmoji: [],
  recentStickers: [],
  favoriteStickers: [],
  savedAnimations: [],
  stories: [],
  seenStories: new Map(),
  sessions: [],
  privacy: {},
  password: { text: '', hint: '', recovery: '' },
  accountDays: 548,
  lastNumber: 1000,
});

export const nextNumber = (world: World): number => ++world.lastNumber;

export const text = (words: string, entities: td.textEntity[] = []): td.formattedText => make('formattedText', { text: words, entities });
export const fromUser = (user_id: number): td.MessageSender => make('messageSenderUser', { user_id });
export const fromChat = (chat_id: number): td.MessageSender => make('messageSenderChat', { chat_id });

/** A reference to a file inside a record. The file's current state is filled in when the record is sent. */
export const fileStub = (id: number): td.file => ({ '@type': 'file', id }) as td.file;

export function addFile(world: World, file: Omit<StoredFile, 'id'>): td.file {
  const id = nextNumber(world);
  world.files.set(id, { id, ...file });
  return fileStub(id);
}

export function fileRecord(world: World, id: number): td.file {
  const file = world.files.get(id);
  if (!file) throw new Error(`There is no file ${id}`);
  const { size, path, given = false, downloaded, kept, uploaded } = file;
  const isHere = path !== undefined;
  const here = isHere ? size : (downloaded ?? kept ?? 0);
  return make('file', {
    id,
    size,
    expected_size: size,
    local: make('localFile', {
      path: path ?? '',
      can_be_downloaded: uploaded === undefined,
      can_be_deleted: isHere && !given,
      is_downloading_active: downloaded !== undefined,
      is_downloading_completed: isHere,
      downloaded_prefix_size: here,
      downloaded_size: here,
    }),
    remote: make('remoteFile', {
      ...(uploaded === undefined && { id: `file-${id}`, unique_id: `unique-${id}` }),
      is_uploading_active: uploaded !== undefined,
      is_uploading_completed: uploaded === undefined,
      uploaded_size: uploaded ?? size,
    }),
  });
}

export const wholeMessage = (message: Message): td.message =>
  make('message', { can_be_saved: true, has_timestamped_media: true, ...message });

export function insertMessage(chat: Chat, message: Message): void {
  let at = chat.messages.length;
  while (at > 0 && chat.messages[at - 1]!.id > message.id) at--;
  chat.messages.splice(at, 0, message);
}

/** The number of a chat's first message. It leaves room for older messages, which can be added later. */
export const FIRST_MESSAGE = 300_000;

/** Returns the next id on the server. No id is used twice, not even that of a deleted or scheduled message. */
export const nextMessageId = (chat: Chat): number => {
  const last = Math.max(chat.messages.at(-1)?.id ?? 0, chat.lastGiven ?? 0);
  return (chat.lastGiven = (last === 0 ? FIRST_MESSAGE : Math.floor(last / SERVER_ID_STEP) + 1) * SERVER_ID_STEP);
};

/** The index of the newest message up to this id, or -1. */
export function indexUpTo(messages: readonly Message[], id: number): number {
  let [from, to] = [0, messages.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (messages[middle]!.id <= id) from = middle + 1;
    else to = middle;
  }
  return from - 1;
}

export function findMessage(chat: Chat | undefined, id: number): Message | undefined {
  const found = chat?.messages[indexUpTo(chat.messages, id)];
  return found?.id === id ? found : chat?.scheduled.find((message) => message.id === id);
}
