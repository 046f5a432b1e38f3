import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import type { HistorySource, td } from '../../tg-core';
import { ROUND_SIDE, RoundView } from '../../ui/round-view';
import type { ScreenProps } from '../../ui/stack';
import { draftOf } from '../chat/draft';
import { useAccount } from '../hooks';

export interface TgRoundParams {
  account: string;
  chat: number;
  topic?: td.MessageTopic;
  /** The message that the video replies to. */
  reply?: number;
}

/** Telegram needs square videos in H.264. Not every browser engine can record AAC sound for them. */
const TYPES = ['video/mp4;codecs=avc1,mp4a.40.2', 'video/mp4;codecs=avc1,opus'];
const CAMERA = { facingMode: 'user', height: ROUND_SIDE, aspectRatio: { exact: 1 } };

function sourceOf(topic: td.MessageTopic | undefined): HistorySource {
  if (topic?.['@type'] === 'messageTopicForum') return { kind: 'topic', topicId: topic.forum_topic_id };
  return topic?.['@type'] === 'messageTopicThread' ? { kind: 'thread', messageId: topic.message_thread_id } : { kind: 'chat' };
}

/** Records a round video message for a Telegram chat. */
export function TgRecordRoundScreen({ route, navigation }: ScreenProps<TgRoundParams>) {
  useLocale();
  const { account: key, chat, topic, reply } = route.params;
  const account = useAccount(key);
  if (!account) return null;
  const send = async (uri: string, secs: number, side: number) => {
    navigation.goBack();
    const bytes = new Uint8Array(await (await fetch(uri)).arrayBuffer());
    URL.revokeObjectURL(uri);
    const recording = { kind: 'round', bytes, duration: secs, side, ...(reply && { replyTo: { id: reply } }) } as const;
    await draftOf(account, chat, sourceOf(topic)).sendRecording(recording);
  };
  return (
    <RoundView
      types={TYPES}
      camera={CAMERA}
      texts={{ start: t('tg_round_start'), stop: t('tg_round_stop'), allow: t('tg_round_allow'), unsupported: t('round_unsupported') }}
      mayStart={() => true}
      onRecorded={send}
      onClose={navigation.goBack}
    />
  );
}
