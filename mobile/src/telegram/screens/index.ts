import { t } from '../../i18n';
import type { ScreenDef } from '../../ui/stack';
import { TgChatScreen } from '../chat/chat-screen';
import { TgTopicsScreen } from '../topics/topics-screen';
import { TgAccountsScreen } from './accounts-screen';
import { TgDevicesScreen } from './devices-screen';
import { TgIntroScreen } from './intro-screen';
import { TgMediaViewerScreen } from './media-viewer-screen';
import { TgSignInScreen } from './sign-in-screen';

/*
 * Regions of the routes to come. Settings: in the section 'TgAccounts' TgSettings TgProfileEdit TgPrivacy TgNotificationSettings;
 * in the section 'StorageSettings' TgStorage and TgDownloads; TgLicences with { place: 11, label: 'settings_nav_licences', icon: 'file-text' }.
 * Panel: TgChatInfo TgScheduled TgChatSearch TgWebApp. All others: pane.
 */
export const telegramScreens: readonly ScreenDef[] = [
  {
    name: 'TgChat',
    region: 'pane',
    component: TgChatScreen,
    // A message to show is a place in the chat and not another chat.
    getId: ({ account, chat, topic = '', thread = '' }) => [account, chat, topic, thread].join(':'),
  },
  {
    name: 'TgTopics',
    region: 'pane',
    component: TgTopicsScreen,
    title: () => t('tg_topics_title'),
    getId: ({ account, chat }) => `${String(account)}:${String(chat)}`,
  },
  { name: 'TgIntro', region: 'settings', section: 'TgAccounts', component: TgIntroScreen, title: () => t('tg_tab_telegram') },
  {
    name: 'TgAccounts',
    region: 'settings',
    section: { place: 7, label: 'settings_nav_telegram', icon: 'message-square' },
    component: TgAccountsScreen,
    title: () => t('tg_accounts_title'),
  },
  { name: 'TgSignIn', region: 'settings', section: 'TgAccounts', component: TgSignInScreen, title: () => t('tg_sign_in_title') },
  { name: 'TgMediaViewer', region: 'pane', component: TgMediaViewerScreen, title: () => t('tg_media_viewer') },
  { name: 'TgDevices', region: 'settings', section: 'TgAccounts', component: TgDevicesScreen, title: () => t('tg_devices_title') },
];
