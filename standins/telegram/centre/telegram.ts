// The data behind the simulated data centre: people, messages and files, and the answer to each request.
import type { Value } from './codec';
import type { Connection } from './connection';
import { secondPassword } from './password';
import { SecretChat } from './secret';

export const MARCUS = 1001;
export const MIRA = 1002;
/** The group of Marcus, Mira and others. */
export const CLUB = 3001;
/** The id of this data centre. A new TDLib begins with 1: with another id it would switch, and request the settings again and again. */
const HOME = 1;
/** A self-destruct time with a special meaning: the photo can be viewed only once. */
export const ONCE = 0x7fffffff;

const now = () => Math.floor(Date.now() / 1000);
const user = (id: number, first_name: string, more: object) => ({ _: 'user', id, access_hash: id, first_name, ...more });
const peer = (id: number) => (id === CLUB ? { _: 'peerChannel', channel_id: id } : { _: 'peerUser', user_id: id });
/** The id of a chat partner or group. Without an id, Marcus himself is meant. */
const idOf = ({ channel_id, user_id = MARCUS }: Value): number => channel_id ?? user_id;

/** If more messages of a group were missed, TDLib gets only the newest one. */
const MOST_MISSED = 100;

/** The codes with which Marcus signs in. */
const CODE = '11111';
const CODE_THEN_PASSWORD = '22222';

/** Creates an error that refuses a request when its handler throws it. */
export const refusal = (message: string, code = 400): Error => Object.assign(new Error(message), { code });

export class Telegram {
  readonly people = [
    user(MARCUS, 'Marcus', { self: true, last_name: 'Reed', phone: '447700900123' }),
    user(MIRA, 'Mira', { contact: true, mutual_contact: true, last_name: 'Reed', phone: '447700900124' }),
  ];
  private readonly groups = [
    {
      _: 'channel',
      id: CLUB,
      access_hash: CLUB,
      megagroup: true,
      title: 'Hill walkers',
      photo: { _: 'chatPhotoEmpty' },
      date: now(),
      default_banned_rights: {},
    },
  ];
  private readonly password = secondPassword('secret', 'Not a public one');
  messages: Value[] = [];
  /** Files by id. Each is a list of its uploaded parts. */
  private readonly files = new Map<Value, Buffer[]>();
  /** All requests of TDLib so far. */
  readonly requests: Value[] = [];
  readonly connections = new Set<Connection>();

  private lastId = 100;
  /** Counts the updates. By a gap in the count, TDLib notices that it has missed some. */
  private points = 1;
  /** The same for secret chats. TDLib ignores an update with the number 1. */
  private secretPoints = 1;
  readonly secret = new SecretChat(this, MARCUS);
  /** The newest message that Marcus has read in the group. */
  private readInClub = 0;

  constructor() {
    this.keep(MARCUS, MARCUS, { message: 'Assam, second flush' });
    this.keep(MIRA, MIRA, { message: 'Morning!' });
    this.keep(MIRA, CLUB, { message: 'Saturday: Ilkley Moor' });
  }

