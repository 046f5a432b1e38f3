import type { ScreenDef } from '../../ui/stack';

/*
 * Regions of the routes to come. Settings: TgAccounts with the section { place: 7, label: 'settings_nav_telegram', icon: 'message-square' };
 * in that section TgIntro TgSignIn TgDevices TgSettings TgProfileEdit TgPrivacy TgNotificationSettings;
 * in the section 'StorageSettings' TgStorage and TgDownloads; TgLicences with { place: 11, label: 'settings_nav_licences', icon: 'file-text' }.
 * Panel: TgChatInfo TgScheduled TgChatSearch TgWebApp. All others: pane.
 */
export const telegramScreens: readonly ScreenDef[] = [];
