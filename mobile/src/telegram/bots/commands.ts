import type { td, TdClient } from '../../tg-core';

export interface BotOffer {
  commands: readonly td.botCommand[];
  menu: td.botMenuButton | null;
}
export const NO_OFFER: BotOffer = { commands: [], menu: null };

/** Loads the commands and the menu button of a bot for its own chat. */
async function ownOffer(client: Pick<TdClient, 'invoke'>, botUserId: number): Promise<BotOffer> {
  const { bot_info: info } = await client.invoke({ '@type': 'getUserFullInfo', user_id: botUserId });
  const menu = info?.menu_button;
  return { commands: info?.commands ?? [], menu: menu?.url ? menu : null };
}

/** Loads the commands of all bots in a chat. Only a bot's own chat has a menu button. */
export async function botOffer(client: Pick<TdClient, 'invoke'>, type: td.ChatType, isBot: boolean): Promise<BotOffer> {
  const joined = (lists: readonly td.botCommands[]): BotOffer => ({ ...NO_OFFER, commands: lists.flatMap(({ commands }) => commands) });
  switch (type['@type']) {
    case 'chatTypePrivate':
      return isBot ? ownOffer(client, type.user_id) : NO_OFFER;
    case 'chatTypeSupergroup':
      if (type.is_channel) return NO_OFFER;
      return joined((await client.invoke({ '@type': 'getSupergroupFullInfo', supergroup_id: type.supergroup_id })).bot_commands);
    case 'chatTypeBasicGroup':
      return joined((await client.invoke({ '@type': 'getBasicGroupFullInfo', basic_group_id: type.basic_group_id })).bot_commands);
    default:
      return NO_OFFER;
  }
}

/** Returns the commands that begin with the typed text. */
export function filterCommands(commands: readonly td.botCommand[], text: string): readonly td.botCommand[] {
  const typed = /^\/(\w*)$/.exec(text)?.[1]?.toLowerCase();
  return typed === undefined ? [] : commands.filter(({ command }) => command.toLowerCase().startsWith(typed));
}