  /** The answer to each request, by the request's name. Missing members are sent as zero or empty. */
  readonly answers: Partial<Record<string, (request: Value) => Value>> = {
    ...this.secret.answers,
    'help.getConfig': () => ({
      date: now(),
      expires: now() + 3600,
      this_dc: HOME,
      dc_options: [{ id: HOME, ip_address: '127.0.0.1', port: 443 }],
      chat_size_max: 200,
      megagroup_size_max: 200000,
      forwarded_count_max: 100,
      stickers_recent_limit: 200,
      online_update_period_ms: 210000,
      offline_blur_timeout_ms: 5000,
      offline_idle_timeout_ms: 30000,
      online_cloud_timeout_ms: 300000,
      edit_time_limit: 172800,
      revoke_time_limit: 2147483647,
      revoke_pm_time_limit: 2147483647,
      call_receive_timeout_ms: 20000,
      call_ring_timeout_ms: 90000,
      call_connect_timeout_ms: 30000,
      call_packet_timeout_ms: 10000,
      me_url_prefix: 'https://t.me/',
      caption_length_max: 1024,
      message_length_max: 4096,
    }),
    'help.getNearestDc': () => ({ country: 'GB', this_dc: HOME, nearest_dc: HOME }),
    'help.getPromoData': () => ({ _: 'help.promoDataEmpty', expires: now() + 3600 }),

    'auth.sendCode': () => ({
      _: 'auth.sentCode',
      type: { _: 'auth.sentCodeTypeApp', length: 5 },
      phone_code_hash: 'hash',
      next_type: { _: 'auth.codeTypeSms' },
      timeout: 30,
    }),
    'auth.signIn': ({ phone_code }) => {
      if (phone_code === CODE_THEN_PASSWORD) throw refusal('SESSION_PASSWORD_NEEDED', 401);
      if (phone_code !== CODE) throw refusal('PHONE_CODE_INVALID');
      return { _: 'auth.authorization', user: this.person({}) };
    },
    'account.getPassword': () => this.password.question,
    'auth.checkPassword': ({ password }) => {
      if (!this.password.isProof(password)) throw refusal('PASSWORD_HASH_INVALID');
      return { _: 'auth.authorization', user: this.person({}) };
    },
    'auth.logOut': () => ({}),

    'updates.getState': () => this.state(),
    // This only says that the group has changed. TDLib then requests each group's missed messages.
    'updates.getDifference': () => ({
      _: 'updates.difference',
      other_updates: [{ _: 'updateChannelTooLong', channel_id: CLUB, pts: this.clubPoints() }],
      ...this.known(),
      state: this.state(),
    }),
    'updates.getChannelDifference': ({ pts: known }) => {
      const missed = this.in(CLUB).slice(known);
      const now = { final: true, timeout: 30 };
      const pts = this.clubPoints();
      if (missed.length === 0) return { _: 'updates.channelDifferenceEmpty', ...now, pts };
      if (missed.length <= MOST_MISSED) return { _: 'updates.channelDifference', ...now, pts, new_messages: missed, ...this.known() };
      const { dialogs, messages } = this.chats([CLUB]);
      return { _: 'updates.channelDifferenceTooLong', ...now, dialog: dialogs[0], messages, ...this.known() };
    },
    'channels.getFullChannel': () => ({
      full_chat: {
        _: 'channelFull',
        id: CLUB,
        chat_photo: { _: 'photoEmpty' },
        notify_settings: {},
        pts: this.clubPoints(),
        available_reactions: { _: 'chatReactionsAll' },
      },
      ...this.known(),
    }),
    'channels.readHistory': ({ max_id }) => {
      this.readInClub = max_id;
      return true;
    },
    'users.getUsers': ({ id }) => id.map(this.person),
    'users.getFullUser': ({ id }) => ({ full_user: { id: this.person(id)?.id, settings: {}, notify_settings: {} }, users: this.people }),
    'contacts.getContacts': () => {
      const users = this.people.filter((person) => 'contact' in person);
      return { _: 'contacts.contacts', contacts: users.map(({ id }) => ({ user_id: id, mutual: true })), users };
    },

    'messages.getPinnedDialogs': () => ({ state: this.state() }),
    // All chats come at once: the next page and the archive are empty.
    'messages.getDialogs': ({ offset_id, folder_id }) => this.chats(offset_id || folder_id ? [] : [MARCUS, MIRA, CLUB]),
    'messages.getPeerDialogs': ({ peers }) => {
      const { _, ...found } = this.chats(peers.map(({ peer: of }: Value) => idOf(of)));
      return { ...found, state: this.state() };
    },
    'messages.getHistory': ({ peer: of, offset_id, add_offset, limit }) => {
      const all = this.in(idOf(of)).reverse();
      const start = all.filter(({ id }) => offset_id && id >= offset_id).length + add_offset;
      const messages = all.slice(Math.max(start, 0), Math.max(start + limit, 0));
      return idOf(of) === CLUB
        ? { _: 'messages.channelMessages', pts: this.clubPoints(), count: all.length, messages, ...this.known() }
        : this.found(messages);
    },
    'messages.getMessages': ({ id: wanted }) => this.found(this.messages.filter(({ id }) => wanted.some((one: Value) => one.id === id))),
    'messages.sendMessage': ({ peer: to, message, random_id }) => this.sent(to, random_id, { message }),
    'messages.sendMedia': ({ peer: to, message, media, random_id }) => this.sent(to, random_id, { message, media: this.media(media) }),
    'messages.editMessage': ({ id: wanted, message }) => {
      const edited = this.messages.find(({ id }) => id === wanted);
      Object.assign(edited, { message, edit_date: now() });
      return this.updates(this.counted({ _: 'updateEditMessage', message: edited }));
    },
    'messages.deleteMessages': ({ id: wanted }) => {
      this.messages = this.messages.filter(({ id }) => !wanted.includes(id));
      return this.counted({});
    },
    'messages.setTyping': () => true,
    'messages.readHistory': () => this.counted({}),
    'messages.readMessageContents': () => this.counted({}),

    'upload.saveFilePart': ({ file_id, file_part, bytes }) => {
      const parts = this.files.get(file_id) ?? [];
      parts[file_part] = bytes;
      this.files.set(file_id, parts);
      return true;
    },
    'upload.getFile': ({ location, offset, limit }) => {
      const bytes = this.file(location.id).subarray(offset, offset + limit);
      return { _: 'upload.file', type: { _: 'storage.fileUnknown' }, bytes };
    },
  };

  async answer(request: Value): Promise<Value> {
    this.requests.push(request);
    const answer = this.answers[request._];
    if (!answer) throw refusal('METHOD_INVALID');
    return answer(request);
  }

