import { MUTE_FOREVER } from './chat-store';
import { inTurn } from './settings-turn';
import type * as td from './td';
import type { TdClient } from './td-client';

type Client = Pick<TdClient, 'invoke'>;
export type NotifyScope = td.NotificationSettingsScope['@type'];

export interface ScopeChange {
  muted?: boolean;
  preview?: boolean;
}

/** The default notification settings for one kind of chat. */
export const scopeSettings = (client: Client, scope: NotifyScope): Promise<td.scopeNotificationSettings> =>
  client.invoke({ '@type': 'getScopeNotificationSettings', scope: { '@type': scope } });

export const setScope = (client: Client, scope: NotifyScope, { muted, preview }: ScopeChange): Promise<void> =>
  inTurn(client, scope, async () => {
    const old = await scopeSettings(client, scope);
    const mute_for = muted === undefined ? old.mute_for : muted ? MUTE_FOREVER : 0;
    const notification_settings = { ...old, mute_for, show_preview: preview ?? old.show_preview };
    await client.invoke({ '@type': 'setScopeNotificationSettings', scope: { '@type': scope }, notification_settings });
  });
