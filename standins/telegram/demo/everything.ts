/*
 * Builds sample messages covering each kind of Telegram message content and appends them to a
 * chat. One function makes a table from content type to examples, and a mapped type makes the
 * compiler insist on a key for each type. The exported function flattens that table in the order
 * of `CONTENT_TYPES`, then gives each entry a sender, a date and either channel post or personal
 * form. Who sends it depends on the content's type name and, for joins and departures, on the
 * people named inside it. The world is handed to the builders of photos, stickers, polls and
 * files, so the table is made afresh for each call.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import {
  animationOf,
  audioOf,
  documentOf,
  photoContent,
  photoOf,
  photoSource,
  pollOf,
  roundContent,
  textContent,
  videoOf,
  voiceContent,
} from '../contents';
import { typed } from '../markdown';
import { miniature } from '../media';
import { CONTENT_TYPES, make } from '../records';
import { stickerNamed, withCustomEmoji } from '../stickers';
import { type Chat, type World, fromChat, fromUser, nextMessageId, nextNumber, text } from '../world';
import { canalWalk } from './rich';
import { idOf } from './script';

type Content<K extends td.MessageContent['@type']> = Extract<td.MessageContent, { '@type': K }>;
/** Examples of every kind of message content. Its type makes the compiler report any that is missing. */
type Everything = { readonly [K in td.MessageContent['@type']]: readonly Content<K>[] };

/**
 * One day in seconds, the unit of `now` and of the dates here. `now + 3 * DAY` is thus 259,200
 * seconds ahead.
 */
const DAY = 86_400;

/**
 * Returns the whole table of examples. The return type catches a missing key but accepts an empty
 * list, so a type with no examples would compile and simply add no message. The order of keys in
 * the table has no effect on the chat, because the caller reads it through `CONTENT_TYPES`.
 */
