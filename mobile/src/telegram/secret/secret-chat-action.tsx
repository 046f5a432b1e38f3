import { useRef, useState } from 'react';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { userName, type TgAccount } from '../../tg-core';
import { Icon } from '../../ui/icon';
import { Pressable } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { HeaderButton } from '../../ui/stack-header';
import { focusRing, useTheme } from '../../ui/theme';
import { ICON_SIZE, RADIUS, TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { whileOpeningChat, watchUser } from '../../ui/user-here';
import { useNarrowWindow } from '../../ui/window-size';
import { showFailure } from '../chat/open-chat';
import { partnerOf, startSecretChat, timerLabel } from './secret-chat';
import { SecretChatSheet } from './secret-chat-sheet';
import { useScreenshotNotice } from './use-screenshot-notice';

interface Props {
  account: TgAccount;
  chatId: number;
}

/** The header button for secret chats: in a private chat it starts one, in a secret chat it opens the timer, the key and "Close". */
export function SecretChatAction({ account, chatId }: Props) {
  const { chats } = account;
  const kind = useStore(chats.revision, () => chats.kind(chatId));
  useScreenshotNotice(account, chatId, kind === 'secret', () => {
    const last = chats.chats.get(chatId)?.last_message;
    return last ? [last.id] : [];
  });
  if (kind === 'private') return <Start account={account} chatId={chatId} />;
  return kind === 'secret' && <Timer account={account} chatId={chatId} />;
}

function Start({ account, chatId }: Props) {
  useLocale();
  const partner = useStore(account.core.revision, () => partnerOf(account, chatId));
  const navigation = useNavigation();
  const starting = useRef(false);
  if (!partner || partner.type['@type'] !== 'userTypeRegular') return null;

  const start = async () => {
    // Each further press would start another secret chat.
    if (starting.current) return;
    starting.current = true;
    const isHere = watchUser();
    try {
      const chat = await whileOpeningChat(startSecretChat(account.client, partner.id));
      if (isHere()) navigation.push('TgChat', { account: account.key, chat });
    } catch (failure) {
      showFailure(failure);
    } finally {
      starting.current = false;
    }
  };
  const ask = () =>
    Alert.alert(t('tg_secret_start'), t('tg_secret_start_confirm', { name: userName(partner) }), [
      { text: t('cancel'), style: 'cancel' },
      { text: t('tg_secret_start'), onPress: () => void start() },
    ]);
  return <HeaderButton icon="lock" label={t('tg_secret_start')} onPress={ask} />;
}

function Timer({ account, chatId }: Props) {
  useLocale();
  const { muted, accent, panel2 } = useTheme();
  const { chats } = account;
  const seconds = useStore(chats.revision, () => chats.chats.get(chatId)?.message_auto_delete_time ?? 0);
  const button = useRef<HTMLDivElement>(null);
  const [anchor, setAnchor] = useState<DOMRect | null>(null);
  const label = timerLabel(seconds);
  return (
    <>
      <Pressable
        ref={button}
        aria-label={`${t('tg_secret_timer')}: ${label}`}
        aria-expanded={anchor !== null}
        title={t('tg_secret_timer')}
        onPress={() => setAnchor(button.current!.getBoundingClientRect())}
        style={({ hovered, focused }) => ({
          ...focusRing(focused, accent),
          flex: 'none',
          flexDirection: 'row',
          alignItems: 'center',
          gap: 4,
          height: 36,
          padding: '0 8px',
          borderRadius: RADIUS.control,
          backgroundColor: hovered ? panel2 : 'transparent',
          fontSize: TYPE.small,
          fontWeight: 600,
          whiteSpace: 'nowrap',
          color: muted,
        })}
      >
        <Icon name="timer" size={ICON_SIZE.header} color={muted} />
        {!useNarrowWindow() && label}
      </Pressable>
      {anchor && <SecretChatSheet account={account} chatId={chatId} anchor={anchor} onClose={() => setAnchor(null)} />}
    </>
  );
}
