import { useEffect, useState } from 'react';
import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { listSessions, terminateOtherSessions, terminateSession, type td, type TgAccount } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Text, View } from '../../ui/kit';
import { Button, ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { useMoment } from '../../ui/use-moment';
import { useAccount } from '../hooks';

/** Where a Telegram account is signed in. */
export function TgDevicesScreen({ route }: ScreenProps<{ account: string }>) {
  useLocale();
  const account = useAccount(route.params.account);
  return <Screen top>{account ? <Sessions key={account.key} account={account} /> : <Hint>{t('tg_loading')}</Hint>}</Screen>;
}

function Sessions({ account: { client } }: { account: TgAccount }) {
  const [sessions, setSessions] = useState<readonly td.session[]>([]);
  const { error, run } = useAction();
  const load = async () => setSessions(await listSessions(client));
  useEffect(() => void run(load), [client]);

  const after = (change: Promise<void>) => run(() => change.then(load));
  const end = ({ id, device_model: device }: td.session) =>
    confirm(
      { title: t('tg_devices_end'), message: t('tg_devices_end_confirm', { device }), action: t('tg_devices_end') },
      () => void after(terminateSession(client, id)),
    );
  const endOthers = () =>
    confirm(
      { title: t('tg_devices_end_others'), message: t('tg_devices_end_others_confirm'), action: t('tg_devices_end_others') },
      () => void after(terminateOtherSessions(client)),
    );
  return (
    <>
      <ErrorLine text={error} />
      {sessions.map((session) => (
        <SessionRow key={session.id} session={session} onEnd={() => end(session)} />
      ))}
      {sessions.length > 1 && <Button kind="danger" title={t('tg_devices_end_others')} onPress={endOthers} />}
    </>
  );
}

function SessionRow({ session, onEnd }: { session: td.session; onEnd: () => void }) {
  const { text, muted, line } = useTheme();
  const date = useMoment(() => formatTime(session.last_active_date));
  const name = session.is_current ? t('tg_devices_this') : `${session.application_name} ${session.application_version}`;
  const device = [session.device_model, session.platform, session.system_version].filter(Boolean).join(' · ');
  const details = [device, session.is_official_application ? '' : t('tg_devices_unofficial'), t('tg_devices_last_active', { date })];
  return (
    <View role="group" aria-label={name} style={{ flex: 'none', gap: 2, paddingBottom: 12, borderBottom: `1px solid ${line}` }}>
      <Text style={{ fontSize: 15, fontWeight: 700, overflowWrap: 'anywhere', color: text }}>{name}</Text>
      {details.filter(Boolean).map((detail) => (
        <Text key={detail} style={{ fontSize: 13, color: muted }}>
          {detail}
        </Text>
      ))}
      {!session.is_current && (
        <View style={{ marginTop: 8 }}>
          <Button kind="danger" title={t('tg_devices_end')} onPress={onEnd} />
        </View>
      )}
    </View>
  );
}
