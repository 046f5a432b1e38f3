import { useEffect, useRef, useState, type CSSProperties } from 'react';
import { services } from '../../../core/services';
import { groupCallStatus } from '../../../calls';
import { Alert } from '../../../desktop/alert';
import { errorText, t } from '../../../i18n';
import { HeaderButton } from '../../../ui/stack-header';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { focusRing, useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import type { BubbleContext } from '../../messages/message-actions';

interface GroupProps {
  /** Of a group. */
  id: string;
  navigation: BubbleContext['navigation'];
}

function useGroupCall({ id, navigation }: GroupProps) {
  const { api, groupCalls } = services();
  const status = groupCallStatus(api, id);
  const show = () => navigation.navigate('GroupCall');
  return {
    ...useStore(status.state, (state) => state),
    status,
    /** The user is in this group's call. */
    inside: useStore(groupCalls.state, ({ call }) => call?.conversation_id === id),
    show,
    join: (video: boolean) => groupCalls.join(id, video).then(show),
  };
}

const tell = (failure: unknown) => Alert.alert(errorText(failure));

/** Starts a group call, or returns to it. */
export function GroupCallButton(props: GroupProps) {
  const { status, enabled, inside, show, join } = useGroupCall(props);
  useEffect(() => void status.refresh().catch(() => {}), [status]);
  if (!enabled) return null;
  const label = t(inside ? 'group_call_return' : 'group_call_start');
  return <HeaderButton icon="mic" label={label} onPress={inside ? show : () => void join(false).catch(tell)} />;
}

/** The call that is on in a group. With `offer` the user is asked once to join it. */
export function GroupCallBar({ offer, style, ...props }: GroupProps & { offer: boolean; style: CSSProperties }) {
  const { accent, accentText, text } = useTheme();
  const { status, call, inside, show, join } = useGroupCall(props);
  // What the status holds from an earlier visit is no ground for an offer.
  const [fresh, setFresh] = useState(false);
  useEffect(() => {
    status.refresh().then(
      () => setFresh(true),
      () => {},
    );
    return services().chats.onEvent(({ conversation_id: chat, what }) => {
      if (chat === props.id && what === 'call') status.refresh().catch(() => {});
    });
  }, [status, props.id]);

  // Joining a call that has ended meanwhile would start a new one.
  const joinRunning = (video: boolean) =>
    void status
      .refresh()
      .then(() => status.state.get().call && join(video))
      .catch(tell);
  const offered = useRef(false);
  const due = offer && fresh && call !== null && !inside;
  useEffect(() => {
    if (!due || offered.current) return;
    offered.current = true;
    Alert.alert(t('group_call_offer'), undefined, [
      { text: t('cancel'), style: 'cancel' },
      { text: t('group_call_join'), onPress: () => joinRunning(false) },
    ]);
  }, [due]);

  if (!call) return null;
  return (
    <View data-testid="group-call-bar" style={style}>
      <Icon name="mic" size={18} color={accent} />
      <Text lines={1} style={{ flex: 1, color: text }}>
        {t('group_call_members', { count: call.members.length })}
      </Text>
      <Pressable
        onPress={inside ? show : () => joinRunning(false)}
        style={({ focused }) => ({ ...focusRing(focused, accent), flex: 'none', padding: 8, fontWeight: 600, color: accentText })}
      >
        {t(inside ? 'group_call_return' : 'group_call_join')}
      </Pressable>
      {!inside && <HeaderButton icon="video" label={t('group_call_join_video')} color={accent} onPress={() => joinRunning(true)} />}
    </View>
  );
}
