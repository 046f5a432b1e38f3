import type { TextKey } from '../../i18n';
import type { IconName } from '../icon';
import type { RouteRef } from './nav';

export interface SettingsSection {
  key: string;
  label: TextKey;
  icon: IconName;
  route: RouteRef;
  /** The other routes that belong to the section. */
  also?: readonly string[];
}

const SECTIONS: readonly SettingsSection[] = [
  { key: 'profile', label: 'settings_nav_profile', icon: 'user', route: { name: 'Profile' }, also: ['AvatarCrop'] },
  { key: 'password', label: 'settings_nav_password', icon: 'key', route: { name: 'PasswordSettings' } },
  { key: 'devices', label: 'settings_nav_devices', icon: 'smartphone', route: { name: 'Devices' } },
  { key: 'biometric', label: 'settings_nav_biometric', icon: 'fingerprint', route: { name: 'BiometricSettings' } },
  { key: 'notifications', label: 'settings_nav_notifications', icon: 'bell', route: { name: 'Notifications' }, also: ['SystemMessage'] },
  { key: 'theme', label: 'theme_title', icon: 'moon', route: { name: 'ThemeSettings' } },
  {
    key: 'telegram',
    label: 'settings_nav_telegram',
    icon: 'message-square',
    route: { name: 'TgAccounts' },
    also: ['TgIntro', 'TgSignIn', 'TgDevices', 'TgSettings', 'TgProfileEdit', 'TgPrivacy', 'TgNotificationSettings'],
  },
  {
    key: 'instagram',
    label: 'settings_nav_instagram',
    icon: 'camera',
    route: { name: 'IgAccounts' },
    also: ['IgConnectBusiness', 'IgConnectPersonal', 'IgAccountSettings'],
  },
  {
    key: 'storage',
    label: 'settings_nav_storage',
    icon: 'database',
    route: { name: 'StorageSettings' },
    also: ['TgStorage', 'TgDownloads'],
  },
  { key: 'language', label: 'settings_nav_language', icon: 'globe', route: { name: 'Settings' } },
  { key: 'licences', label: 'settings_nav_licences', icon: 'file-text', route: { name: 'TgLicences' } },
];

/** The sections that this computer can show. */
export const settingsSections = (can: { biometric: boolean; show: (route: string) => boolean }): readonly SettingsSection[] =>
  SECTIONS.filter(({ key, route }) => can.show(route.name) && (key !== 'biometric' || can.biometric));

/** The section that a settings route belongs to. */
export const sectionOf = (name: string): string | null =>
  SECTIONS.find(({ route, also }) => route.name === name || also?.includes(name))?.key ?? null;
