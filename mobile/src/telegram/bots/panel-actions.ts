import { type LinkRef, safeTarget } from '../../core/link-targets';
import { Alert } from '../../desktop/alert';
import { t } from '../../i18n';
import { EMPTY_TEXT, sendContent, type td, type TgAccount } from '../../tg-core';
import type { Navigation } from '../../ui/stack';
import { whileOpeningChat, watchUser } from '../../ui/user-here';
import type { TgDraft } from '../chat/draft';
import { openWebApp, type WebAppParams } from '../mini-apps/open';
import type { InlineResult } from './inline-search';

export interface PanelContext {
  account: TgAccount;
  chatId: number;
  draft: TgDraft;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
}

/** Returns the user id of the bot with whom the user has this chat, or 0 for any other chat. */
function botOf({ chats }: TgAccount, chatId: number): number {
  const type = chats.chats.get(chatId)?.type;
  return type?.['@type'] === 'chatTypePrivate' && chats.kind(chatId) === 'bot' ? type.user_id : 0;
}

/** The actions of the bot panel under the text field: commands, inline results, keyboard keys and the menu button. */
export class PanelActions {
  readonly #context: PanelContext;
  readonly #navigation: Navigation;

  constructor(place: PanelContext, navigation: Navigation) {
    this.#context = place;
    this.#navigation = navigation;
  }

  command(command: string): Promise<void> {
    return this.#sendInstead(() => this.#sendPlainText(`/${command}`));
  }

  pick({ queryId, result }: InlineResult): Promise<void> {
    const { account, chatId, draft } = this.#context;
    return this.#sendInstead(async () => {
      await account.client.invoke({
        '@type': 'sendInlineQueryResultMessage',
        chat_id: chatId,
        ...(draft.topic && { topic_id: draft.topic }),
        options: { '@type': 'messageSendOptions' },
        query_id: queryId,
        result_id: result.id,
        hide_via_bot: false,
      });
      draft.saveAgain();
    });
  }

  /** Resolves to true if the key did something. A one-time keyboard is hidden after that. */
  async key({ text, type }: td.keyboardButton, { id }: td.message): Promise<boolean> {
    const { account, chatId, draft } = this.#context;
    const bot = botOf(account, chatId);
    if (type['@type'] === 'keyboardButtonTypeWebApp' && bot) {
      this.#openApp({ bot, url: type.url, kind: 'keyboard', buttonText: text });
      return true;
    }
    if (type['@type'] !== 'keyboardButtonTypeText') {
      Alert.alert(t('tg_bot_not_here'));
      return false;
    }
    try {
      // In a group a bot may only receive the replies to its own messages.
      await this.#sendPlainText(text, bot ? undefined : id);
      return true;
    } catch (failure) {
      draft.putBack({ ...EMPTY_TEXT, context: null }, failure);
      return false;
    }
  }

  menu({ text, url }: td.botMenuButton): void {
    const { account, chatId, onLink } = this.#context;
    const link: LinkRef = { kind: 'url', url, hidden: true };
    if (safeTarget(link).kind === 'telegram') onLink(link);
    else this.#openApp({ bot: botOf(account, chatId), url, kind: 'menu', buttonText: text });
  }

  /** Handles a press of the button above a bot's inline results. */
  async resultsButton({ text, type }: td.inlineQueryResultsButton, bot: number): Promise<void> {
    if (type['@type'] === 'inlineQueryResultsButtonTypeWebApp')
      return this.#openApp({ bot, url: type.url, kind: 'inline', buttonText: text });
    const { account, draft } = this.#context;
    const { client, key } = account;
    const isHere = watchUser();
    try {
      const { id } = await whileOpeningChat(client.invoke({ '@type': 'createPrivateChat', user_id: bot, force: false }));
      await whileOpeningChat(client.invoke({ '@type': 'sendBotStartMessage', bot_user_id: bot, chat_id: id, parameter: type.parameter }));
      if (!isHere()) return;
      draft.change('', { start: 0, end: 0 });
      this.#navigation.push('TgChat', { account: key, chat: id });
    } catch {
      // No alert: the results stay visible, so the user can try again.
    }
  }

  /** Sends a text exactly as the bot expects it, without parsing Markdown. The draft stays in the field. */
  async #sendPlainText(words: string, replyTo?: number): Promise<void> {
    const { account, chatId, draft } = this.#context;
    const text: td.formattedText = { '@type': 'formattedText', text: words, entities: [] };
    await sendContent(
      { client: account.client, chatId, topic: draft.topic, replyTo: replyTo ? { id: replyTo } : undefined },
      { '@type': 'inputMessageText', text, clear_draft: false },
    );
  }

  /** Empties the field and sends the chosen entry. If Telegram refuses it, the old text returns to the field with an error. */
  async #sendInstead(send: () => Promise<unknown>): Promise<void> {
    const { draft } = this.#context;
    const { text, entities } = draft.state.get();
    draft.change('', { start: 0, end: 0 });
    try {
      await send();
    } catch (failure) {
      draft.putBack({ text, entities, context: null }, failure);
    }
  }

  #openApp(app: Pick<WebAppParams, 'bot' | 'url' | 'kind' | 'buttonText'>): void {
    const { account, chatId } = this.#context;
    openWebApp(this.#navigation, account, { chat: chatId, ...app });
  }
}
