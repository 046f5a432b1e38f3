import { useCallback, useEffect, useMemo, useRef } from 'react';
import { services } from '../../../core/services';
import { errorText, t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { confirm } from '../../../ui/confirm';
import { useScreenOptions, type Navigation, type ScreenProps } from '../../../ui/stack';
import { InfoRow } from '../../../ui/info-rows';
import { View } from '../../../ui/kit';
import { Button, ErrorLine, useAction } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import { hideChat, setArchived } from '../../list/chat-settings';
import type { ConversationDetail } from '../../messages/records';
import { useRefresh } from '../use-refresh';
import { ChatInfo, peerOf } from './chat-info';
import { InfoHead } from './info-head';
import { Members } from './info-members';
import { InfoSettings, useChoiceMenu } from './info-settings';
import { SafetyCode } from './safety-code';
import { Shared } from './shared-tabs';

/** A team chat's members, settings and shared files. */
export function ChatInfoScreen({ route, navigation }: ScreenProps<{ id: string }>) {
  useLocale();
  const { background } = useTheme();
  const { id } = route.params;
  const me = useStore(services().session.state, ({ user }) => user?.id ?? 0);
  const info = useMemo(() => new ChatInfo(services(), id, me), [id, me]);
  const detail = useStore(info.detail);
  const { error: actionError, setError, run } = useAction();
  const report = useCallback((failure: unknown) => setError(() => errorText(failure)), [setError]);
  useEffect(() => info.follow(), [info]);
  const loadError = useRefresh(useCallback(() => info.load(), [info]));
  useScreenOptions({ title: t('shell_info') });
  return (
    <View style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', backgroundColor: background }}>
      {detail ? (
        <Content
          info={info}
          detail={detail}
          navigation={navigation}
          actionError={actionError}
          loadError={loadError}
          run={run}
          onFailure={report}
        />
      ) : (
        <View style={{ padding: 16 }}>
          <ErrorLine text={loadError} />
        </View>
      )}
    </View>
  );
}

interface ContentProps {
  info: ChatInfo;
  detail: ConversationDetail;
  navigation: Navigation;
  actionError: string | null;
  loadError: string | null;
  run: (action: () => Promise<unknown>) => unknown;
  onFailure: (failure: unknown) => void;
}

function Content({ info, detail, navigation, actionError, loadError, run, onFailure }: ContentProps) {
  const error = actionError ?? loadError;
  const { id, saved, archived, forum } = detail;
  const { api, chats, calls } = services();
  const peer = peerOf(detail, info.conversation.me);
  const change = (request: () => Promise<unknown>) =>
    void run(async () => {
      await request();
      await info.reload();
    });
  const menu = useChoiceMenu(detail, change);
  const errorLine = useRef<HTMLDivElement>(null);
  // Scroll to the error: the pressed button may be far below, among the files.
  useEffect(() => {
    if (actionError) errorLine.current?.scrollIntoView({ block: 'nearest' });
  }, [actionError]);
  const hide = async () => {
    await hideChat(api, id);
    await chats.refreshList(true);
    navigation.popToTop();
  };
  return (
    <>
      <InfoHead
        detail={detail}
        peer={peer}
        onCall={(member) => void run(() => calls.start(id, false, member))}
        onMute={() => menu.open('mute')}
      />
      <View style={{ flex: 'none', padding: '6px 0' }}>
        <InfoRow icon="clock" title={t('shell_panel_scheduled')} onPress={() => navigation.navigate('Scheduled', { id })} />
        {forum && <InfoRow icon="message-square" title={t('shell_panel_topics')} onPress={() => navigation.navigate('Topics', { id })} />}
        <InfoRow icon="image" title={t('shell_panel_media')} />
      </View>
      <View ref={errorLine} style={{ flex: 'none', padding: error ? '4px 16px 12px' : 0 }}>
        <ErrorLine text={error} />
      </View>
      <InfoSettings detail={detail} change={change} onMenu={menu.open} />
      {peer?.public_key && <SafetyCode name={peer.name} publicKey={peer.public_key} />}
      <View style={{ flex: 'none', gap: 8, padding: 16 }}>
        <Button
          kind="secondary"
          title={t(archived ? 'info_unarchive' : 'info_archive')}
          onPress={() => change(() => setArchived(api, id, !archived))}
        />
        {!saved && (
          <Button
            kind="danger"
            title={t('info_hide')}
            onPress={() => confirm({ title: t('info_hide_confirm'), action: t('info_hide') }, () => void run(hide))}
          />
        )}
      </View>
      {detail.type === 'group' && <Members members={detail.members} me={info.conversation.me} />}
      <Shared info={info} navigation={navigation} run={run} onFailure={onFailure} />
      {menu.element}
    </>
  );
}
