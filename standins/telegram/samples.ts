/*
 * A script of requests with the answers they should get, played from top to bottom by a single
 * signed-in client. State builds up on the way: a message is pinned before the pinned message is
 * asked for, a chat is joined before it is left, and the chat opened near the start is closed by
 * the last entry. An answer lists just the members worth comparing, and an empty one demands none
 * in particular. The ids below come from the demo account's own helpers and constants, so they
 * follow changes there.
 */
import type * as td from '../../mobile/src/tg-core/td';
import { TEA_ROUND } from './bots';
import { secretChatId, supergroupChatId } from './demo/chats';
import { idOf } from './demo/script';
import { FIRST_MESSAGE, SERVER_ID_STEP, text } from './world';

/**
 * Serves as user_id and as chat_id, because a private chat has the id of its user.
 */
const mira = idOf('mira');
/**
 * The order of the numbers must match the order of the names: walkers is 2, everything 5,
 * allotments 4. Requests about chats need the converted id, while getSupergroupFullInfo takes the
 * bare one, so 1_410_002 further down is the walkers' group again. The cast to a tuple is needed
 * because map() returns a plain array, whose elements may count as possibly undefined.
 */
const [walkers, everything, allotments, leeds, chess] = [2, 5, 4, 6, 8].map((at) => supergroupChatId(1_410_000 + at)) as [
  number,
  number,
  number,
  number,
  number,
];
/**
 * Message ids in requests are the server's number times SERVER_ID_STEP, which leaves room between
 * them for messages not sent yet. Links carry the bare number, which is why the t.me sample uses
 * FIRST_MESSAGE without the step. The same id is used in more than one chat, so each of those
 * needs a message with it.
 */
const first = FIRST_MESSAGE * SERVER_ID_STEP;
const emoji: td.ReactionType = { '@type': 'reactionTypeEmoji', emoji: '🔥' };
/**
 * Shared by the samples that load, pin and search. The archive is written out in the one sample
 * that moves a chat there.
 */
const main: td.ChatList = { '@type': 'chatListMain' };
/**
 * No options are set, so the messages are sent at once: begin() treats a missing scheduling_state
 * as not scheduled and a missing sending_id as 0.
 */
const options: td.messageSendOptions = { '@type': 'messageSendOptions' };

/**
 * Builds one pair for each request type and then, by indexing with all the names, joins the pairs
 * into a union. This ties every answer to its own request: getMe paired with { title: 'x' }
 * doesn't compile, whereas a plain pair of two unions would accept it. An expected error isn't
 * part of the results, so the sample with code 404 needs a cast.
 */
type Sample = {
  /**
   * Partial loosens only the top level of the answer. A nested record in it still has to be
   * complete for the compiler, so samples do best to compare simple members such as title or
   * total_count. The request itself is not loosened and needs all its required members.
   */
  readonly [K in td.Request['@type']]: readonly [request: Extract<td.Request, { '@type': K }>, answer: Partial<td.Results[K]>];
}[td.Request['@type']];

