import { useEffect, useState } from 'react';
import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { listSessions, terminateOtherSessions, terminateSession, type td } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Text, View } from '../../ui/kit';
import { Button, ErrorLine, Screen, useAction } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { useTimedValue } from '../../ui/use-timed-value';
import { accountPage } from '../account-page';

/** The devices on which a Telegram account is signed in. */
export const TgDevicesScreen = accountPage(({ account: { client } }) => {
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
    <Screen top>
      <ErrorLine text={error} />
      {sessions.map((session) => (
        <SessionRow key={session.id} session={session} onEnd={() => end(session)} />
      ))}
      {sessions.length > 1 && <Button kind="danger" title={t('tg_devices_end_others')} onPress={endOthers} />}
    </Screen>
  );
});

function SessionRow({ session, onEnd }: { session: td.session; onEnd: () => void }) {
  const { text, muted, line } = useTheme();
  const date = useTimedValue(() => formatTime(session.last_active_date));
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
