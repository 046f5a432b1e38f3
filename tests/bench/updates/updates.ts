import type { TdBoundRecord } from '../../../desktop/src/tdlib/binding';

/** 10,000 new messages as the native binding returns them. Each has 700 bytes as JSON. */
export const updates: TdBoundRecord[] = Array.from({ length: 10_000 }, (_, at) => ({
  _: 'updateNewMessage',
  message: {
    _: 'message',
    id: (at + 1) * 1_048_576,
    sender_id: { _: 'messageSenderUser', user_id: 7_700_900_100 + (at % 50) },
    chat_id: -1_000_000_000_000 - (at % 20),
    is_outgoing: false,
    is_pinned: false,
    can_be_saved: true,
    is_channel_post: false,
    date: 1_790_000_000 + at,
    edit_date: 0,
    media_album_id: '0',
    via_bot_user_id: 0,
    content: {
      _: 'messageText',
      text: {
        _: 'formattedText',
        text: `${at} `.padEnd(220, 'We could meet at the bridge at nine, if it stays dry. '),
        entities: [{ _: 'textEntity', offset: 0, length: 4, type: { _: 'textEntityTypeBold' } }],
      },
    },
  },
}));
