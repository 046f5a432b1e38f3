import { acts, answerSecret, incomingMessage, addChats, fill, lastOf, miss, findChat, seed, setPresence } from './command-helpers';
import { arrive, secondsNow, setUnread, speakerOf, tellUnread } from './chats';
import { endCall, ring } from './calls';
import type { Client } from './client';
import { DRAWINGS } from './drawings';
import { keptPicture } from './files';
import { animationOf, documentOf, photoContent, roundContent, textContent, videoOf, voiceContent } from './contents';
import { react, setPinned, tellContent } from './handlers/acting';
import { deleteFrom } from './handlers/sending';
import { tellTimer } from './handlers/secret';
import { leave } from './handlers/sign-in';
import { takeSnapshot, restoreSnapshot } from './snapshot';
import { PHONE } from './phone';
import { make } from './records';
import { Refusal } from './refusal';
import { resumeStories } from './handlers/stories';
import { readByOthers, resumeSending } from './sending';
import { stickerNamed, strangeSticker } from './stickers';
import { addRule, release, takeLog } from './switches';
import { tellTopic, topicRecord } from './topics';

interface Command {
  /** The arguments, as /help shows them. */
  takes: string;
  about: string;
  act(client: Client, words: string): string | void | Promise<string | void>;
}

/** Commands that make something happen. Send them to the contact "Switchboard" in the app, or over the socket of control.ts in tests. */
const COMMANDS: Readonly<Record<string, Command>> = {
  say: {
    takes: 'CHAT TEXT',
    about: 'a message arrives; "Ned: Hello" is said by Ned',
    act: incomingMessage((_, text) => textContent(text || 'Hello!')),
  },
  photo: { takes: 'CHAT [TEXT]', about: 'a photo', act: incomingMessage(({ world }, text) => photoContent(world, 'hills', seed(), text)) },
  picture: {
    takes: 'CHAT FILE',
    about: 'a photo that lies on this computer, downloaded already',
    act: incomingMessage((client, file) => {
      const content = photoContent(client.world, 'hills', seed());
      // Wide enough for the chat, so that only the viewer loads the large size.
      content.photo.sizes.at(-1)!.width = 800;
      content.photo.sizes.push(make('photoSize', { type: 'w', width: 2560, height: 1920, photo: keptPicture(client, file) }));
      return content;
    }),
  },
  album: {
    takes: 'CHAT [TEXT]',
    about: 'three photos together',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      const media_album_id = String(chat.messages.at(-1)?.id ?? 1);
      for (const [at, scene] of (['harbour', 'lunch', 'street'] as const).entries())
        arrive(client, chat, photoContent(client.world, scene, seed() + at, at === 0 ? rest : ''), { media_album_id });
    },
  },
  once: {
    takes: 'CHAT [5]',
    about: 'a photo to be seen once, or for so many seconds',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      const self_destruct_type = Number(rest)
        ? make('messageSelfDestructTypeTimer', { self_destruct_time: Number(rest) })
        : make('messageSelfDestructTypeImmediately');
      arrive(client, chat, photoContent(client.world, 'cat', seed(), '', { is_secret: true }), { self_destruct_type, can_be_saved: false });
    },
  },
  video: {
    takes: 'CHAT [TEXT]',
    about: 'a video',
    act: incomingMessage(({ world }, text) => make('messageVideo', { video: videoOf(world), caption: make('formattedText', { text }) })),
  },
  file: {
    takes: 'CHAT 20',
    about: 'a file of so many MB',
    act: incomingMessage(({ world }, size) =>
      make('messageDocument', { document: documentOf(world, 'Scans.zip', { kind: 'filler', size: (Number(size) || 20) * 1024 ** 2 }) }),
    ),
  },
  gif: {
    takes: 'CHAT',
    about: 'a GIF',
    act: incomingMessage(({ world }) => make('messageAnimation', { animation: animationOf(world, 'cat') })),
  },
  voice: { takes: 'CHAT', about: 'a voice note', act: incomingMessage(({ world }) => voiceContent(world, 6)) },
  round: { takes: 'CHAT', about: 'a round video', act: incomingMessage(({ world }) => roundContent(world)) },
  sticker: {
    takes: 'CHAT [FILE]',
    about: 'a sticker, or one that lies on this computer',
    act: incomingMessage(({ world }, file) => {
      const sticker = file ? strangeSticker(world, file) : stickerNamed(world, DRAWINGS[seed() % DRAWINGS.length]!.name);
      return make('messageSticker', { sticker });
    }),
  },
  flood: {
    takes: 'CHAT 200',
    about: 'so many messages at once',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      for (let at = 1; at <= (Number(rest) || 200); at++) arrive(client, chat, textContent(`Message ${at}`));
    },
  },
  missed: { takes: 'CHAT 130', about: 'so many messages came while nobody was connected', act: miss },
  fill: { takes: 'CHAT 1000', about: 'so many older messages were there all along', act: fill },

  type: { takes: 'CHAT', about: 'somebody types', act: acts('chatActionTyping') },
  record: { takes: 'CHAT', about: 'somebody records a voice note', act: acts('chatActionRecordingVoiceNote') },
  read: {
    takes: 'CHAT',
    about: 'the others read what you wrote',
    act: (client, words) => readByOthers(client, findChat(client, words).chat),
  },
  react: {
    takes: 'CHAT [EMOJI]',
    about: 'a reaction to your newest message, or to the newest one',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      const speaker = speakerOf(chat, client.world);
      const sender = 'user_id' in speaker ? speaker.user_id : [...client.world.users.values()].find(({ is_contact }) => is_contact)!.id;
      const message = chat.messages.some(({ is_outgoing }) => is_outgoing) ? lastOf(chat, true) : lastOf(chat);
      react(client, message, make('reactionTypeEmoji', { emoji: rest || '❤️' }), sender, true);
    },
  },
  edit: {
    takes: 'CHAT TEXT',
    about: 'the newest message of the others changes',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      const message = lastOf(chat, false);
      message.content = textContent(rest || 'On second thoughts, no.');
      message.edit_date = secondsNow();
      tellContent(client, message);
      client.emit('updateMessageEdited', { chat_id: chat.record.id, message_id: message.id, edit_date: message.edit_date });
    },
  },
  delete: {
    takes: 'CHAT',
    about: 'the newest message of the others goes',
    act(client, words) {
      const { chat } = findChat(client, words);
      deleteFrom(client, chat, [lastOf(chat, false).id]);
    },
  },
  pin: {
    takes: 'CHAT',
    about: 'the newest message is pinned',
    act: (client, words) => setPinned(client, lastOf(findChat(client, words).chat), true),
  },
  unread: {
    takes: 'CHAT 3',
    about: 'so many messages wait to be read again',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      setUnread(client, chat, chat.messages.at(-1 - (Number(rest) || 3))?.id ?? 0);
    },
  },

  ...PHONE,

  topic: {
    takes: 'CHAT | TOPIC',
    about: 'a topic is pinned and closed',
    act(client, words) {
      const [title = '', name] = words.split('|').map((part) => part.trim());
      const { chat } = findChat(client, title);
      const topic = chat.topics?.find(({ info }) => info.name === name);
      if (!topic) throw new Refusal(400, 'No such topic.');
      Object.assign(topic, { is_pinned: true, info: { ...topic.info, is_closed: true } });
      client.emit('updateForumTopicInfo', { info: topic.info });
      tellTopic(client, topicRecord(chat, topic));
    },
  },
  ordered: {
    takes: '',
    about: 'the mini app that a button opened has sent a message',
    act: (client) => client.emit('updateWebAppMessageSent', { web_app_launch_id: client.session.lastLaunch }),
  },
  title: {
    takes: 'CHAT | TEXT',
    about: 'the chat gets another title',
    act(client, words) {
      const [chat = '', title = ''] = words.split('|').map((part) => part.trim());
      const { record } = findChat(client, chat).chat;
      record.title = title;
      client.emit('updateChatTitle', { chat_id: record.id, title });
    },
  },
  away: { takes: 'CHAT', about: 'the person goes', act: (client, words) => setPresence(client, words, false) },
  back: { takes: 'CHAT', about: 'the person is there again', act: (client, words) => setPresence(client, words, true) },
  crowd: { takes: '5000', about: 'so many more chats', act: (client, words) => addChats(client, Number(words) || 1000) },

  accept: { takes: '', about: 'the newest pending secret chat is accepted', act: (client) => answerSecret(client, 'secretChatStateReady') },
  close: {
    takes: '',
    about: 'the newest open secret chat is ended by the other side',
    act: (client) => answerSecret(client, 'secretChatStateClosed'),
  },

  timer: {
    takes: 'CHAT 30',
    about: 'the other side lets messages disappear so many seconds after they were seen',
    act(client, words) {
      const { chat, rest } = findChat(client, words);
      tellTimer(client, chat, Number(rest) || 0, false);
    },
  },

  notice: {
    takes: 'TEXT',
    about: 'Telegram itself has to say something',
    act: (client, words) => client.emit('updateServiceNotification', { type: 'NOTICE', content: textContent(words) }),
  },
  doors: {
    takes: 'CHAT',
    about: 'who wants to join a group must ask from now on',
    act(client, words) {
      const { type } = findChat(client, words).chat.record;
      if (type['@type'] !== 'chatTypeSupergroup') throw new Error('Only a large group has doors.');
      const supergroup = client.world.supergroups.get(type.supergroup_id)!;
      supergroup.join_by_request = true;
      client.emit('updateSupergroup', { supergroup });
    },
  },

  call: {
    takes: '[CHAT] [video], answered, ended',
    about: 'a call; it is answered on the phone, or the caller hangs up',
    act(client, words) {
      const [last] = [...client.session.calls.keys()].slice(-1);
      if (words === 'answered') return endCall(client, last, 'callDiscardReasonEmpty', 60);
      if (words === 'ended') return endCall(client, last, 'callDiscardReasonMissed');
      const isVideo = /\bvideo$/.test(words);
      const caller = words.replace(/\s*video$/, '');
      const { type } = findChat(client, caller || 'Mira').chat.record;
      if (type['@type'] !== 'chatTypePrivate') throw new Error('Only a person calls.');
      return ring(client, type.user_id, isVideo);
    },
  },

  offline: {
    takes: '',
    about: 'no connection',
    act(client) {
      client.session.online = false;
      client.emit('updateConnectionState', { state: make('connectionStateWaitingForNetwork') });
    },
  },
  online: {
    takes: '',
    about: 'the connection is back, and what waited is sent',
    act(client) {
      client.session.online = true;
      if (client.world.leaving) return client.session.reached();
      client.emit('updateConnectionState', { state: make('connectionStateConnecting') });
      client.emit('updateConnectionState', { state: make('connectionStateReady') });
      resumeSending(client);
      resumeStories(client);
    },
  },
  logout: { takes: '', about: 'signed out from another device', act: (client) => void leave(client) },
  keep: { takes: '', about: 'remembers how everything is', act: takeSnapshot },
  restore: { takes: '', about: 'everything is as it was at /keep, once the page is loaded again', act: restoreSnapshot },
  crash: { takes: '', about: 'the process that runs Telegram dies', act: () => void process.kill(process.pid, 'SIGKILL') },

  fail: {
    takes: 'REQUEST [2] [400] [TEXT]',
    about: 'the next requests of this name fail',
    act(_, words) {
      const [, request = '', left = '1', code = '400', message = 'SIMULATED'] = /^(\w+)(?: (\d+))?(?: (\d+))?(?: (.+))?$/.exec(words) ?? [];
      addRule({ request, left: Number(left), refusal: { code: Number(code), message } });
    },
  },
  delay: {
    takes: 'REQUEST 500',
    about: 'the next request of this name waits so many milliseconds',
    act(_, words) {
      const [request = '', delay] = words.split(' ');
      addRule({ request, left: 1, delay: Number(delay) || 500 });
    },
  },
  hold: {
    takes: 'REQUEST',
    about: 'the next request of this name waits for /release',
    act: (_, request) => addRule({ request, left: 1, hold: true }),
  },
  release: { takes: '', about: 'lets waiting requests go on', act: () => `${release()} went on.` },
  early: {
    takes: '[off]',
    about: 'messages are sent before their request is answered',
    act(client, words) {
      client.session.early = words !== 'off';
    },
  },
  pages: {
    takes: '1',
    about: 'messages and topics come in pages of so many; 0 as the library likes',
    act(client, words) {
      client.session.pageSize = Number(words) || 0;
    },
  },
  log: { takes: '', about: 'every request since the last /log', act: () => JSON.stringify(takeLog()) },
};

const help = (): string =>
  Object.entries(COMMANDS)
    .map(([name, { takes, about }]) => `/${name} ${takes}`.trim().concat(` – ${about}`))
    .join('\n');

/** Runs a command line, such as "/say Mira Hello!", and returns its result. "/in 3 /say …" runs it after three seconds. */
export async function command(client: Client, line: string): Promise<string> {
  const [, wait, rest = line] = /^\/in (\d+(?:\.\d+)?) (.*)$/s.exec(line.trim()) ?? [];
  if (wait) {
    client.later(Number(wait) * 1000, () => void command(client, rest).catch(() => {}));
    return `In ${wait} s.`;
  }
  const [, name = '', words = ''] = /^\/(\w+)\s*(.*)$/s.exec(rest.trim()) ?? [];
  const known = COMMANDS[name];
  if (!known) return name && name !== 'help' && name !== 'start' ? `There is no /${name}. Write /help.` : help();
  const told = await known.act(client, words);
  if (client.isReady) tellUnread(client);
  return told ?? 'Done.';
}
