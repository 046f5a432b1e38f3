import { useCallback, useEffect, useMemo, useState } from 'react';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import type { td, TgAccount } from '../../tg-core';
import { View } from '../../ui/kit';
import { Button } from '../../ui/screen-kit';
import { SearchBox } from '../../ui/search-box';
import type { ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { SIZE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { senderName } from '../chat/names';
import { showFailure } from '../chat/open-chat';
import { useAccount } from '../hooks';
import { searchChatMessages, topicOf, type SearchPlace } from './find';
import { FoundRow } from './found-row';
import { NothingFound } from './nothing-found';
import { messageKey, TypedSearch } from './typed-search';

type Params = SearchPlace & { account: string };

/** Finds messages in one Telegram chat, topic or thread. */
export function TgChatSearchScreen(props: ScreenProps<Params>) {
  const account = useAccount(props.route.params.account);
  return account && <ChatSearch {...props} account={account} />;
}

function ChatSearch({ route, navigation, account }: ScreenProps<Params> & { account: TgAccount }) {
  useLocale();
  const { panel } = useTheme();
  const { chat, topic, thread } = route.params;
  const [text, setText] = useState('');
  const search = useMemo(
    () =>
      new TypedSearch({
        messages: (query, from) => searchChatMessages(account, { chat, topic, thread }, query, from),
        onFailure: showFailure,
      }),
    [account, chat, topic, thread],
  );
  useEffect(() => {
    search.type(text);
    return () => search.close();
  }, [search, text]);
  const { messages, next, answered } = useStore(search.state);
  // Render again when the names of people and chats are loaded.
  useStore(account.core.revision);

  const open = useCallback(
    (message: td.message) => {
      const place = thread === undefined ? { topic: topic ?? topicOf(account, message) } : { thread };
      navigation.navigate('TgChat', { account: account.key, chat, ...place, message: message.id });
      // In a narrow window the panel covers the chat, so close it.
      if (innerWidth < SIZE.panel.besideFrom) navigation.popToTop();
    },
    [navigation, account, chat, topic, thread],
  );
  return (
    <View data-testid="tg-found" style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', backgroundColor: panel }}>
      <SearchBox label={t('tg_chat_search')} value={text} onChange={setText} autoFocus />
      {messages.map((message) => (
        <FoundRow
          key={messageKey(message)}
          account={account}
          message={message}
          title={senderName(account, message.sender_id)}
          onOpen={open}
        />
      ))}
      <NothingFound shown={answered && messages.length === 0} />
      {Boolean(next) && <Button kind="link" title={t('tg_chat_search_more')} onPress={() => void search.more().catch(showFailure)} />}
    </View>
  );
}