/** Sample requests of the client, with the demo account's answers. Keep the order: later requests build on earlier ones. */
export const SAMPLES: readonly Sample[] = [
  [{ '@type': 'getMe' }, { first_name: 'Marcus' }],
  [{ '@type': 'loadChats', chat_list: main, limit: 30 }, {}],
  [{ '@type': 'getChat', chat_id: mira }, { title: 'Mira Reed' }],
  [{ '@type': 'toggleChatIsPinned', chat_list: main, chat_id: walkers, is_pinned: true }, {}],
  [{ '@type': 'addChatToList', chat_id: walkers, chat_list: { '@type': 'chatListArchive' } }, {}],
  [{ '@type': 'getContacts' }, {}],
  [{ '@type': 'getUser', user_id: mira }, { first_name: 'Mira' }],
  [{ '@type': 'createPrivateChat', user_id: idOf('farah'), force: false }, { title: 'Farah Siddiqui' }],
  [{ '@type': 'openChat', chat_id: mira }, {}],
  [{ '@type': 'getChatHistory', chat_id: mira, from_message_id: 0, offset: 0, limit: 50, only_local: false }, {}],
  [{ '@type': 'viewMessages', chat_id: mira, message_ids: [first], source: null, force_read: false }, {}],
  [{ '@type': 'getMessageProperties', chat_id: mira, message_id: first }, { can_be_replied: true }],
  [{ '@type': 'getMessageAvailableReactions', chat_id: mira, message_id: first, row_size: 8 }, {}],
  [
    { '@type': 'addMessageReaction', chat_id: mira, message_id: first, reaction_type: emoji, is_big: false, update_recent_reactions: true },
    {},
  ],
  [{ '@type': 'pinChatMessage', chat_id: mira, message_id: first, disable_notification: true, only_for_self: false }, {}],
  [{ '@type': 'getChatPinnedMessage', chat_id: mira }, { id: first }],
  [{ '@type': 'parseMarkdown', text: text('**a** b') }, { text: 'a b' }],
  [
    {
      '@type': 'sendMessage',
      chat_id: mira,
      options,
      input_message_content: { '@type': 'inputMessageText', text: text('Hello'), clear_draft: true },
    },
    { is_outgoing: true },
  ],
  [
    {
      '@type': 'forwardMessages',
      chat_id: idOf('taras'),
      from_chat_id: mira,
      message_ids: [first],
      options,
      send_copy: false,
      remove_caption: false,
    },
    { total_count: 1 },
  ],
  [
    {
      '@type': 'setChatDraftMessage',
      chat_id: mira,
      draft_message: { '@type': 'draftMessage', date: 0, content: { '@type': 'draftMessageContentText', text: text('But') } },
    },
    {},
  ],
  [{ '@type': 'sendChatAction', chat_id: mira, action: { '@type': 'chatActionTyping' } }, {}],
  [{ '@type': 'searchMessages', chat_list: main, query: 'спідола', offset: '', limit: 20 }, { total_count: 1 }],
  [{ '@type': 'searchChatMessages', chat_id: mira, query: 'hedgehog', from_message_id: 0, offset: 0, limit: 20 }, { total_count: 1 }],
  [{ '@type': 'searchSecretMessages', chat_id: secretChatId(1), query: 'spirit', offset: '', limit: 20 }, { total_count: 2 }],
  [{ '@type': 'searchChats', query: 'mi', limit: 20 }, {}],
  [{ '@type': 'searchPublicChats', query: 'chess' }, { chat_ids: [chess] }],
  [{ '@type': 'searchCallMessages', offset: '', limit: 20, only_missed: true }, { total_count: 4 }],
  [
    {
      '@type': 'getForumTopics',
      chat_id: allotments,
      query: '',
      offset_date: 0,
      offset_message_id: 0,
      offset_forum_topic_id: 0,
      limit: 50,
    },
    { total_count: 120 },
  ],
  [
    { '@type': 'getForumTopicHistory', chat_id: allotments, forum_topic_id: 2, from_message_id: 0, offset: 0, limit: 10 },
    { total_count: 40 },
  ],
  [{ '@type': 'getMessageLinkInfo', url: `https://t.me/leeds_in_pictures/${FIRST_MESSAGE}` }, { chat_id: leeds }],
  [{ '@type': 'getInternalLinkType', link: 'https://t.me/tearound_bot/shop?startapp=x' }, { '@type': 'internalLinkTypeWebApp' }],
  [{ '@type': 'getChatSponsoredMessages', chat_id: leeds }, {}],
  [{ '@type': 'joinChat', chat_id: chess }, {}],
  [{ '@type': 'leaveChat', chat_id: chess }, {}],
  [{ '@type': 'getUserFullInfo', user_id: TEA_ROUND }, {}],
  [{ '@type': 'getSupergroupFullInfo', supergroup_id: 1_410_002 }, { member_count: 214 }],
  [{ '@type': 'getBasicGroupFullInfo', basic_group_id: 410_001 }, { creator_user_id: idOf('june') }],
  [{ '@type': 'getInlineQueryResults', bot_user_id: TEA_ROUND, chat_id: mira, query: 'biscuit', offset: '' }, { next_offset: '1' }],
  [{ '@type': 'openWebApp', chat_id: TEA_ROUND, bot_user_id: TEA_ROUND, url: '' }, {}],
  [{ '@type': 'getInstalledStickerSets', sticker_type: { '@type': 'stickerTypeRegular' } }, { total_count: 2 }],
  [{ '@type': 'getStickerSet', set_id: '9100000000000002' }, { title: 'On the hill' }],
  [{ '@type': 'getCustomEmojiStickers', custom_emoji_ids: ['5'] }, { stickers: [] }],
  [{ '@type': 'loadActiveStories', story_list: { '@type': 'storyListMain' } }, { code: 404 } as object],
  [{ '@type': 'getStory', story_poster_chat_id: mira, story_id: 1, only_local: false }, { id: 1 }],
  [{ '@type': 'openStory', story_poster_chat_id: mira, story_id: 1 }, {}],
  [{ '@type': 'createNewSecretChat', user_id: mira }, { title: 'Mira Reed' }],
  [{ '@type': 'setChatMessageAutoDeleteTime', chat_id: secretChatId(1), message_auto_delete_time: 60 }, {}],
  [{ '@type': 'getActiveSessions' }, {}],
  [{ '@type': 'checkChatUsername', chat_id: idOf('marcus'), username: 'taken' }, { '@type': 'checkChatUsernameResultUsernameOccupied' }],
  [{ '@type': 'getUserPrivacySettingRules', setting: { '@type': 'userPrivacySettingShowStatus' } }, {}],
  [{ '@type': 'getBlockedMessageSenders', block_list: { '@type': 'blockListMain' }, offset: 0, limit: 20 }, { total_count: 1 }],
  [{ '@type': 'getStorageStatisticsFast' }, {}],
  [
    { '@type': 'getMessageLink', chat_id: everything, message_id: first, media_timestamp: 0, for_album: false, in_message_thread: false },
    { is_public: false },
  ],
  [{ '@type': 'closeChat', chat_id: mira }, {}],
];
