import { type ReactNode, useEffect, useMemo, useState } from 'react';
import type { TgAccount } from '../../tg-core';
import { SuggestionsAnnouncer } from '../../ui/announcer';
import { useEscapeLayer } from '../../ui/escape-layers';
import { View } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { SIZE } from '../../ui/tokens';
import { useAsync } from '../../ui/use-async';
import { useStore } from '../../ui/use-store';
import { botOffer, type BotOffer, filterCommands, NO_OFFER } from './commands';
import { InlineResults, resultLabel } from './inline-results';
import { InlineSearch } from './inline-search';
import { PanelActions, type PanelContext } from './panel-actions';
import { PanelList, PanelRow } from './panel-list';
import { PanelButton, ReplyKeyboard, useReplyKeyboard } from './reply-keyboard';

function useBotOffer({ client, chats }: TgAccount, chatId: number): BotOffer {
  const kind = useStore(chats.revision, () => chats.kind(chatId));
  const load = () => {
    const type = chats.chats.get(chatId)?.type;
    return type && botOffer(client, type, kind === 'bot');
  };
  return useAsync(load, NO_OFFER, [client, chats, chatId, kind]);
}

function useInlineSearch({ client }: TgAccount, chatId: number, text: string) {
  const search = useMemo(() => new InlineSearch(client, chatId), [client, chatId]);
  useEffect(() => search.type(text), [search, text]);
  useEffect(() => () => search.cancel(), [search]);
  return { search, found: useStore(search.state) };
}

export interface BotKeyboardProps extends PanelContext {
  /** Called after the user has chosen an entry of a list, which then closes. */
  onChosen: () => void;
}

/** The panel of a chat's bots under the text field: inline results, commands, the reply keyboard and the menu button. */
export function BotKeyboard(props: BotKeyboardProps) {
  const editing = useStore(props.draft.state, ({ context }) => context?.kind === 'edit');
  // The text of a sent message is no command or query for a bot, so an edit hides the panel.
  return !editing && <Panel key={`${props.account.key}:${props.chatId}`} {...props} />;
}

function Panel({ account, chatId, draft, onLink, onChosen }: BotKeyboardProps) {
  const navigation = useNavigation();
  const text = useStore(draft.state, (state) => state.text);
  const { commands, menu } = useBotOffer(account, chatId);
  const { search, found } = useInlineSearch(account, chatId, text);
  const { shown, press } = useReplyKeyboard(account, chatId);
  const actions = useMemo(
    () => new PanelActions({ account, chatId, draft, onLink }, navigation),
    [account, chatId, draft, onLink, navigation],
  );
  const choose = (sent: Promise<void>) => {
    void sent;
    onChosen();
  };
  /** The text for which the user has closed the list. */
  const [dismissed, setDismissed] = useState<string | null>(null);
  if (dismissed !== null && dismissed !== text) setDismissed(null);
  const results = text !== dismissed && found && (found.results.length > 0 || found.button) ? found : null;
  const matching = text === dismissed ? [] : filterCommands(commands, text);
  useEscapeLayer(results !== null || matching.length > 0, () => setDismissed(text));

  const names = results ? results.results.map(({ result }) => resultLabel(result)) : matching.map(({ command }) => `/${command}`);
  const list = results ? (
    <InlineResults
      results={results.results}
      button={results.button}
      hasMore={results.next !== ''}
      onPick={(find) => choose(actions.pick(find))}
      onButton={(button) => void actions.resultsButton(button, results.botUserId)}
      onMore={() => void search.more()}
    />
  ) : matching.length > 0 ? (
    <PanelList maxHeight={220}>
      {matching.map(({ command, description }, at) => (
        <PanelRow key={at} accent={`/${command}`} muted={description} onPress={() => choose(actions.command(command))} />
      ))}
    </PanelList>
  ) : null;
  return (
    <>
      <SuggestionsAnnouncer names={names} />
      {(list || shown || menu) && (
        <Frame>
          {list}
          {!list && menu && <PanelButton text={menu.text} compact accented onPress={() => actions.menu(menu)} />}
          {!list && shown && (
            <ReplyKeyboard keyboard={shown.keyboard} onPress={(button) => void press(() => actions.key(button, shown.message))} />
          )}
        </Frame>
      )}
    </>
  );
}

const Frame = ({ children }: { children: ReactNode }) => (
  <View style={{ flex: 'none', padding: '0 14px 12px', backgroundColor: useTheme().panel2 }}>
    <View data-testid="bot-panel" style={{ gap: 6, width: '100%', maxWidth: SIZE.composerMax, alignSelf: 'center' }}>
      {children}
    </View>
  </View>
);
