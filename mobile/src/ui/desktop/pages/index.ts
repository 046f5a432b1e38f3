import { t } from '../../../i18n';
import type { ScreenDef } from '../stack';
import { BiometricSettingsScreen } from './biometric-settings-screen';
import { NotificationsScreen, SystemMessageScreen } from './notifications-screen';
import { PasswordSettingsScreen } from './password-settings-screen';
import { SettingsScreen } from './settings-screen';
import { StorageSettingsScreen } from './storage-settings-screen';
import { ThemeSettingsScreen } from './theme-settings-screen';

/** The product's own pages. */
export const settingsScreenDefs: readonly ScreenDef[] = [
  { name: 'Settings', component: SettingsScreen, title: () => t('settings_title') },
  { name: 'Notifications', component: NotificationsScreen },
  { name: 'SystemMessage', component: SystemMessageScreen, getId: ({ id }) => String(id) },
  { name: 'PasswordSettings', component: PasswordSettingsScreen, title: () => t('settings_nav_password') },
  { name: 'BiometricSettings', component: BiometricSettingsScreen, title: () => t('settings_nav_biometric') },
  { name: 'ThemeSettings', component: ThemeSettingsScreen, title: () => t('theme_title') },
  { name: 'StorageSettings', component: StorageSettingsScreen, title: () => t('settings_nav_storage') },
];
