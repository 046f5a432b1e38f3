import { useState } from 'react';
import { NOTICES_SCREENSHOTS } from '../../desktop/screen-capture';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { userName, type TgAccount } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { View } from '../../ui/kit';
import type { PopoverAnchor } from '../../ui/pointer';
import { Popover, PopoverCard } from '../../ui/popover';
import { Button, Hint } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { showFailure } from '../chat/open-chat';
import { KeyPicture } from './key-picture';
import { closeSecretChat, partnerOf, SECRET_TIMERS, secretChat, secretNotice, secretState, setTimer, timerLabel } from './secret-chat';

export interface SecretChatSheetProps {
  account: TgAccount;
  chatId: number;
  anchor: PopoverAnchor;
  onClose: () => void;
}

/** The settings of a secret chat: its timer, its key and the button that closes it. */
export function SecretChatSheet({ account, chatId, anchor, onClose }: SecretChatSheetProps) {
  useLocale();
  const { line } = useTheme();
  const { chats, client, core } = account;
  const [closing, setClosing] = useState(false);
  const seconds = useStore(chats.revision, () => chats.chats.get(chatId)?.message_auto_delete_time ?? 0);
  const keyHash = useStore(core.revision, () => secretChat(account, chatId)?.key_hash);
  const state = useStore(core.revision, () => secretState(account, chatId));
  const name = useStore(core.revision, () => userName(partnerOf(account, chatId)));
  const notice = secretNotice(account, chatId);

  const end = async () => {
    setClosing(true);
    try {
      await closeSecretChat(account, chatId);
      onClose();
    } catch (failure) {
      setClosing(false);
      showFailure(failure);
    }
  };
  return (
    <Popover visible anchor={anchor} onClose={onClose}>
      <PopoverCard
        label={t('tg_secret_timer')}
        style={{ gap: 12, width: 340, maxWidth: '100%', padding: 16, overflowY: 'auto', scrollbarWidth: 'thin' }}
      >
        {notice && <Hint>{notice}</Hint>}
        <Heading>{t('tg_secret_timer')}</Heading>
        <View style={{ flex: 'none', flexDirection: 'row', flexWrap: 'wrap', gap: 6 }}>
          {SECRET_TIMERS.map((timer) => (
            <View key={timer} style={{ flex: '1 0 auto', minWidth: 56 }}>
              <Button
                compact
                title={timerLabel(timer)}
                kind={timer === seconds ? 'primary' : 'secondary'}
                chosen={timer === seconds}
                // Telegram accepts a timer only while the chat is open on both sides.
                disabled={state !== 'ready'}
                onPress={() => void setTimer(client, chatId, timer).catch(showFailure)}
              />
            </View>
          ))}
        </View>
        {keyHash && (
          <>
            <Heading>{t('tg_secret_key')}</Heading>
            <View style={{ flex: 'none', alignSelf: 'center', border: `1px solid ${line}` }}>
              <KeyPicture keyHash={keyHash} label={t('tg_secret_key')} />
            </View>
            <Hint>{t('tg_secret_key_hint', { name })}</Hint>
          </>
        )}
        {NOTICES_SCREENSHOTS && <Hint>{t('tg_secret_screenshot', { name })}</Hint>}
        {state !== 'closed' && (
          <Button
            kind="danger"
            title={t('tg_secret_close')}
            busy={closing}
            onPress={() =>
              confirm(
                { title: t('tg_secret_close'), message: t('tg_secret_close_confirm'), action: t('tg_secret_close') },
                () => void end(),
              )
            }
          />
        )}
      </PopoverCard>
    </Popover>
  );
}

const Heading = ({ children }: { children: string }) => (
  <h2 style={{ margin: 0, fontSize: TYPE.header, fontWeight: 700, color: useTheme().text }}>{children}</h2>
);
