import type { TdClient } from '../../tg-core';
import type { Palette } from '../../ui/theme';
import type { WebAppParams } from './open';
import { tdlibTheme } from './theme';

export interface OpenedWebApp {
  url: string;
  /** Some mini apps have a launch id. Telegram must be told when such a one is closed. */
  launch?: string;
}

/** Requests the address of a mini app from Telegram. The address tells the mini app who the user is. */
export async function webAppAddress(
  client: Pick<TdClient, 'invoke'>,
  { kind, chat, bot, url, shortName, start = '' }: WebAppParams,
  palette: Palette,
): Promise<OpenedWebApp> {
  const parameters = {
    '@type': 'webAppOpenParameters',
    theme: tdlibTheme(palette),
    application_name: 'Tessarine',
    mode: { '@type': 'webAppOpenModeFullSize' },
  } as const;
  if (kind === 'button' || kind === 'menu') {
    const app = await client.invoke({ '@type': 'openWebApp', chat_id: chat, bot_user_id: bot, url, parameters });
    return { url: app.url.url, launch: app.launch_id };
  }
  if (kind === 'main') {
    const app = await client.invoke({ '@type': 'getMainWebApp', chat_id: chat, bot_user_id: bot, start_parameter: start, parameters });
    return { url: app.url.url };
  }
  if (kind === 'link' && shortName) {
    const named = { bot_user_id: bot, web_app_short_name: shortName };
    // Fails if the bot has no app with this name.
    await client.invoke({ '@type': 'searchWebApp', ...named });
    const request = { ...named, chat_id: chat, start_parameter: start, allow_write_access: false, parameters };
    return { url: (await client.invoke({ '@type': 'getWebAppLinkUrl', ...request })).url };
  }
  return { url: (await client.invoke({ '@type': 'getWebAppUrl', bot_user_id: bot, url, parameters })).url };
}
