import { services } from '../../core/services';
import { t } from '../../i18n';
import { Icon, type IconName } from '../../ui/icon';
import { Pressable, View } from '../../ui/kit';
import { MEDIA } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';

interface SwitchProps {
  label: string;
  icon: IconName;
  selected?: boolean;
  danger?: boolean;
  onPress: () => void;
}

const Switch = ({ label, icon, selected, danger = false, onPress }: SwitchProps) => (
  <Pressable
    aria-label={label}
    aria-pressed={selected}
    title={label}
    onPress={onPress}
    style={({ focused }) => ({
      alignItems: 'center',
      justifyContent: 'center',
      width: 56,
      height: 56,
      // Contrast themes remove the background and show this border.
      border: '1px solid transparent',
      borderRadius: '50%',
      backgroundColor: danger ? MEDIA.danger : selected ? MEDIA.speaking : MEDIA.surface,
      outline: focused ? `2px solid ${MEDIA.text}` : 'none',
      outlineOffset: 2,
    })}
  >
    <Icon name={icon} size={24} color={MEDIA.text} />
  </Pressable>
);

/** The user's own buttons in a group call. `run` shows an error if the action fails. */
export function GroupControls({ run }: { run: (action: Promise<unknown>) => void }) {
  const { groupCalls } = services();
  const { mic, camera, speaker, noise } = useStore(groupCalls.state);
  const hand = groupCalls.myHand();
  return (
    <View style={{ flex: 'none', flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: 14, padding: 16 }}>
      <Switch
        label={t(mic ? 'call_mute' : 'call_unmute')}
        icon={mic ? 'mic' : 'mic-off'}
        selected={mic}
        onPress={() => run(groupCalls.setMicrophone(!mic))}
      />
      <Switch
        label={t(camera ? 'call_camera_off' : 'call_camera_on')}
        icon="video"
        selected={camera}
        onPress={() => run(groupCalls.setCamera(!camera))}
      />
      {camera && <Switch label={t('call_switch_camera')} icon="switch-camera" onPress={() => run(groupCalls.switchCamera())} />}
      <Switch label={t('call_speaker')} icon="volume" selected={speaker} onPress={() => groupCalls.setSpeaker(!speaker)} />
      <Switch
        label={t(hand ? 'call_hand_lower' : 'call_hand_raise')}
        icon="hand"
        selected={hand}
        onPress={() => run(groupCalls.setHand(!hand))}
      />
      <Switch
        label={t(noise ? 'group_call_noise_on' : 'group_call_noise_off')}
        icon="waveform"
        selected={noise}
        onPress={() => run(groupCalls.setNoise(!noise))}
      />
      <Switch danger label={t('group_call_leave')} icon="phone-hang" onPress={() => run(groupCalls.leave())} />
    </View>
  );
}
