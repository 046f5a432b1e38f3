import { formatDateTime } from '../core/labels';
import { isTextKey, t } from '../i18n';
import { durationText, money, periodText, stars, ton, tonCents } from './amounts';
import { isServiceContent, type ServiceType } from './content-kinds';
import type * as td from './td';

/** Returns a sender's name as the view shows it. Empty if the sender is unknown. */
export type SenderNames = (sender: td.MessageSender) => string;

/** Times are formatted only when the line is rendered, as the language may change before. */
export type ServiceValue = string | number | { date: number } | { duration: number } | { period: number };

/** An event in a chat: the text key of its sentence without "tg_svc_", and the parameters. */
export interface TgServiceLine {
  key: string;
  params: Readonly<Record<string, ServiceValue>>;
}

type Content<Type extends ServiceType> = Extract<td.MessageContent, { '@type': Type }>;
type Line = string | [key: string, params: Record<string, ServiceValue>];
interface Names {
  of: SenderNames;
  user(id: number): string;
  users(ids: readonly number[]): string;
}
type Writers = { [Type in ServiceType]: (content: Content<Type>, names: Names, message: td.message) => Line };

const list = (names: readonly string[]): string => names.filter(Boolean).join(', ');
const fullName = ({ first_name, last_name }: td.sharedUser): string => [first_name, last_name].filter(Boolean).join(' ');
const handle = (username: string): string => (username ? `@${username}` : '');
const giftTitle = ({ title, number }: td.upgradedGift): string => `${title} #${number}`;
const two = (part: number): string => String(part).padStart(2, '0');

const price = (asked: td.GiftResalePrice | td.SuggestedPostPrice | undefined): string => {
  if (!asked) return '';
  return 'star_count' in asked ? stars(asked.star_count) : tonCents(asked.gram_cent_count);
};

const isUser = (sender: td.MessageSender, id: number): boolean => sender['@type'] === 'messageSenderUser' && sender.user_id === id;