function everything(world: World, chat_id: number, now: number): Everything {
  // The cast turns the mapped array into a tuple of six, so that each name is a plain number and
  // not possibly undefined. Nothing checks it against the list of keys: the keys, the tuple and
  // the names on the left must keep the same order and length, or an id lands on the wrong person.
  const [me, mira, ned, june, taras, gwen] = ['marcus', 'mira', 'ned', 'june', 'taras', 'gwen'].map(idOf) as [
    number,
    number,
    number,
    number,
    number,
    number,
  ];
  // Binds the world once, so that the table below can ask for a sticker by its name alone.
  const sticker = (name: string) => stickerNamed(world, name);
  // Makes a chat photo out of an ordinary one, for the contents that change or suggest a profile
  // picture. The scene's type is read from the parameters of `photoOf`, so new scenes there are
  // accepted here with no edit.
  const chatPhoto = (scene: Parameters<typeof photoOf>[1], seed: number) => {
    // Only the sizes and the tiny preview are carried over. The other fields of the photo are
    // dropped, as `chatPhoto` is a different type with an id of its own.
    const { sizes, minithumbnail } = photoOf(world, scene, seed);
    // The id is turned into a string because TDLib's JSON carries 64-bit integers as strings. If
    // there is no preview, the spread adds nothing, so the key is absent and not present with the
    // value undefined.
    return make('chatPhoto', { id: String(nextNumber(world)), sizes, ...(minithumbnail && { minithumbnail }) });
  };
  // Makes one checklist item. The person and the completion date are added together or not at all,
  // so an item can't be half done. For instance, `task(1, 'Book the minibus', ned)` is completed
  // by Ned an hour before `now`, while `task(4, 'Flapjacks (80)')` has neither field and is still
  // open.
  const task = (id: number, words: string, by?: number) =>
    make('checklistTask', { id, text: text(words), ...(by && { completed_by: fromUser(by), completion_date: now - 3600 }) });
  // The order and ids matter to three kinds of content. The checklist shows all of them, the
  // "tasks added" example takes `slice(2)`, which is tasks 3 and 4, and the "tasks done" examples
  // name ids 1 and 2, the ones completed here. Renumber or reorder the tasks and those messages no
  // longer agree with the list.
  const tasks = [
    task(1, 'Book the minibus', ned),
    task(2, 'Count the boots', mira),
    task(3, 'Ask the weather to behave'),
    task(4, 'Flapjacks (80)'),
  ];
  // Used by both `messageGift` examples and by the refunded one, so that they speak of the same
  // gift. It sells for 20 stars, less than the 25 it costs.
  const gift = make('gift', { id: '7001', sticker: sticker('cup'), star_count: 25, default_sell_star_count: 20 });
  // Parts per thousand, so 12 means 1.2 percent. The model, the symbol and the backdrop of the
  // upgraded gift all take this same rarity.
  const rarity = make('upgradedGiftAttributeRarityPerMille', { per_mille: 12 });
  // The collectible used by the upgraded gift message, the purchase offer and the rejected offer.
  // Its number is repeated at the end of its `name`, so change both together. The counts stay in
  // order too: number 1871 is within the 4000 upgraded so far, which is within the limit of 5000.
  // Colours are packed as 0xRRGGBB: the centre, 0xd9a06b, is red 217, green 160, blue 107.
  const upgraded = make('upgradedGift', {
    id: '7002',
    title: 'Brass Kettle',
    name: 'BrassKettle-1871',
    number: 1871,
    total_upgraded_count: 4000,
    max_upgraded_count: 5000,
    owner_id: fromUser(me),
    model: make('upgradedGiftModel', { name: 'Whistling', sticker: sticker('cup'), rarity }),
    symbol: make('upgradedGiftSymbol', { name: 'Steam', sticker: sticker('rain'), rarity }),
    backdrop: make('upgradedGiftBackdrop', {
      id: 3,
      name: 'Copper',
      colors: make('upgradedGiftBackdropColors', {
        center_color: 0xd9a06b,
        edge_color: 0x8a5a34,
        symbol_color: 0x6b3f24,
        text_color: 0xfff7e8,
      }),
      rarity,
    }),
  });
  // Wraps a star count as the price of a suggested post. The approved example and the failed one
  // both ask 100, the same sum that the paid example reports in stars.
  const stars = (star_count: number) => make('suggestedPostPriceStar', { star_count });
  // What a buyer sees before paying: a size and a tiny preview, with no photo or video to open.
  // The first `messagePaidMedia` example uses it, and the second holds real media, as after the
  // purchase.
  const locked = { width: 720, height: 480, minithumbnail: make('minithumbnail', miniature(photoSource('cat', 44, 36))) };
  const invoice = {
    product_info: make('productInfo', {
      title: 'One proper teapot',
      description: text('Holds six cups, or one serious conversation.'),
      photo: photoOf(world, 'lunch', 41),
    }),
    currency: 'GBP',
    total_amount: 2450,
    start_parameter: 'teapot',
  };
  const giveaway = make('giveawayParameters', {
    boosted_chat_id: chat_id,
    winners_selection_date: now + 3 * DAY,
    has_public_winners: true,
    country_codes: ['GB', 'UA'],
    prize_description: 'and a hand-knitted hat',
  });
  // Wraps a single sticker as the resting state of a die. The sticker isn't worked out from the
  // value: each example names a fitting one by hand, such as `party` for a 6 and `sad` for a lost
  // stake with a 1. A new example has to choose both.
  const dice = (name: string) => make('diceStickersRegular', { sticker: sticker(name) });
  // Needed once, for the background message, where it sits four levels deep: this fill goes in a
  // fill type, that in a background, and that in a chat background. Naming it here keeps that
  // entry readable.
  const fill = make('backgroundFillGradient', { top_color: 0x7fb3d5, bottom_color: 0xf6e3bf, rotation_angle: 45 });
  // The same point serves the plain location, the venue and both live locations. Of the live ones,
  // the first has 900 seconds left of its 3600, so it has run for 45 minutes. The second leaves
  // `expires_in` out, to show one that is no longer being updated.
  const place = make('location', { latitude: 53.9286, longitude: -1.8086 });

  // A key has several examples where the same type reads differently depending on its fields. The
  // calls, for instance, are one that ended after 754 seconds (12 minutes 34), a missed video call
  // and a declined one. An optional flag that is left out stands for its off state, as in the
  // pairs for closing and reopening a topic. The length of `member_user_ids` has a further effect,
  // because `actorOf` treats a list of one as somebody joining alone.
  return {
    messageAnimatedEmoji: [
      make('messageAnimatedEmoji', {
        emoji: '❤️',
        animated_emoji: make('animatedEmoji', { sticker: sticker('heart'), sticker_width: 512, sticker_height: 512 }),
      }),
    ],
    messageAnimation: [make('messageAnimation', { animation: animationOf(world, 'cat'), caption: text('Hello from the windowsill') })],
    messageAudio: [make('messageAudio', { audio: audioOf(world), caption: text('For the long hill') })],
    messageBasicGroupChatCreate: [make('messageBasicGroupChatCreate', { title: 'Reeds and roots', member_user_ids: [me, mira, ned] })],
    messageBotWriteAccessAllowed: [
      make('messageBotWriteAccessAllowed', { reason: make('botWriteAccessAllowReasonConnectedWebsite', { domain_name: 'tea.example' }) }),
      make('messageBotWriteAccessAllowed', { reason: make('botWriteAccessAllowReasonAcceptedRequest') }),
    ],
    messageCall: [
      make('messageCall', { discard_reason: make('callDiscardReasonHungUp'), duration: 754 }),
      make('messageCall', { discard_reason: make('callDiscardReasonMissed'), is_video: true }),
      make('messageCall', { discard_reason: make('callDiscardReasonDeclined') }),
    ],
    messageChatAddMembers: [
      make('messageChatAddMembers', { member_user_ids: [gwen, taras] }),
      make('messageChatAddMembers', { member_user_ids: [mira] }),
    ],
    messageChatAddedToCommunity: [make('messageChatAddedToCommunity', { community_id: 12 })],
    messageChatBoost: [make('messageChatBoost', { boost_count: 3 })],
    messageChatChangePhoto: [make('messageChatChangePhoto', { photo: chatPhoto('hills', 42) })],
    messageChatChangeTitle: [make('messageChatChangeTitle', { title: 'One of everything' })],
    messageChatDeleteMember: [make('messageChatDeleteMember', { user_id: ned }), make('messageChatDeleteMember', { user_id: mira })],
    messageChatDeletePhoto: [make('messageChatDeletePhoto')],
    messageChatHasProtectedContentDisableRequested: [make('messageChatHasProtectedContentDisableRequested')],
    messageChatHasProtectedContentToggled: [make('messageChatHasProtectedContentToggled', { new_has_protected_content: true })],
    messageChatJoinByLink: [make('messageChatJoinByLink')],
    messageChatJoinByRequest: [make('messageChatJoinByRequest')],
    messageChatJoinFromCommunity: [make('messageChatJoinFromCommunity', { community_id: 12 })],
    messageChatOwnerChanged: [make('messageChatOwnerChanged', { new_owner_user_id: gwen })],
    messageChatOwnerLeft: [make('messageChatOwnerLeft', { new_owner_user_id: gwen }), make('messageChatOwnerLeft')],
    messageChatRemovedFromCommunity: [make('messageChatRemovedFromCommunity')],
    messageChatSetBackground: [
      make('messageChatSetBackground', {
        background: make('chatBackground', { background: make('background', { id: '61', type: make('backgroundTypeFill', { fill }) }) }),
      }),
    ],
    messageChatSetMessageAutoDeleteTime: [
      make('messageChatSetMessageAutoDeleteTime', { message_auto_delete_time: 7 * DAY }),
      make('messageChatSetMessageAutoDeleteTime'),
    ],
    messageChatSetTheme: [make('messageChatSetTheme', { theme: make('chatThemeEmoji', { name: '🍂' }) })],
    messageChatShared: [
      make('messageChatShared', { chat: make('sharedChat', { chat_id, title: 'Hill walkers', username: 'hillwalkers_leeds' }) }),
    ],
    messageChatUpgradeFrom: [make('messageChatUpgradeFrom', { title: 'Three people and a map', basic_group_id: 410_009 })],
    messageChatUpgradeTo: [make('messageChatUpgradeTo', { supergroup_id: 1_410_002 })],
    messageChecklist: [
      make('messageChecklist', {
        list: make('checklist', { title: text('Eighty people, one moor'), tasks, others_can_mark_tasks_as_done: true }),
      }),
    ],
    messageChecklistTasksAdded: [make('messageChecklistTasksAdded', { tasks: tasks.slice(2) })],
    messageChecklistTasksDone: [
      make('messageChecklistTasksDone', { marked_as_done_task_ids: [1, 2] }),
      make('messageChecklistTasksDone', { marked_as_not_done_task_ids: [1] }),
    ],
    messageContact: [
      make('messageContact', {
        contact: make('contact', { first_name: 'Gwen', last_name: 'Hartley', phone_number: '447700900106', user_id: gwen }),
      }),
    ],
    messageContactRegistered: [make('messageContactRegistered')],
    messageCustomServiceAction: [make('messageCustomServiceAction', { text: 'The kettle has boiled' })],
    messageDice: [
      make('messageDice', { emoji: '🎲', value: 5, final_state: dice('happy') }),
      make('messageDice', { emoji: '🎯', value: 6, final_state: dice('party') }),
    ],
    messageDirectMessagePriceChanged: [
      make('messageDirectMessagePriceChanged', { is_enabled: true, paid_message_star_count: 10 }),
      make('messageDirectMessagePriceChanged', { is_enabled: true }),
      make('messageDirectMessagePriceChanged'),
    ],
    messageDocument: [
      make('messageDocument', { document: documentOf(world, 'Quarter in one page.pdf'), caption: text('One page, as promised') }),
    ],
    messageExpiredPhoto: [make('messageExpiredPhoto')],
    messageExpiredVideo: [make('messageExpiredVideo')],
    messageExpiredVideoNote: [make('messageExpiredVideoNote')],
    messageExpiredVoiceNote: [make('messageExpiredVoiceNote')],
    messageForumTopicCreated: [make('messageForumTopicCreated', { name: 'Slugs', icon: make('forumTopicIcon', { color: 0x6fb9f0 }) })],
    messageForumTopicEdited: [
      make('messageForumTopicEdited', { name: 'Slugs, again' }),
      make('messageForumTopicEdited', { edit_icon_custom_emoji_id: true }),
    ],
    messageForumTopicIsClosedToggled: [
      make('messageForumTopicIsClosedToggled', { is_closed: true }),
      make('messageForumTopicIsClosedToggled'),
    ],
    messageForumTopicIsHiddenToggled: [
      make('messageForumTopicIsHiddenToggled', { is_hidden: true }),
      make('messageForumTopicIsHiddenToggled'),
    ],
    messageGame: [
      make('messageGame', {
        game: make('game', {
          id: '71',
          short_name: 'stiles',
          title: 'Stile or Wall?',
          description: 'Twenty pictures, one bruise. Decide quickly.',
          photo: photoOf(world, 'hills', 43),
        }),
      }),
    ],
    messageGameScore: [make('messageGameScore', { game_id: '71', score: 17 })],
    messageGift: [
      make('messageGift', { gift, sender_id: fromUser(mira), receiver_id: fromUser(me), text: text('For the shed. You know why.') }),
      make('messageGift', { gift, receiver_id: fromUser(me), is_private: true }),
    ],
    messageGiftedGrams: [
      make('messageGiftedGrams', { gifter_user_id: ned, receiver_user_id: me, gram_amount: 1_500_000_000, sticker: sticker('cairn') }),
    ],
    messageGiftedPremium: [
      make('messageGiftedPremium', {
        gifter_user_id: mira,
        receiver_user_id: me,
        month_count: 3,
        currency: 'GBP',
        amount: 1199,
        sticker: sticker('party'),
      }),
    ],
    messageGiftedStars: [
      make('messageGiftedStars', { gifter_user_id: taras, receiver_user_id: me, star_count: 100, sticker: sticker('sun') }),
    ],
    messageGiveaway: [
      make('messageGiveaway', {
        parameters: giveaway,
        winner_count: 5,
        prize: make('giveawayPrizePremium', { month_count: 3 }),
        sticker: sticker('party'),
      }),
      make('messageGiveaway', {
        parameters: { ...giveaway, only_new_members: true },
        winner_count: 10,
        prize: make('giveawayPrizeStars', { star_count: 500 }),
      }),
    ],
    messageGiveawayCompleted: [make('messageGiveawayCompleted', { winner_count: 5 })],
    messageGiveawayCreated: [make('messageGiveawayCreated', { star_count: 500 }), make('messageGiveawayCreated')],
    messageGiveawayPrizeStars: [make('messageGiveawayPrizeStars', { star_count: 50, boosted_chat_id: chat_id })],
    messageGiveawayWinners: [
      make('messageGiveawayWinners', {
        boosted_chat_id: chat_id,
        actual_winners_selection_date: now - DAY,
        prize: make('giveawayPrizePremium', { month_count: 3 }),
        winner_count: 3,
        winner_user_ids: [ned, june, taras],
        unclaimed_prize_count: 1,
      }),
      make('messageGiveawayWinners', {
        boosted_chat_id: chat_id,
        actual_winners_selection_date: now - 9 * DAY,
        prize: make('giveawayPrizeStars', { star_count: 500 }),
        winner_count: 10,
        was_refunded: true,
      }),
    ],
    messageGroupCall: [
      make('messageGroupCall', { is_active: true, is_video: true, other_participant_ids: [fromUser(mira), fromUser(ned)] }),
      make('messageGroupCall', { duration: 2712 }),
      make('messageGroupCall', { was_missed: true }),
    ],
    messageInviteVideoChatParticipants: [make('messageInviteVideoChatParticipants', { user_ids: [mira, june] })],
    messageInvoice: [make('messageInvoice', invoice), make('messageInvoice', { ...invoice, receipt_message_id: 1, is_test: true })],
    messageLiveLocation: [
      make('messageLiveLocation', {
        location: make('liveLocation', { location: place, live_period: 3600, heading: 210 }),
        expires_in: 900,
      }),
      make('messageLiveLocation', { location: make('liveLocation', { location: place, live_period: 3600 }) }),
    ],
    messageLocation: [make('messageLocation', { location: place })],
    messageManagedBotCreated: [make('messageManagedBotCreated', { bot_user_id: idOf('switchboard') })],
    messagePaidMedia: [
      make('messagePaidMedia', { star_count: 50, media: [make('paidMediaPreview', locked)], caption: text('Where the path really goes') }),
      make('messagePaidMedia', {
        star_count: 50,
        media: [make('paidMediaPhoto', { photo: photoOf(world, 'hills', 45) }), make('paidMediaVideo', { video: videoOf(world) })],
        caption: text('Bought: now you know'),
      }),
    ],
    messagePaidMessagePriceChanged: [
      make('messagePaidMessagePriceChanged', { paid_message_star_count: 5 }),
      make('messagePaidMessagePriceChanged'),
    ],
    messagePaidMessagesRefunded: [make('messagePaidMessagesRefunded', { message_count: 2, star_count: 10 })],
    messagePassportDataReceived: [make('messagePassportDataReceived')],
    messagePassportDataSent: [make('messagePassportDataSent', { types: [make('passportElementTypeEmailAddress')] })],
    messagePaymentRefunded: [make('messagePaymentRefunded', { owner_id: fromUser(mira), currency: 'GBP', total_amount: 2450 })],
    messagePaymentSuccessful: [
      make('messagePaymentSuccessful', { currency: 'GBP', total_amount: 2450, invoice_name: 'teapot' }),
      make('messagePaymentSuccessful', { currency: 'XTR', total_amount: 25 }),
    ],
    messagePaymentSuccessfulBot: [make('messagePaymentSuccessfulBot', { currency: 'JPY', total_amount: 1500 })],
    messagePhoto: [
      photoContent(world, 'harbour', 46, 'The first warm evening'),
      photoContent(world, 'cat', 47, 'A spoiler, though you can guess', { has_spoiler: true }),
    ],
    messagePinMessage: [make('messagePinMessage')],
    messagePoll: [
      make('messagePoll', {
        poll: pollOf(world, 'Which way round the tarn?', ['With the sun', 'Against it', 'Straight through'], [14, 6, 2]),
      }),
      make('messagePoll', {
        poll: pollOf(world, 'How many stiles were there on Saturday?', ['Nine', 'Eleven', 'It felt like forty'], [3, 12, 9], {
          is_closed: true,
          type: make('pollTypeQuiz', { correct_option_ids: [1], explanation: text('Eleven, and one that turned out to be a sheep.') }),
        }),
      }),
    ],
    messagePollOptionAdded: [make('messagePollOptionAdded', { text: text('By boat') })],
    messagePollOptionDeleted: [make('messagePollOptionDeleted', { text: text('By balloon') })],
    messagePremiumGiftCode: [
      make('messagePremiumGiftCode', {
        creator_id: fromUser(ned),
        text: text('Happy birthday, old man'),
        month_count: 3,
        code: 'TEA-4T-FOUR',
        sticker: sticker('party'),
      }),
      make('messagePremiumGiftCode', { is_from_giveaway: true, is_unclaimed: true, day_count: 7, code: 'HAT-TRICK' }),
    ],
    messageProximityAlertTriggered: [
      make('messageProximityAlertTriggered', { traveler_id: fromUser(ned), watcher_id: fromUser(me), distance: 120 }),
    ],
    messageRefundedUpgradedGift: [make('messageRefundedUpgradedGift', { gift, sender_id: fromUser(mira), receiver_id: fromUser(me) })],
    messageRichMessage: [make('messageRichMessage', { message: make('richMessage', { blocks: canalWalk(world) }) })],
    messageScreenshotTaken: [make('messageScreenshotTaken')],
    messageStakeDice: [
      make('messageStakeDice', { value: 6, stake_gram_amount: 500_000_000, prize_gram_amount: 1_000_000_000, final_state: dice('party') }),
      make('messageStakeDice', { value: 1, stake_gram_amount: 500_000_000, final_state: dice('sad') }),
    ],
    messageSticker: [
      make('messageSticker', { sticker: sticker('boot') }),
      ...['kettle', 'robin'].map((name) => make('messageSticker', { sticker: sticker(name) })),
    ],
    messageStory: [make('messageStory', { story_poster_chat_id: mira, story_id: 1 })],
    messageSuggestBirthdate: [make('messageSuggestBirthdate', { birthdate: make('birthdate', { day: 5, month: 3, year: 1988 }) })],
    messageSuggestProfilePhoto: [make('messageSuggestProfilePhoto', { photo: chatPhoto('cat', 48) })],
    messageSuggestedPostApprovalFailed: [make('messageSuggestedPostApprovalFailed', { price: stars(100) })],
    messageSuggestedPostApproved: [make('messageSuggestedPostApproved', { price: stars(100), send_date: now + DAY })],
    messageSuggestedPostDeclined: [
      make('messageSuggestedPostDeclined', { comment: 'Lovely, but upside down' }),
      make('messageSuggestedPostDeclined'),
    ],
    messageSuggestedPostPaid: [
      make('messageSuggestedPostPaid', { star_amount: make('starAmount', { star_count: 100 }) }),
      make('messageSuggestedPostPaid', { gram_amount: 2_000_000_000 }),
    ],
    messageSuggestedPostRefunded: [make('messageSuggestedPostRefunded', { reason: make('suggestedPostRefundReasonPostDeleted') })],
    messageSupergroupChatCreate: [make('messageSupergroupChatCreate', { title: 'One of everything' })],
    messageText: [
      make('messageText', { text: withCustomEmoji(world, 'First tea ☕, then weather ☀️, then boots 🥾. In that order, with ❤️.') }),
      textContent(
        '**Bold**, __italic__, ~~struck out~~, `code` and a ||spoiler||, with [a link that has a name](https://weekends.example/), https://maps.example, @mirareed, #slowsundays, /start, walks@weekends.example and +44 7700 900123.\n```js\nconst tea = boil(kettle);\n```',
      ),
      textContent('Two hours, one viaduct: https://weekends.example/ribblehead', {
        link_preview: make('linkPreview', {
          url: 'https://weekends.example/ribblehead',
          display_url: 'weekends.example/ribblehead',
          site_name: 'Weekends by Rail',
          title: 'The slow train to Ribblehead',
          description: text('What to see from which side, and where the sandwiches are.'),
          type: make('linkPreviewTypeArticle', { photo: photoOf(world, 'hills', 5) }),
        }),
      }),
    ],
    messageUnsupported: [make('messageUnsupported')],
    messageUpgradedGift: [make('messageUpgradedGift', { gift: upgraded, sender_id: fromUser(mira), receiver_id: fromUser(me) })],
    messageUpgradedGiftPurchaseOffer: [
      make('messageUpgradedGiftPurchaseOffer', {
        gift: upgraded,
        price: make('giftResalePriceStar', { star_count: 900 }),
        expiration_date: now + DAY,
      }),
    ],
    messageUpgradedGiftPurchaseOfferRejected: [
      make('messageUpgradedGiftPurchaseOfferRejected', { gift: upgraded, price: make('giftResalePriceGram', { gram_cent_count: 350 }) }),
    ],
    messageUsersShared: [
      make('messageUsersShared', {
        users: [
          make('sharedUser', { user_id: gwen, first_name: 'Gwen', last_name: 'Hartley' }),
          make('sharedUser', { user_id: 1, username: 'hanna_koval' }),
        ],
      }),
    ],
    messageVenue: [
      make('messageVenue', {
        venue: make('venue', { location: place, title: 'Cow and Calf Rocks', address: 'Hangingstone Road, Ilkley' }),
      }),
    ],
    messageVideo: [make('messageVideo', { video: videoOf(world), caption: typed('Up to the cairn, in six seconds') })],
    messageVideoChatEnded: [make('messageVideoChatEnded', { duration: 1934 })],
    messageVideoChatScheduled: [make('messageVideoChatScheduled', { start_date: now + 2 * DAY })],
    messageVideoChatStarted: [make('messageVideoChatStarted')],
    messageVideoNote: [roundContent(world)],
    messageVoiceNote: [voiceContent(world, 6), voiceContent(world, 24, 'The long version')],
    messageWebAppDataReceived: [make('messageWebAppDataReceived', { button_text: 'Order tea', data: '{}' })],
    messageWebAppDataSent: [make('messageWebAppDataSent', { button_text: 'Order tea' })],
  };
}

