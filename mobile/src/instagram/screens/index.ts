import { t } from '../../i18n';
import type { ScreenDef } from '../../ui/stack';
import { IgAccountSettingsScreen } from './account-settings';
import { IgAccountsScreen } from './accounts';
import { IgCommentsScreen } from './comments';
import { IgConnectBusinessScreen } from './connect';
import { IgForwardToInstagramScreen } from './forward/to-instagram';
import { IgForwardToTessarineScreen } from './forward/to-tessarine';
import { IgPublishScreen } from './publish';
import { IgThreadScreen } from './thread/thread-screen';

export const instagramScreens = [
  {
    name: 'IgAccounts',
    region: 'settings',
    section: { place: 8, label: 'settings_nav_instagram', icon: 'camera' },
    component: IgAccountsScreen,
    title: () => t('ig_accounts_title'),
  },
  {
    name: 'IgConnectBusiness',
    region: 'settings',
    section: 'IgAccounts',
    component: IgConnectBusinessScreen,
    title: () => t('ig_connect_title'),
  },
  {
    name: 'IgAccountSettings',
    region: 'settings',
    section: 'IgAccounts',
    component: IgAccountSettingsScreen,
    title: () => t('ig_accounts_settings'),
  },
  { name: 'IgThread', region: 'pane', component: IgThreadScreen, headerShown: false },
  { name: 'IgComments', region: 'pane', component: IgCommentsScreen, title: () => t('ig_comments_title') },
  { name: 'IgPublish', region: 'pane', component: IgPublishScreen, title: () => t('ig_publish_title') },
  { name: 'IgForwardToTessarine', region: 'pane', component: IgForwardToTessarineScreen, title: () => t('ig_fwd_to_tessarine') },
  { name: 'IgForwardToInstagram', region: 'pane', component: IgForwardToInstagramScreen, title: () => t('ig_fwd_to_instagram') },
] satisfies readonly ScreenDef[];