const WRITERS: Writers = {
  messageVideoChatScheduled: ({ start_date: date }) => ['video_chat_scheduled', { date: { date } }],
  messageVideoChatStarted: (_, __, { is_channel_post: post }) => (post ? 'live_stream_started' : 'video_chat_started'),
  messageVideoChatEnded: ({ duration }, _, { is_channel_post: post }) => [
    post ? 'live_stream_ended' : 'video_chat_ended',
    { duration: { duration } },
  ],
  messageInviteVideoChatParticipants: ({ user_ids }, { users }) => ['video_chat_invited', { users: users(user_ids) }],
  messagePollOptionAdded: ({ text }) => ['poll_option_added', { option: text.text }],
  messagePollOptionDeleted: ({ text }) => ['poll_option_deleted', { option: text.text }],
  messageBasicGroupChatCreate: ({ title }) => ['group_created', { title }],
  messageSupergroupChatCreate: ({ title }, _, { is_channel_post: post }) => [post ? 'channel_created' : 'group_created', { title }],
  messageChatChangeTitle: ({ title }, _, { is_channel_post: post }) => [post ? 'channel_title' : 'chat_title', { title }],
  messageChatChangePhoto: (_, __, { is_channel_post: post }) => (post ? 'channel_photo' : 'chat_photo'),
  messageChatDeletePhoto: (_, __, { is_channel_post: post }) => (post ? 'channel_photo_removed' : 'chat_photo_removed'),
  messageChatOwnerLeft: ({ new_owner_user_id: id }, { user }) => (id === 0 ? 'owner_left_alone' : ['owner_left', { user: user(id) }]),
  messageChatOwnerChanged: ({ new_owner_user_id: id }, { user }) => ['owner_changed', { user: user(id) }],
  messageChatHasProtectedContentToggled: ({ new_has_protected_content: on }) => (on ? 'protected_on' : 'protected_off'),
  messageChatHasProtectedContentDisableRequested: ({ is_expired }) => (is_expired ? 'protected_request_expired' : 'protected_request'),
  messageChatAddMembers: ({ member_user_ids: ids }, { users }, { sender_id }) =>
    ids.length === 1 && isUser(sender_id, ids[0]!) ? 'joined' : ['added', { users: users(ids) }],
  messageChatJoinByLink: () => 'joined_link',
  messageChatJoinByRequest: () => 'joined_request',
  messageChatJoinFromCommunity: () => 'joined',
  messageChatDeleteMember: ({ user_id: id }, { user }, { sender_id }) => (isUser(sender_id, id) ? 'left' : ['removed', { user: user(id) }]),
  messageChatAddedToCommunity: () => 'community_added',
  messageChatRemovedFromCommunity: () => 'community_removed',
  messageChatUpgradeTo: () => 'upgraded_to',
  messageChatUpgradeFrom: ({ title }) => ['upgraded_from', { title }],
  messagePinMessage: () => 'pinned',
  messageScreenshotTaken: () => 'screenshot',
  messageChatSetBackground: () => 'background',
  messageChatSetTheme: ({ theme }) => (theme ? 'theme' : 'theme_off'),
  messageChatSetMessageAutoDeleteTime: ({ message_auto_delete_time: period }) =>
    period > 0 ? ['autodelete', { period: { period } }] : 'autodelete_off',
  messageChatBoost: ({ boost_count: count }) => ['boost', { count }],
  messageForumTopicCreated: ({ name }) => ['topic_created', { name }],
  messageForumTopicEdited: ({ name }) => (name ? ['topic_renamed', { name }] : 'topic_edited'),
  messageForumTopicIsClosedToggled: ({ is_closed }) => (is_closed ? 'topic_closed' : 'topic_reopened'),
  messageForumTopicIsHiddenToggled: ({ is_hidden }) => (is_hidden ? 'topic_hidden' : 'topic_unhidden'),
  messageSuggestProfilePhoto: () => 'suggest_photo',
  messageSuggestBirthdate: ({ birthdate: { day, month, year } }) => [
    'suggest_birthdate',
    { birthdate: [two(day), two(month), ...(year ? [year] : [])].join('.') },
  ],
  messageCustomServiceAction: ({ text }) => ['custom', { text }],
  messageGameScore: ({ score }) => ['game_score', { score }],
  messageManagedBotCreated: ({ bot_user_id }, { user }) => ['managed_bot', { bot: user(bot_user_id) }],
  messagePaymentSuccessful: ({ currency, total_amount, invoice_name: title }) => {
    const amount = money(currency, total_amount);
    return title ? ['payment_sent_for', { amount, title }] : ['payment_sent', { amount }];
  },
  messagePaymentSuccessfulBot: ({ currency, total_amount }) => ['payment_received', { amount: money(currency, total_amount) }],
  messagePaymentRefunded: ({ currency, total_amount, owner_id }, { of }) => [
    'payment_refunded',
    { amount: money(currency, total_amount), user: of(owner_id) },
  ],
  messageGiftedPremium: ({ gifter_user_id, month_count, day_count }, { user }) =>
    month_count > 0
      ? ['gifted_premium', { user: user(gifter_user_id), count: month_count }]
      : ['gifted_premium_days', { user: user(gifter_user_id), count: day_count }],
  messageGiveawayCreated: ({ star_count: count }) =>
    count > 0 ? ['giveaway_created_stars', { amount: stars(count) }] : 'giveaway_created',
  messageGiveawayCompleted: ({ winner_count: count }) => ['giveaway_completed', { count }],
  messageGiftedStars: ({ gifter_user_id, star_count }, { user }) => [
    'gifted_stars',
    { user: user(gifter_user_id), amount: stars(star_count) },
  ],
  messageGiftedGrams: ({ gifter_user_id, gram_amount }, { user }) => [
    'gifted_ton',
    { user: user(gifter_user_id), amount: ton(gram_amount) },
  ],
  messageGiveawayPrizeStars: ({ star_count, boosted_chat_id: chat_id }, { of }) => [
    'giveaway_prize_stars',
    { amount: stars(star_count), chat: of({ '@type': 'messageSenderChat', chat_id }) },
  ],
  messageGift: ({ gift, sender_id }, { of }) => {
    const amount = stars(gift.star_count);
    return sender_id ? ['gift', { user: of(sender_id), amount }] : ['gift_anonymous', { amount }];
  },
  messageUpgradedGift: ({ gift }) => ['gift_unique', { title: giftTitle(gift) }],
  messageRefundedUpgradedGift: () => 'gift_refunded',
  messageUpgradedGiftPurchaseOffer: ({ gift, price: asked }) => ['gift_offer', { title: giftTitle(gift), amount: price(asked) }],
  messageUpgradedGiftPurchaseOfferRejected: ({ gift, was_expired }) => [
    was_expired ? 'gift_offer_expired' : 'gift_offer_rejected',
    { title: giftTitle(gift) },
  ],
  messagePaidMessagesRefunded: ({ star_count, message_count: count }) => ['paid_messages_refunded', { amount: stars(star_count), count }],
  messagePaidMessagePriceChanged: ({ paid_message_star_count: count }) =>
    count > 0 ? ['paid_message_price', { amount: stars(count) }] : 'paid_message_free',
  messageDirectMessagePriceChanged: ({ is_enabled, paid_message_star_count: count }) => {
    if (!is_enabled) return 'direct_off';
    return count > 0 ? ['direct_price', { amount: stars(count) }] : 'direct_free';
  },
  messageChecklistTasksDone: ({ marked_as_done_task_ids: done, marked_as_not_done_task_ids: undone }) =>
    done.length > 0 ? ['tasks_done', { count: done.length }] : ['tasks_undone', { count: undone.length }],
  messageChecklistTasksAdded: ({ tasks }) => ['tasks_added', { count: tasks.length }],
  messageSuggestedPostApprovalFailed: ({ price: asked }) => ['suggested_failed', { amount: price(asked) }],
  messageSuggestedPostApproved: ({ send_date: date }) => ['suggested_approved', { date: { date } }],
  messageSuggestedPostDeclined: ({ comment }) => (comment ? ['suggested_declined_comment', { comment }] : 'suggested_declined'),
  messageSuggestedPostPaid: ({ star_amount: { star_count: count }, gram_amount }) => [
    'suggested_paid',
    { amount: count > 0 ? stars(count) : ton(gram_amount) },
  ],
  messageSuggestedPostRefunded: ({ reason }) =>
    reason['@type'] === 'suggestedPostRefundReasonPostDeleted' ? 'suggested_refunded_deleted' : 'suggested_refunded',
  messageContactRegistered: () => 'contact_joined',
  messageUsersShared: ({ users }) => ['users_shared', { users: list(users.map((user) => fullName(user) || handle(user.username))) }],
  messageChatShared: ({ chat }) => ['chat_shared', { title: chat.title || handle(chat.username) }],
  messageBotWriteAccessAllowed: ({ reason }) =>
    reason['@type'] === 'botWriteAccessAllowReasonConnectedWebsite' ? ['bot_allowed_site', { domain: reason.domain_name }] : 'bot_allowed',
  messageWebAppDataSent: ({ button_text: button }) => ['webapp_sent', { button }],
  messageWebAppDataReceived: ({ button_text: button }) => ['webapp_received', { button }],
  messagePassportDataSent: () => 'passport_sent',
  messagePassportDataReceived: () => 'passport_received',
  messageProximityAlertTriggered: ({ traveler_id, watcher_id, distance }, { of }) => [
    'proximity',
    { traveler: of(traveler_id), watcher: of(watcher_id), distance },
  ],
};