  /** The person that a request names. Without an id, Marcus himself is meant. */
  private person = ({ user_id = MARCUS }: Value) => this.people.find(({ id }) => id === user_id);
  private state = () => ({ pts: this.points, qts: this.secretPoints, date: now(), seq: 1 });
  private counted = (update: object) => ({ ...update, pts: ++this.points, pts_count: 1 });
  private known = () => ({ users: this.people, chats: this.groups });
  private updates = (...updates: Value[]) => ({ _: 'updates', updates, ...this.known(), date: now() });
  private found = (messages: Value[]) => ({ _: 'messages.messages', messages, ...this.known() });
  private in = (chat: number) => this.messages.filter(({ peer_id }) => idOf(peer_id) === chat);
  /** The group has its own count of updates: the number of its messages. */
  private clubPoints = () => this.in(CLUB).length;
  readonly file = (id: Value) => Buffer.concat(this.files.get(id)!);

  private chats(ids: number[]): Value {
    const last = ids.flatMap((id) => this.in(id).at(-1) ?? []);
    const dialogs = last.map(({ id, peer_id }) => {
      const dialog = { _: 'dialog', peer: peer_id, top_message: id, notify_settings: {} };
      if (idOf(peer_id) !== CLUB) return dialog;
      const unread_count = this.in(CLUB).filter((message) => message.id > this.readInClub).length;
      return { ...dialog, pts: this.clubPoints(), read_inbox_max_id: this.readInClub, unread_count };
    });
    return { _: 'messages.dialogs', dialogs, messages: last, ...this.known() };
  }

  /** Stores a message in a chat with Marcus, and returns the update for it. */
  private keep(from: number, chat: number, more: object): Value {
    const id = ++this.lastId;
    const message = { _: 'message', id, from_id: peer(from), peer_id: peer(chat), date: now(), out: from === MARCUS, ...more };
    this.messages.push(message);
    if (chat === CLUB) return { _: 'updateNewChannelMessage', message, pts: this.clubPoints(), pts_count: 1 };
    return this.counted({ _: 'updateNewMessage', message });
  }

  private sent(to: Value, random_id: Value, more: object): Value {
    const update = this.keep(MARCUS, idOf(to), more);
    return this.updates({ _: 'updateMessageID', id: update.message.id, random_id }, update);
  }

  private media({ _, file, mime_type, attributes, ttl_seconds, poll }: Value): Value {
    if (_ === 'inputMediaUploadedPhoto') return { ...this.photo(this.file(file.id)), ttl_seconds };
    if (_ === 'inputMediaUploadedDocument') return { ...this.document(this.file(file.id), mime_type, attributes), ttl_seconds };
    if (_ === 'inputMediaPoll') return { _: 'messageMediaPoll', ...this.poll(poll) };
    throw refusal('MEDIA_INVALID');
  }

  photo(bytes: Buffer): Value {
    const sizes = [{ _: 'photoSize', type: 'x', w: 320, h: 240, size: bytes.length }];
    return { _: 'messageMediaPhoto', photo: { _: 'photo', ...this.stored(bytes), sizes } };
  }

  private poll(given: Value): Value {
    const answers = given.answers.map(({ text }: Value, at: number) => ({ _: 'pollAnswer', text, option: String(at) }));
    return { poll: { ...given, id: ++this.lastId, answers }, results: { min: true } };
  }

  /** Stores any file that isn't a photo. Its attributes make it a voice note, a video or a plain file. */
  document(bytes: Buffer, mime_type: string, attributes: Value[]): Value {
    const document = { _: 'document', ...this.stored(bytes), mime_type, size: bytes.length, attributes };
    const voice = attributes.some(({ voice: said }) => said);
    const round = attributes.some(({ round_message }) => round_message);
    const video = attributes.some(({ _ }) => _ === 'documentAttributeVideo');
    return { _: 'messageMediaDocument', document, voice, round, video };
  }

  stored(bytes: Buffer) {
    const id = ++this.lastId;
    this.files.set(id, [bytes]);
    return { id, date: now(), dc_id: HOME };
  }

  /** Sends updates to TDLib. */
  push(...updates: Value[]): void {
    for (const connection of this.connections) if (connection.hears) connection.send(this.updates(...updates), 3);
  }

  /** Sends TDLib an encrypted message of a secret chat. */
  queue(message: Value): void {
    this.push({ _: 'updateNewEncryptedMessage', message, qts: ++this.secretPoints });
  }

  /** Somebody writes to Marcus, or in the group. */
  say(from: number, message: string, more?: object, chat = from): void {
    this.push(this.keep(from, chat, { message, ...more }));
  }

  /** Somebody reads Marcus's messages. */
  read(by: number): void {
    this.push(this.counted({ _: 'updateReadHistoryOutbox', peer: peer(by), max_id: this.lastId }));
  }
}
