import { t } from '../../i18n';
import type { ScreenDef } from '../../ui/stack';
import { IgAccountSettingsScreen } from './account-settings';
import { IgAccountsScreen } from './accounts';
import { IgConnectBusinessScreen } from './connect';

export const instagramScreens: readonly ScreenDef[] = [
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
];
