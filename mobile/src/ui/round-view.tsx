import { useEffect, useRef, useState } from 'react';
import { Alert } from '../desktop/alert';
import { stopTracks } from '../desktop/recorder';
import { windowShown } from '../desktop/window-shown';
import { errorText, t } from '../i18n';
import { Text, View } from './kit';
import { Button } from './screen-kit';
import { useIsScreenVisible } from './stack';
import { HeaderButton } from './stack-header';
import { MEDIA } from './tokens';
import { useStore } from './use-store';
import { roundRecorder } from './recorders';
import { durationLabel, ROUND_CAMERA } from './recording-rules';

const SIDE = 280;
export const ROUND_SIDE = Number.parseInt(ROUND_CAMERA.videoQuality);

const report = (failure: unknown) => Alert.alert(errorText(failure));

export interface RoundViewProps {
  /** The accepted MIME types, the best first. */
  types: readonly string[];
  camera: MediaTrackConstraints;
  texts: { start: string; stop: string; allow: string; unsupported: string };
  mayStart: () => boolean;
  /** `side` is the picture's height. */
  onRecorded: (uri: string, secs: number, side: number) => unknown;
  onClose: () => void;
}

/** Records a round video message. */
export function RoundView({ types, camera, texts, mayStart, onRecorded, onClose }: RoundViewProps) {
  const mimeType = types.find((type) => MediaRecorder.isTypeSupported(type));
  const shown = useStore(windowShown);
  const inSight = useIsScreenVisible() && shown;
  const { stream, refused, ask } = useCamera(inSight && mimeType !== undefined, camera);
  return (
    <View style={{ flex: 1, overflowY: 'auto', backgroundColor: MEDIA.background, color: MEDIA.text }}>
      <View style={{ flex: 'none', alignItems: 'flex-end', padding: 8 }}>
        <HeaderButton icon="x" label={t('cancel')} color={MEDIA.textSecondary} onPress={onClose} />
      </View>
      <View style={{ flex: '1 0 auto', alignItems: 'center', justifyContent: 'center', gap: 20, padding: '0 24px 52px' }}>
        {mimeType === undefined && <Text style={{ fontSize: 15, textAlign: 'center' }}>{texts.unsupported}</Text>}
        {stream && mimeType && <Camera key={stream.id} {...{ stream, mimeType, texts, mayStart, onRecorded }} />}
        {refused && (
          <>
            <Text style={{ fontSize: 15, textAlign: 'center' }}>{t('round_denied')}</Text>
            <Button title={texts.allow} onPress={ask} />
          </>
        )}
      </View>
    </View>
  );
}

/** Opens camera and microphone while `wanted`. The shell asks the system again each time, so the user can retry after a refusal. */
function useCamera(wanted: boolean, video: MediaTrackConstraints) {
  const [answer, setAnswer] = useState<MediaStream | 'refused' | null>(null);
  const [asked, setAsked] = useState(0);
  useEffect(() => {
    if (!wanted) return;
    let cancelled = false;
    const opening = navigator.mediaDevices.getUserMedia({ audio: true, video }).catch(() => 'refused' as const);
    void opening.then((given) => cancelled || setAnswer(given));
    return () => {
      cancelled = true;
      setAnswer(null);
      void opening.then((given) => given !== 'refused' && stopTracks(given));
    };
  }, [wanted, video, asked]);
  return { stream: answer === 'refused' ? null : answer, refused: answer === 'refused', ask: () => setAsked((count) => count + 1) };
}

interface CameraProps extends Pick<RoundViewProps, 'texts' | 'mayStart' | 'onRecorded'> {
  stream: MediaStream;
  mimeType: string;
}

function Camera({ stream, mimeType, texts, mayStart, onRecorded }: CameraProps) {
  const preview = useRef<HTMLVideoElement>(null);
  const [ready, setReady] = useState(false);
  const [recorder] = useState(() => {
    const side = stream.getVideoTracks()[0]?.getSettings().height ?? ROUND_SIDE;
    return roundRecorder(stream, mimeType, (uri, secs) => onRecorded(uri, secs, side), report);
  });
  const { recording, secs } = useStore(recorder.state);
  useEffect(() => {
    preview.current!.srcObject = stream;
    return () => void recorder.dispose().catch(() => {});
  }, [stream, recorder]);
  const shutter = () => {
    if (recording) recorder.release(false).catch(report);
    else if (mayStart()) recorder.press().catch(report);
  };
  return (
    <>
      <video
        ref={preview}
        autoPlay
        muted
        onLoadedData={() => setReady(true)}
        style={{ flex: 'none', width: SIDE, height: SIDE, borderRadius: '50%', objectFit: 'cover', transform: 'scaleX(-1)' }}
      />
      <Text role="timer" style={{ minHeight: 20, fontSize: 15, fontVariantNumeric: 'tabular-nums' }}>
        {recording && t('round_recording', { time: durationLabel(secs) })}
      </Text>
      <Button kind={recording ? 'danger' : 'primary'} title={recording ? texts.stop : texts.start} disabled={!ready} onPress={shutter} />
    </>
  );
}