/** Contents that a person sends, not the channel. */
const BY_PERSON =
  /Join|Member|Owner|Screenshot|Registered|Score|Upgrade|Tasks|Payment|Passport|WebApp|Shared|Birthdate|SuggestProfile|GroupCall|Call$|Dice|PollOption|Background|Theme|AutoDelete|WriteAccess|ManagedBot|BasicGroup|Topic|InviteVideo|PinMessage/;

/** The person who must have sent a content, as people join and leave by themselves. */
function actorOf(content: td.MessageContent): number | undefined {
  // Both examples of a departed owner come from June, whoever is named as the next owner. The
  // rotation of senders could otherwise pick Gwen, who would then be leaving and taking over in
  // the same message.
  if (content['@type'] === 'messageChatOwnerLeft') return idOf('june');
  // Sender and removed member being the same is what makes this a departure. Of the two examples,
  // Mira's therefore comes from Mira, while Ned's falls through to undefined, takes a sender from
  // the rotation and stands for a removal.
  if (content['@type'] === 'messageChatDeleteMember' && content.user_id === idOf('mira')) return content.user_id;
  // A list of one means that the person came in alone: `[mira]` gives Mira. With `[gwen, taras]`
  // somebody else added them, so the result is undefined and the caller chooses. An empty list and
  // every other type of content give undefined as well.
  return content['@type'] === 'messageChatAddMembers' && content.member_user_ids.length === 1 ? content.member_user_ids[0] : undefined;
}

