import { useEffect } from 'react';
import { t } from '../../i18n';
import { nav } from '../../ui/nav';
import { infoShown, paneCommands } from '../../ui/pane-commands';
import { useIsFocused, useNavigation, useRoute } from '../../ui/stack';
import { HeaderButton } from '../../ui/stack-header';
import { useTheme } from '../../ui/theme';
import { useStore } from '../../ui/use-store';

interface Place {
  account: string;
  chat: number;
  topic?: number;
  thread?: number;
}

export const openChatInfo = (account: string, chat: number): void => nav.openInfo({ kind: 'tg', account, chat });

/** The header buttons of a Telegram chat that open its search and its info in the panel. */
export function ChatActions() {
  const { text } = useTheme();
  const { account, chat, topic, thread } = useRoute<Place>().params;
  const navigation = useNavigation();
  const focused = useIsFocused();
  const isInfoShown = useStore(infoShown);
  const search = () => {
    navigation.navigate('TgChatSearch', { account, chat, topic, thread });
    // A search that is already open doesn't take the focus itself. Settings that cover it are gone only after the next render.
    queueMicrotask(() => document.querySelector<HTMLInputElement>('[role=complementary] [type=search]')?.select());
  };
  useEffect(() => (focused ? paneCommands.on(search) : undefined), [focused, navigation, account, chat, topic, thread]);
  return (
    <>
      <HeaderButton icon="search" label={t('tg_chat_search')} color={text} onPress={search} />
      <HeaderButton icon="info" label={t('chat_info')} expanded={isInfoShown} onPress={() => openChatInfo(account, chat)} />
    </>
  );
}
