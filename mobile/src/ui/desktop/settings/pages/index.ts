import { t } from '../../../../i18n';
import type { ScreenDef } from '../../../stack';
import { BiometricSettingsScreen } from './biometric-settings-screen';
import { NotificationsScreen, SystemMessageScreen } from './notifications-screen';
import { PasswordSettingsScreen } from './password-settings-screen';
import { SettingsScreen } from './settings-screen';
import { StorageSettingsScreen } from './storage-settings-screen';
import { ThemeSettingsScreen } from './theme-settings-screen';

/** The settings pages that don't belong to a feature module. */
export const settingsScreenDefs = [
  {
    name: 'Settings',
    region: 'settings',
    section: { place: 10, label: 'settings_nav_language', icon: 'globe' },
    component: SettingsScreen,
    title: () => t('settings_title'),
  },
  {
    name: 'Notifications',
    region: 'settings',
    section: { place: 5, label: 'settings_nav_notifications', icon: 'bell' },
    component: NotificationsScreen,
  },
  { name: 'SystemMessage', region: 'settings', section: 'Notifications', component: SystemMessageScreen, getId: ({ id }) => String(id) },
  {
    name: 'PasswordSettings',
    region: 'settings',
    section: { place: 2, label: 'settings_nav_password', icon: 'key' },
    component: PasswordSettingsScreen,
    title: () => t('settings_nav_password'),
  },
  {
    name: 'BiometricSettings',
    region: 'settings',
    section: { place: 4, label: 'settings_nav_biometric', icon: 'fingerprint' },
    component: BiometricSettingsScreen,
    title: () => t('settings_nav_biometric'),
  },
  {
    name: 'ThemeSettings',
    region: 'settings',
    section: { place: 6, label: 'theme_title', icon: 'moon' },
    component: ThemeSettingsScreen,
    title: () => t('theme_title'),
  },
  {
    name: 'StorageSettings',
    region: 'settings',
    section: { place: 9, label: 'settings_nav_storage', icon: 'database' },
    component: StorageSettingsScreen,
    title: () => t('settings_nav_storage'),
  },
] satisfies readonly ScreenDef[];
