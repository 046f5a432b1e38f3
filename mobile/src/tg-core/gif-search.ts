import type { CoreStore } from './core-store';
import type * as td from './td';
import type { TdClient } from './td-client';

/** The account that searches. */
export interface GifOwner {
  client: Pick<TdClient, 'invoke' | 'onUpdate'>;
  core: Pick<CoreStore, 'option'>;
  feature<T>(name: string, make: () => T): T;
}

/** The name of the bot that searches for GIFs. Telegram may change it at any time. */
interface Provider {
  name: string;
  dispose(): void;
}

const providerOf = (account: GifOwner): Provider =>
  account.feature('gif-search', () => {
    const provider: Provider = { name: '', dispose: () => stop() };
    const stop = account.client.onUpdate((update) => {
      if (update['@type'] === 'updateAnimationSearchParameters' && update.provider) provider.name = update.provider;
    });
    return provider;
  });

/** Starts to listen for the name of the bot that searches for GIFs. */
export const startGifSearch = (account: GifOwner): void => void providerOf(account);

export interface GifResults {
  queryId: string;
  results: readonly { id: string; animation: td.animation }[];
  /** The offset of the next page. Empty after the last one. */
  next: string;
}

/** Returns the bot's user id, or null if there is no bot with this name. */
async function botNamed(client: GifOwner['client'], username: string): Promise<number | null> {
  try {
    const { type } = await client.invoke({ '@type': 'searchPublicChat', username });
    if (type['@type'] !== 'chatTypePrivate') return null;
    const user = await client.invoke({ '@type': 'getUser', user_id: type.user_id });
    return user.type['@type'] === 'userTypeBot' ? user.id : null;
  } catch {
    return null;
  }
}

async function gifBot(account: GifOwner): Promise<number | null> {
  const option = account.core.option('animation_search_bot_username');
  const names = [providerOf(account).name, typeof option === 'string' ? option : '', 'gif'].filter(Boolean);
  const tried = new Set<string>();
  for (const name of names) {
    if (tried.has(name.toLowerCase())) continue;
    tried.add(name.toLowerCase());
    const bot = await botNamed(account.client, name);
    if (bot !== null) return bot;
  }
  return null;
}

export async function searchGifs(account: GifOwner, chat: number, query: string, offset = ''): Promise<GifResults> {
  const bot = await gifBot(account);
  if (bot === null) return { queryId: '', results: [], next: '' };
  const found = await account.client.invoke({ '@type': 'getInlineQueryResults', bot_user_id: bot, chat_id: chat, query, offset });
  return {
    queryId: found.inline_query_id,
    results: found.results.flatMap((result) =>
      result['@type'] === 'inlineQueryResultAnimation' ? [{ id: result.id, animation: result.animation }] : [],
    ),
    next: found.next_offset,
  };
}

export const savedGifs = async (client: GifOwner['client']): Promise<readonly td.animation[]> =>
  (await client.invoke({ '@type': 'getSavedAnimations' })).animations;

/** Sends one of the results that `searchGifs` found. The message doesn't name the bot. */
export const sendGif = (
  client: GifOwner['client'],
  chat: number,
  topic: td.MessageTopic | null,
  queryId: string,
  resultId: string,
): Promise<td.message> =>
  client.invoke({
    '@type': 'sendInlineQueryResultMessage',
    chat_id: chat,
    ...(topic && { topic_id: topic }),
    options: { '@type': 'messageSendOptions' },
    query_id: queryId,
    result_id: resultId,
    hide_via_bot: true,
  });
