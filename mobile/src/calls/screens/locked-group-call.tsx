import { services } from '../../core/services';
import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Text, View } from '../../ui/kit';
import { MEDIA } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { CallControl } from './call-control';

const tell = (failure: unknown) => Alert.alert(errorText(failure));

/**
 * The controls of a running group call on the lock screen: nobody should need a password to turn off their microphone or camera. The
 * group's name isn't shown there.
 */
export function LockedGroupCall() {
  useLocale();
  const { groupCalls } = services();
  const { phase, mic, camera, participants } = useStore(groupCalls.state);
  if (phase === 'idle') return null;
  const count = t('group_call_members', { count: Math.max(1, participants.length) });
  return (
    <View
      role="group"
      aria-label={count}
      style={{
        flex: 'none',
        flexDirection: 'row',
        flexWrap: 'wrap',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 14,
        padding: 12,
        backgroundColor: MEDIA.card,
        color: MEDIA.text,
      }}
    >
      <Text style={{ fontSize: 14 }}>{count}</Text>
      <CallControl
        size={44}
        active={!mic}
        icon={mic ? 'mic' : 'mic-off'}
        label={t(mic ? 'call_mute' : 'call_unmute')}
        onPress={() => void groupCalls.setMicrophone(!mic).catch(tell)}
      />
      {camera && (
        <CallControl size={44} icon="video" label={t('call_camera_off')} onPress={() => void groupCalls.setCamera(false).catch(tell)} />
      )}
      <CallControl size={44} danger icon="phone-hang" label={t('group_call_leave')} onPress={() => void groupCalls.leave()} />
    </View>
  );
}