/** Returns the event that a service message reports, or null for any other message. */
export function serviceLine(message: td.message, of: SenderNames): TgServiceLine | null {
  const { content } = message;
  if (!isServiceContent(content['@type'])) return null;
  const user = (id: number) => of({ '@type': 'messageSenderUser', user_id: id });
  const names: Names = { of, user, users: (ids) => list(ids.map(user)) };
  const write = WRITERS[content['@type']] as (content: td.MessageContent, names: Names, message: td.message) => Line;
  const line = write(content, names, message);
  const [key, params] = typeof line === 'string' ? [line, {}] : line;
  return { key, params: { actor: of(message.sender_id), ...params } };
}

function inWords(value: ServiceValue): string | number {
  if (typeof value !== 'object') return value;
  if ('date' in value) return formatDateTime(value.date);
  return 'duration' in value ? durationText(value.duration) : periodText(value.period);
}

/** Returns the event as a sentence. Without a sender's name the sentence begins with the word after it. */
export function serviceText(line: TgServiceLine | null | undefined): string {
  const key = `tg_svc_${line?.key}`;
  if (!line || !isTextKey(key)) return t('tg_preview_service');
  const params = Object.fromEntries(Object.entries(line.params).map(([name, value]) => [name, inWords(value)]));
  const sentence = t(key, params)
    .replace(/\s+/g, ' ')
    .replace(/^[ ,;:]+/, '')
    .trim();
  const [first = ''] = sentence;
  return first.toUpperCase() + sentence.slice(first.length);
}
