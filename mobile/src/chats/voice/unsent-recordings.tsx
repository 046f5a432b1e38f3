import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Text, View } from '../../ui/kit';
import { Button } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { IconButton } from '../screens/chat/composer-strips';
import { outboxOf } from './outbox';
import type { RecordButtonsProps } from './record-buttons';
import { durationLabel } from './rules';

/** The recordings that could not be sent, each until it is sent or dropped. */
export function UnsentRecordings({ conversation, onSent, onError }: Pick<RecordButtonsProps, 'conversation' | 'onSent' | 'onError'>) {
  const { panel, line, danger, text, muted } = useTheme();
  const outbox = outboxOf(conversation);
  const waiting = useStore(outbox.waiting, (all) => all);
  const sending = useStore(outbox.sending, (all) => all);
  return waiting.map((recorded) => {
    const { file, options, extras } = recorded;
    const busy = sending.includes(recorded);
    const name = t(options.round ? 'round_message' : 'voice_message');
    return (
      <View
        key={file.uri}
        role="group"
        aria-label={name}
        style={{
          flexDirection: 'row',
          alignItems: 'center',
          gap: 8,
          marginBottom: 8,
          padding: '2px 6px 2px 14px',
          border: `1px solid ${line}`,
          borderRadius: RADIUS.composer,
          backgroundColor: panel,
        }}
      >
        <Icon name={options.round ? 'video' : 'mic'} size={20} color={danger} />
        <View style={{ flex: '1 0 60px', fontSize: TYPE.preview }}>
          <Text lines={1} style={{ fontWeight: 600, color: text }}>
            {name}
          </Text>
          <Text style={{ color: muted }}>{durationLabel(options.secs)}</Text>
        </View>
        <View>
          <Button
            kind="link"
            title={t('retry')}
            busy={busy}
            onPress={() => void outbox.send(conversation, recorded).then(() => onSent(extras), onError)}
          />
        </View>
        {!busy && <IconButton icon="trash" label={t('voice_discard')} onPress={() => outbox.drop(recorded)} />}
      </View>
    );
  });
}
