import { useEffect, useRef, useState } from 'react';
import { services } from '../../core/services';
import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Pressable, Text, View } from '../../ui/kit';
import { Spinner } from '../../ui/spinner';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { PreferredWidth } from '../bubbles/attachment';
import { durationLabel, inlinePlayable } from '../../ui/recording-rules';
import { UnplayableBody, type RecordingBodyProps } from './unplayable-body';

/** A voice message. The file is downloaded only when the user first presses play. */
export function VoiceBody({ message, ctx }: RecordingBodyProps) {
  const { accent, accentFill, onAccent, text, muted } = useTheme();
  const { uri, opening, open } = useOpenedFile({ message, ctx });
  const player = useRef<HTMLAudioElement>(null);
  /** In seconds; null while it isn't playing. */
  const [position, setPosition] = useState<number | null>(null);
  const [failed, setFailed] = useState(false);
  const { payload } = message;
  if (payload?.t !== 'file') return null;
  if (failed || !inlinePlayable(payload.type, 'web')) return <UnplayableBody message={message} ctx={ctx} />;

  const playing = position !== null;
  const toggle = () => {
    if (!player.current) open();
    else if (playing) player.current.pause();
    // `play` also restarts a recording that has ended. If the file can't be played, `onError` handles it.
    else player.current.play().catch(() => {});
  };
  const follow = ({ currentTarget: { paused, currentTime } }: { currentTarget: HTMLAudioElement }) =>
    setPosition(paused ? null : Math.round(currentTime));
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 10 }}>
      <Pressable
        aria-label={t(playing ? 'voice_pause' : 'voice_play')}
        aria-busy={opening || undefined}
        disabled={opening}
        onPress={toggle}
        style={({ focused }) => ({
          ...focusRing(focused, accent),
          outlineOffset: 2,
          flex: 'none',
          width: 40,
          height: 40,
          alignItems: 'center',
          justifyContent: 'center',
          borderRadius: '50%',
          backgroundColor: accentFill,
        })}
      >
        {opening ? <Spinner size={18} color={onAccent} /> : <Icon name={playing ? 'pause' : 'play'} size={18} color={onAccent} />}
      </Pressable>
      <View>
        <PreferredWidth width={130} />
        <Text style={{ color: text, fontSize: TYPE.message, fontWeight: 600 }}>{t('voice_message')}</Text>
        <Text style={{ color: muted, fontSize: TYPE.preview, fontVariantNumeric: 'tabular-nums' }}>
          {durationLabel(position ?? payload.secs ?? 0)}
        </Text>
      </View>
      {uri && (
        <audio ref={player} src={uri} autoPlay onPlay={follow} onPause={follow} onTimeUpdate={follow} onError={() => setFailed(true)} />
      )}
    </View>
  );
}

/** Decrypts the message's file on `open`, and deletes the copy when the view is removed. */
function useOpenedFile({ message, ctx: { conversation, run } }: RecordingBodyProps) {
  const [uri, setUri] = useState<string | null>(null);
  const [opening, setOpening] = useState(false);
  const own = useRef<{ cancelled: boolean; uri: string | null }>({ cancelled: false, uri: null });
  useEffect(() => {
    const view = own.current;
    view.cancelled = false;
    return () => {
      view.cancelled = true;
      if (view.uri) void services().files.discard(view.uri);
    };
  }, []);
  const open = () =>
    run(async () => {
      setOpening(true);
      const opened = await conversation.openAttachment(message).finally(() => setOpening(false));
      if (own.current.cancelled) return services().files.discard(opened);
      own.current.uri = opened;
      setUri(opened);
    });
  return { uri, opening, open };
}
