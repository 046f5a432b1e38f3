import { services } from '../../core/services';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { openConversation } from '../conversation/open-conversations';
import type { MessageRow } from '../messages/records';
import { outbox } from '../outbox/current';
import { ROUND_SIDE, RoundView } from '../../ui/round-view';
import { ROUND_TYPE, roundFileName, roundRecordOptions } from '../../ui/recording-rules';

export interface RoundRecorderParams {
  id: string;
  replyTo?: Pick<MessageRow, 'id'> | null;
}

const TYPES = [`${ROUND_TYPE};codecs=${roundRecordOptions().codec},opus`, ROUND_TYPE];
const CAMERA = { facingMode: 'user', height: ROUND_SIDE };

/** Records a round video message for the open chat. */
export function RoundRecorderScreen({ route: { params }, navigation }: ScreenProps<RoundRecorderParams>) {
  useLocale();
  useScreenOptions({ title: t('round_title') });
  const send = (uri: string, secs: number) => {
    const conversation = openConversation(params.id);
    navigation.goBack();
    if (!conversation) return services().files.discard(uri);
    const file = { uri, name: roundFileName(new Date()), type: ROUND_TYPE, size: 0, image: false };
    outbox().send(conversation, { kind: 'file', file, options: { secs, round: true }, replyTo: params.replyTo?.id ?? null });
  };
  return (
    <RoundView
      types={TYPES}
      camera={CAMERA}
      texts={{ start: t('round_start'), stop: t('round_stop'), allow: t('round_allow'), unsupported: t('round_unsupported') }}
      mayStart={() => openConversation(params.id) !== null}
      onRecorded={send}
      onClose={navigation.goBack}
    />
  );
}
