import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { igHttp } from '../../../desktop/instagram';
import { t } from '../../../i18n';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { Spinner } from '../../../ui/spinner';
import { focusRing, useTheme } from '../../../ui/theme';
import { MEDIA, RADIUS } from '../../../ui/tokens';

/** Loads a file when it is first played. The page's content security policy forbids playing it directly from Instagram's servers. */
function useFetched(url: string, type: string) {
  const [state, setState] = useState<'idle' | 'loading' | 'failed' | { src: string }>('idle');
  const made = useRef<string | null>(null);
  const here = useRef(true);
  useEffect(() => {
    here.current = true;
    return () => {
      here.current = false;
      if (made.current) URL.revokeObjectURL(made.current);
    };
  }, []);
  const load = async () => {
    setState('loading');
    try {
      const { status, body } = await igHttp.request({ method: 'GET', url, responseType: 'arraybuffer' });
      if (status !== 200 || typeof body === 'string') throw new Error(`Instagram answered ${status}`);
      if (!here.current) return;
      made.current = URL.createObjectURL(new Blob([body as ArrayBuffer], { type }));
      setState({ src: made.current });
    } catch {
      if (here.current) setState('failed');
    }
  };
  return { state, load };
}

const PAGE = /^https:\/\/(www\.)?instagram\.com\//;

/** The preview picture of a file or link. For a story Instagram may give the URL of its web page, which is no picture. */
export const Preview = ({ url, style }: { url: string; style: CSSProperties }) =>
  !PAGE.test(url) && (
    <img
      src={url}
      alt=""
      draggable={false}
      onError={({ currentTarget }) => (currentTarget.hidden = true)}
      style={{ objectFit: 'cover', ...style }}
    />
  );

const Failed = () => <Text style={{ fontSize: 12, color: useTheme().danger }}>{t('ig_error_generic')}</Text>;

export function VideoAttachment({ url, preview, side }: { url: string; preview: string | null; side: string }) {
  const { accent } = useTheme();
  const { state, load } = useFetched(url, 'video/mp4');
  const box = { width: side, maxWidth: '100%', aspectRatio: 1, borderRadius: RADIUS.bubble, backgroundColor: MEDIA.background } as const;
  if (typeof state === 'object')
    // No full-screen button: the shell doesn't allow full screen.
    return (
      <video src={state.src} controls controlsList="nofullscreen" autoPlay style={{ ...box, display: 'block', objectFit: 'contain' }} />
    );
  return (
    <>
      <Pressable
        aria-label={t('voice_play')}
        disabled={state === 'loading'}
        onPress={() => void load()}
        style={({ focused }) => ({
          ...box,
          ...focusRing(focused, accent),
          alignItems: 'center',
          justifyContent: 'center',
          overflow: 'hidden',
        })}
      >
        {preview && <Preview url={preview} style={{ position: 'absolute', width: '100%', height: '100%', opacity: 0.7 }} />}
        {state === 'loading' ? (
          <Spinner size={32} color={MEDIA.text} label={t('loading')} />
        ) : (
          <Icon name="play" size={40} color={MEDIA.text} />
        )}
      </Pressable>
      {state === 'failed' && <Failed />}
    </>
  );
}

export function VoiceAttachment({ url }: { url: string }) {
  const { accentText, accent, text } = useTheme();
  const { state, load } = useFetched(url, 'audio/mp4');
  const player = useRef<HTMLAudioElement>(null);
  const [playing, setPlaying] = useState(false);
  const press = () => {
    const audio = player.current;
    if (!audio) void load();
    else if (playing) audio.pause();
    // `play` also restarts a recording that has ended.
    else void audio.play();
  };
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 8, minHeight: 36 }}>
      <Pressable
        aria-label={playing ? t('voice_pause') : t('voice_play')}
        disabled={state === 'loading'}
        onPress={press}
        style={({ focused }) => ({ ...focusRing(focused, accent), width: 34, height: 34, alignItems: 'center', justifyContent: 'center' })}
      >
        {state === 'loading' ? <Spinner color={accentText} /> : <Icon name={playing ? 'pause' : 'play'} color={accentText} />}
      </Pressable>
      <Text style={{ fontSize: 14, color: text }}>{t('voice_message')}</Text>
      {state === 'failed' && <Failed />}
      {typeof state === 'object' && (
        <audio
          ref={player}
          src={state.src}
          autoPlay
          hidden
          onPlay={() => setPlaying(true)}
          onPause={() => setPlaying(false)}
          onEnded={() => setPlaying(false)}
        />
      )}
    </View>
  );
}
