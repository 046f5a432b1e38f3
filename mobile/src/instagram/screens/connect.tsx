import { useEffect, useState } from 'react';
import { latestOnly } from '../../core/latest-only';
import { services } from '../../core/services';
import { t, type TextKey } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { connectBusiness, IgConnectError, type IgConnectReason, finishConnect, sodiumSeal } from '../../ig-core';
import { Button, ErrorLine, Hint, Screen } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useInstagram } from '../hooks';
import { IgSourceMark } from '../marks';
import { unlinkInstagram } from '../services';

const connectFailureKey = (reason: IgConnectReason | 'duplicate' | 'device_limit'): TextKey =>
  reason === 'device_limit' ? 'ig_connect_limit' : `ig_connect_${reason}`;

const sleep = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** The person signs in to Instagram in the system's browser, while this screen waits for the outcome. */
export function IgConnectBusinessScreen({ navigation }: ScreenProps) {
  useLocale();
  const { accounts, browser } = useInstagram();
  const { api, session } = services();
  const [state, setState] = useState<'idle' | 'waiting' | { failed: TextKey }>('idle');
  const [startRun] = useState(latestOnly);
  useEffect(() => () => void startRun(), [startRun]);

  const connect = async (owner: number, isLatest: () => boolean) => {
    const grant = await connectBusiness({ server: api, seal: sodiumSeal, browser, sleep, now: Date.now }, () => !isLatest());
    return finishConnect(accounts, owner, grant, (igId) => unlinkInstagram(api, igId));
  };
  const start = () => {
    const owner = session.user();
    if (!owner) return;
    const isLatest = startRun();
    setState('waiting');
    connect(owner.id, isLatest).then(
      (result) => {
        if (!isLatest()) return;
        if (result.ok) navigation.goBack();
        else setState({ failed: connectFailureKey(result.reason) });
      },
      (failure: unknown) => {
        if (isLatest()) setState({ failed: connectFailureKey(failure instanceof IgConnectError ? failure.reason : 'failed') });
      },
    );
  };
  const cancel = () => {
    startRun();
    setState('idle');
  };
  return (
    <Screen top>
      <Hint>{t('ig_connect_explain')}</Hint>
      <Hint>{t('ig_connect_privacy')}</Hint>
      <IgSourceMark />
      {state === 'waiting' ? (
        <>
          <Hint>{t('ig_connect_waiting')}</Hint>
          <Button kind="secondary" title={t('ig_connect_cancel')} onPress={cancel} />
        </>
      ) : (
        <Button title={t('ig_connect_start')} onPress={start} />
      )}
      <ErrorLine text={typeof state === 'object' ? t(state.failed) : null} />
    </Screen>
  );
}
