import type { PickedMedia } from '../desktop/files-picker';
import { mediaContent, roundContent, sendContent } from './media-send';
import type * as td from './td';
import type { TdClient } from './td-client';
import type { Uploads } from './uploads';

/** What a message says, as if it were said for the first time. Null for what can't be told from the message alone. */
function saidAnew(content: td.MessageContent): td.InputMessageContent | null {
  const media = (kind: PickedMedia['kind'], { size, local: { path } }: td.file, look: Partial<PickedMedia> = {}) =>
    mediaContent({ path, name: '', mime: '', size, kind, ...look }, 'caption' in content ? (content.caption as td.formattedText) : null);
  switch (content['@type']) {
    case 'messageText':
      return { '@type': 'inputMessageText', text: content.text, clear_draft: false };
    case 'messageVoiceNote': {
      const { voice, duration, waveform } = content.voice_note;
      const voice_note = { '@type': 'inputFileLocal', path: voice.local.path } as const;
      return { '@type': 'inputMessageVoiceNote', voice_note: { '@type': 'inputVoiceNote', voice_note, duration, waveform } };
    }
    case 'messageVideoNote': {
      const { video, duration, length } = content.video_note;
      return roundContent(video.local.path, duration, length);
    }
    case 'messagePhoto': {
      const { sizes } = content.photo;
      // The size "i" is the file as it was given.
      const given = sizes.find(({ type }) => type === 'i') ?? sizes.at(-1);
      return given ? media('photo', given.photo, given) : null;
    }
    case 'messageVideo':
      return media('video', content.video.video, content.video);
    case 'messageDocument':
      return media('file', content.document.document);
    default:
      return null;
  }
}

/** Says a message anew that the library doesn't send again by itself. The one that failed goes once the new one is on its way. */
async function replace(client: TdClient, { chat_id, id, topic_id, reply_to, forward_info, content }: td.message): Promise<boolean> {
  // Another's words must not become the user's own.
  const again = forward_info ? null : saidAnew(content);
  if (!again) return false;
  const answered = reply_to?.['@type'] === 'messageReplyToMessage' && reply_to.chat_id === chat_id ? reply_to : undefined;
  const quote = answered?.quote?.is_manual ? answered.quote.text : undefined;
  const replyTo = answered && { id: answered.message_id, quote };
  await sendContent({ client, chatId: chat_id, topic: topic_id, replyTo }, again);
  await client.invoke({ '@type': 'deleteMessages', chat_id, message_ids: [id], revoke: false });
  return true;
}

/** Those for which the user has already asked. */
const underWay = new WeakSet<td.message>();

/** Tries failed messages of one chat again. A second press meanwhile does nothing. */
export async function sendAgain(client: TdClient, uploads: Uploads, failed: readonly td.message[]): Promise<void> {
  const messages = failed.filter((message) => !underWay.has(message));
  messages.forEach((message) => underWay.add(message));
  try {
    const left: number[] = [];
    for (const message of messages) {
      const state = message.sending_state;
      const ready = state?.['@type'] === 'messageSendingStateFailed' && state.can_retry;
      if (ready || !(await replace(client, message))) left.push(message.id);
    }
    if (left.length > 0) await uploads.resend(messages[0]!.chat_id, left);
  } finally {
    messages.forEach((message) => underWay.delete(message));
  }
}
