import { useEffect, useRef, useState } from 'react';
import { services } from '../../core/services';
import { Alert } from '../../desktop/alert';
import { stopTracks } from '../../desktop/recorder';
import { windowShown } from '../../desktop/window-shown';
import { errorText, t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { useIsFocused, useScreenOptions, type ScreenProps } from '../../ui/stack';
import { Text, View } from '../../ui/kit';
import { Button } from '../../ui/screen-kit';
import { MEDIA } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { openConversation } from '../conversation/open-conversations';
import type { MessageRow } from '../messages/records';
import { outbox } from '../outbox/current';
import { roundRecorder } from '../voice/recorders';
import { durationLabel, ROUND_CAMERA, ROUND_TYPE, roundFileName } from '../voice/rules';
import { IconButton } from './chat/composer-strips';

export interface RoundRecorderParams {
  id: string;
  replyTo?: Pick<MessageRow, 'id'> | null;
}

const SIDE = 280;
const DEVICES = { audio: true, video: { facingMode: 'user', height: Number.parseInt(ROUND_CAMERA.videoQuality) } };

const report = (failure: unknown) => Alert.alert(errorText(failure));

/** Records a round video message for the open chat. */
export function RoundRecorderScreen({ route: { params }, navigation }: ScreenProps<RoundRecorderParams>) {
  useLocale();
  useScreenOptions({ title: t('round_title') });
  const shown = useStore(windowShown, (value) => value);
  const inFront = useIsFocused() && shown;
  const { stream, refused, ask } = useCamera(inFront);

  const send = (uri: string, secs: number) => {
    const conversation = openConversation(params.id);
    navigation.goBack();
    if (!conversation) return services().files.discard(uri);
    const file = { uri, name: roundFileName(new Date()), type: ROUND_TYPE, size: 0, image: false };
    outbox().send(conversation, { kind: 'file', file, options: { secs, round: true }, replyTo: params.replyTo?.id ?? null });
  };
  return (
    <View style={{ flex: 1, overflowY: 'auto', backgroundColor: MEDIA.background, color: MEDIA.text }}>
      <View style={{ flex: 'none', alignItems: 'flex-end', padding: 8 }}>
        <IconButton icon="x" label={t('cancel')} color={MEDIA.textSecondary} onPress={navigation.goBack} />
      </View>
      <View style={{ flex: '1 0 auto', alignItems: 'center', justifyContent: 'center', gap: 20, padding: '0 24px 52px' }}>
        {stream && <Camera key={stream.id} stream={stream} mayStart={() => openConversation(params.id) !== null} onRecorded={send} />}
        {refused && (
          <>
            <Text style={{ fontSize: 15, textAlign: 'center' }}>{t('round_denied')}</Text>
            <Button title={t('round_allow')} onPress={ask} />
          </>
        )}
      </View>
    </View>
  );
}

/** Camera and microphone, for as long as they are wanted. The shell asks the system anew each time, so no refusal is final. */
function useCamera(wanted: boolean) {
  const [answer, setAnswer] = useState<MediaStream | 'refused' | null>(null);
  const [asked, setAsked] = useState(0);
  useEffect(() => {
    if (!wanted) return;
    let current = true;
    const opening = navigator.mediaDevices.getUserMedia(DEVICES).catch(() => 'refused' as const);
    void opening.then((given) => current && setAnswer(given));
    return () => {
      current = false;
      setAnswer(null);
      void opening.then((given) => given !== 'refused' && stopTracks(given));
    };
  }, [wanted, asked]);
  return { stream: answer === 'refused' ? null : answer, refused: answer === 'refused', ask: () => setAsked((count) => count + 1) };
}

interface CameraProps {
  stream: MediaStream;
  mayStart: () => boolean;
  onRecorded: (uri: string, secs: number) => unknown;
}

function Camera({ stream, mayStart, onRecorded }: CameraProps) {
  const preview = useRef<HTMLVideoElement>(null);
  const [ready, setReady] = useState(false);
  const [recorder] = useState(() => roundRecorder(stream, onRecorded, report));
  const { recording, secs } = useStore(recorder.state, (state) => state);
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
      <Button
        kind={recording ? 'danger' : 'primary'}
        title={t(recording ? 'round_stop' : 'round_start')}
        disabled={!ready}
        onPress={shutter}
      />
    </>
  );
}
