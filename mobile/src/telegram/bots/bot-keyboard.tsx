import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { type LinkRef, safeTarget } from '../../core/link-targets';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import { NOTHING_WRITTEN, sendContent, type td, type TgAccount } from '../../tg-core';
import { View } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { SIZE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import type { TgDraft } from '../chat/draft';
import { openWebApp, type WebAppParams } from '../mini-apps/open';
import { botOffer, type BotOffer, filterCommands, NO_OFFER } from './commands';
import { InlineResults } from './inline-results';
import { type InlineFind, InlineSearch, type InlineState } from './inline-search';
import { PanelList, PanelRow } from './panel-list';
import { PanelButton, ReplyKeyboard, type ShownKeyboard, useReplyKeyboard } from './reply-keyboard';

export interface BotKeyboardProps {
  account: TgAccount;
  chatId: number;
  draft: TgDraft;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
}

function useBotOffer({ client, chats }: TgAccount, chatId: number): BotOffer {
  const kind = useStore(chats.revision, () => chats.kind(chatId));
  const [offer, setOffer] = useState(NO_OFFER);
  useEffect(() => {
    let current = true;
    const type = chats.chats.get(chatId)?.type;
    if (type)
      botOffer(client, type, kind === 'bot').then(
        (found) => current && setOffer(found),
        () => {},
      );
    return () => void (current = false);
  }, [client, chats, chatId, kind]);
  return offer;
}

function useInlineSearch({ client }: TgAccount, chatId: number, text: string) {
  const search = useMemo(() => new InlineSearch(client, chatId), [client, chatId]);
  useEffect(() => search.type(text), [search, text]);
  useEffect(() => () => search.cancel(), [search]);
  return { search, found: useStore(search.state, (state) => state) };
}

/** Sends what was chosen in place of the written words. They come back, with the reason, if Telegram refuses. */
async function sendInstead(draft: TgDraft, send: () => Promise<unknown>): Promise<void> {
  const { text, entities } = draft.state.get();
  draft.change('', { start: 0, end: 0 });
  try {
    await send();
  } catch (failure) {
    draft.putBack({ text, entities, context: null }, failure);
  }
}

/** What the bots of a chat put under the field: results, commands, their keyboard and their menu. */
export function BotKeyboard(props: BotKeyboardProps) {
  const editing = useStore(props.draft.state, ({ context }) => context?.kind === 'edit');
  // The text of a message that is there already asks nobody.
  return !editing && <Panel key={`${props.account.key}:${props.chatId}`} {...props} />;
}

function Panel({ account, chatId, draft, onLink }: BotKeyboardProps) {
  const { client } = account;
  const navigation = useNavigation();
  const text = useStore(draft.state, (state) => state.text);
  const { commands, menu } = useBotOffer(account, chatId);
  const { search, found } = useInlineSearch(account, chatId, text);
  const shown = useReplyKeyboard(account, chatId);
  /** Whose chat this is; 0 unless it is a bot's. */
  const bot = useStore(account.chats.revision, () => {
    const type = account.chats.chats.get(chatId)?.type;
    return type?.['@type'] === 'chatTypePrivate' && account.chats.kind(chatId) === 'bot' ? type.user_id : 0;
  });
  /** The message whose keyboard was for one use, and was used. */
  const [used, setUsed] = useState(0);

  const say = (words: string, replyTo?: number) => {
    const content: td.inputMessageText = {
      '@type': 'inputMessageText',
      text: { '@type': 'formattedText', text: words, entities: [] },
      clear_draft: false,
    };
    return sendContent({ client, chatId, topic: draft.topic, replyTo: replyTo ? { id: replyTo } : undefined }, content);
  };
  const pick = ({ queryId, result }: InlineFind) =>
    void sendInstead(draft, () =>
      client.invoke({
        '@type': 'sendInlineQueryResultMessage',
        chat_id: chatId,
        ...(draft.topic && { topic_id: draft.topic }),
        options: { '@type': 'messageSendOptions' },
        query_id: queryId,
        result_id: result.id,
        hide_via_bot: false,
      }),
    );
  const startBot = async (botUserId: number, parameter: string) => {
    const { id } = await client.invoke({ '@type': 'createPrivateChat', user_id: botUserId, force: false });
    await client.invoke({ '@type': 'sendBotStartMessage', bot_user_id: botUserId, chat_id: id, parameter });
    draft.change('', { start: 0, end: 0 });
    navigation.push('TgChat', { account: account.key, chat: id });
  };
  const openApp = (app: Pick<WebAppParams, 'bot' | 'url' | 'kind' | 'buttonText'>) =>
    openWebApp(navigation, account, { chat: chatId, ...app });
  const pressKey = async ({ message, keyboard }: ShownKeyboard, { text: words, type }: td.keyboardButton) => {
    if (type['@type'] === 'keyboardButtonTypeWebApp' && bot) openApp({ bot, url: type.url, kind: 'keyboard', buttonText: words });
    else if (type['@type'] !== 'keyboardButtonTypeText') return Alert.alert(t('tg_bot_not_here'));
    if (keyboard.one_time) setUsed(message.id);
    try {
      // In a group a bot may hear only the answers to what it wrote.
      if (type['@type'] === 'keyboardButtonTypeText') await say(words, bot ? undefined : message.id);
    } catch (failure) {
      setUsed(0);
      return draft.putBack({ ...NOTHING_WRITTEN, context: null }, failure);
    }
    if (keyboard.one_time) client.invoke({ '@type': 'deleteChatReplyMarkup', chat_id: chatId, message_id: message.id }).catch(() => {});
  };
  const pressResultsButton = ({ botUserId }: InlineState, { text: label, type }: td.inlineQueryResultsButton) => {
    if (type['@type'] === 'inlineQueryResultsButtonTypeStartBot') startBot(botUserId, type.parameter).catch(() => {});
    else openApp({ bot: botUserId, url: type.url, kind: 'inline', buttonText: label });
  };
  const pressMenu = ({ text: label, url }: td.botMenuButton) => {
    const link: LinkRef = { kind: 'url', url, hidden: true };
    if (safeTarget(link).kind === 'telegram') onLink(link);
    else openApp({ bot, url, kind: 'menu', buttonText: label });
  };

  if (found && (found.results.length > 0 || found.button))
    return (
      <Frame>
        <InlineResults
          results={found.results}
          button={found.button}
          hasMore={found.next !== ''}
          onPick={pick}
          onButton={(button) => pressResultsButton(found, button)}
          onMore={() => void search.more()}
        />
      </Frame>
    );
  const matching = filterCommands(commands, text);
  if (matching.length > 0)
    return (
      <Frame>
        <PanelList maxHeight={220}>
          {matching.map(({ command, description }, at) => (
            <PanelRow
              key={at}
              accent={`/${command}`}
              muted={description}
              onPress={() => void sendInstead(draft, () => say(`/${command}`))}
            />
          ))}
        </PanelList>
      </Frame>
    );
  const keyboard = shown && shown.message.id !== used && shown;
  return (
    (keyboard || menu) && (
      <Frame>
        {menu && <PanelButton text={menu.text} compact onPress={() => pressMenu(menu)} />}
        {keyboard && <ReplyKeyboard keyboard={keyboard.keyboard} onPress={(button) => void pressKey(keyboard, button)} />}
      </Frame>
    )
  );
}

const Frame = ({ children }: { children: ReactNode }) => (
  <View style={{ flex: 'none', padding: '0 14px 12px', backgroundColor: useTheme().panel2 }}>
    <View data-testid="bot-panel" style={{ gap: 6, width: '100%', maxWidth: SIZE.composerMax, alignSelf: 'center' }}>
      {children}
    </View>
  </View>
);