/** Fills a chat with every kind of content in the order of their names, oldest first. */
export function tellEverything(world: World, chat: Chat, now: number): void {
  // The chat's own id goes in, so that giveaways, prizes and the shared chat can point at the very
  // chat that shows them.
  const all = everything(world, chat.record.id, now);
  // Marcus, who is `me` in the table, is left out, and `actorOf` never returns him for these
  // examples. No message in this chat is therefore sent by the user, and none needs to be marked
  // as outgoing.
  const people = ['mira', 'ned', 'gwen', 'taras', 'june'].map(idOf);
  // This sets the order of the chat. A type that `CONTENT_TYPES` lacks would be skipped silently,
  // even with examples in the table. The cast is needed because `all[type]` is a union of
  // differently typed arrays, and `flatMap` has to join them into one list of contents.
  const contents = CONTENT_TYPES.flatMap((type) => all[type] as readonly td.MessageContent[]);
  // `at` counts examples, not types. It feeds the rotation of senders, the view count and the
  // date, so adding an example early in the list changes those values for the ones after it.
  for (const [at, content] of contents.entries()) {
    const type = content['@type'];
    // A sender demanded by the content wins; otherwise the five people take turns. At position 7
    // the remainder is 2, which is Gwen. The remainder stays between 0 and 4, so the lookup always
    // finds somebody. The result is ignored when the message turns out to be a channel post.
    const sender = actorOf(content) ?? people[at % people.length]!;
    // The pattern looks for fragments anywhere in the type name and respects case, so a new type
    // can match by accident. `Upgrade` catches `messageChatUpgradeTo` and also
    // `messageUpgradedGift`, which is thus sent by a person, while `messageGift` matches nothing
    // and is a post. `Call$` is tied to the end of the name. The pattern has no `g` flag, so
    // `test` keeps no position between calls.
    const isPost = !BY_PERSON.test(type);
    // Messages are four minutes apart and end 64 minutes before `now`: for the last one
    // `contents.length - at` is 1, giving 240 + 3600 = 3840 seconds. Dates rise with `at`, so the
    // array is already oldest first and needs no sorting. A post is sent by the chat itself and
    // has a view count starting at 40; a personal message has neither the post flag nor the views,
    // as the spread of `false` adds no keys.
    chat.messages.push({
      id: nextMessageId(chat),
      chat_id: chat.record.id,
      sender_id: isPost ? fromChat(chat.record.id) : fromUser(sender),
      ...(isPost && { is_channel_post: true, interaction_info: make('messageInteractionInfo', { view_count: 40 + at }) }),
      date: now - (contents.length - at) * 240 - 3600,
      content,
    });
  }
}
