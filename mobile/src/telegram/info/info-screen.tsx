import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { isGroup, MUTE_FOREVER, type TgAccount } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { InfoRow, ProfileCard } from '../../ui/info-rows';
import { View } from '../../ui/kit';
import { nav } from '../../ui/nav';
import { Button, ErrorLine, useAction } from '../../ui/screen-kit';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { SIZE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { TgChatAvatar } from '../chat-avatar';
import { useAccount } from '../hooks';
import { SourceMark } from '../source-mark';

interface Params {
  account: string;
  chat: number;
}

/** The info panel of a Telegram chat, with the actions for the whole chat. */
export function TgChatInfoScreen(props: ScreenProps<Params>) {
  const account = useAccount(props.route.params.account);
  return account && <ChatInfo {...props} account={account} />;
}

function ChatInfo({ route, navigation, account }: ScreenProps<Params> & { account: TgAccount }) {
  useLocale();
  const { panel } = useTheme();
  useScreenOptions({ title: t('shell_info') });
  const { chats, core, client } = account;
  const { chat } = route.params;
  const place = { account: account.key, chat };
  useStore(chats.revision);
  const isForum = useStore(core.revision, () => chats.isForum(chat));
  const row = chats.row(chat);
  const kind = chats.kind(chat);
  const title = row?.title ?? '';
  const muted = row?.muted ?? false;
  const muting = useAction();
  const leaving = useAction();

  // In a narrow window the panel covers the chat. `nav` replaces the info by the search, so that choosing a result closes the panel.
  const search = () => (innerWidth < SIZE.panel.besideFrom ? nav : navigation).navigate('TgChatSearch', place);
  const leave = async () => {
    await client.invoke({ '@type': 'leaveChat', chat_id: chat });
    navigation.popToTop();
  };
  return (
    <View style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', backgroundColor: panel }}>
      <ProfileCard
        avatar={
          <TgChatAvatar
            accountKey={account.key}
            chatId={chat}
            title={title}
            photoFile={row?.photo ?? null}
            minithumbnail={row?.minithumbnail ?? null}
            secret={kind === 'secret'}
            size={SIZE.profileAvatar}
            ring={panel}
          />
        }
        name={title}
        quick={[
          { icon: 'search', label: t('shell_panel_search'), onPress: search },
          { icon: 'phone', label: t('shell_panel_call'), onPress: () => {}, disabled: true },
          {
            icon: muted ? 'bell' : 'bell-off',
            label: t(muted ? 'shell_panel_unmute' : 'shell_panel_mute'),
            onPress: () => void muting.run(() => chats.setMuted(chat, muted ? 0 : MUTE_FOREVER)),
          },
        ]}
      />
      <View style={{ flex: 'none', alignItems: 'center', gap: 8, padding: '10px 16px' }}>
        <SourceMark secret={kind === 'secret'} />
        <ErrorLine text={leaving.error ?? muting.error} />
      </View>
      {isForum && <InfoRow icon="message-square" title={t('shell_panel_topics')} onPress={() => navigation.navigate('TgTopics', place)} />}
      {kind !== 'secret' && (
        <InfoRow icon="clock" title={t('shell_panel_scheduled')} onPress={() => navigation.navigate('TgScheduled', place)} />
      )}
      {isGroup(kind) && (
        <View style={{ flex: 'none', padding: 16 }}>
          <Button
            kind="danger"
            title={t('tg_info_leave')}
            busy={leaving.busy}
            onPress={() =>
              confirm(
                { title: t('tg_info_leave'), message: t('tg_info_leave_confirm', { title }), action: t('tg_info_leave') },
                () => void leaving.run(leave),
              )
            }
          />
        </View>
      )}
    </View>
  );
}
