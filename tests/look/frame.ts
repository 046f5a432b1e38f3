import { press, type, shown, signedIn, chats, source, settings, type Screen } from './steps';

export const frameScreens: Record<string, Screen> = {
  window: { steps: signedIn },
  'list-all': { steps: chats },
  'list-team': { steps: [...chats, source('Tessarine')] },
  'list-search': { steps: [...chats, type('shell_search', 'ma')] },
  'list-menu': { steps: [...chats, ({ page }) => page.getByTestId('chat-list').getByText('Olena').first().click({ button: 'right' })] },
  'settings-profile': settings('settings_nav_profile'),
  'settings-password': settings('settings_nav_password'),
  'settings-devices': settings('settings_nav_devices'),
  'settings-touch-id': settings('settings_nav_biometric'),
  'settings-alerts': settings('settings_nav_notifications'),
  'settings-theme': settings('theme_title'),
  'settings-language': settings('settings_nav_language'),
  'new-group': {
    steps: [
      ...chats,
      press('shell_open_contacts'),
      press('tabs_new_group'),
      ({ page }) => page.getByRole('main').getByText('Priya Nair').click(),
    ],
  },
  'folder-new': { steps: [...chats, source('Tessarine'), press('folder_new')] },
  'folder-edit': {
    steps: [...chats, source('Tessarine'), ({ page }) => page.getByRole('button', { name: 'Buildings' }).click({ button: 'right' })],
  },
  archive: { steps: [...chats, source('Tessarine'), press('shell_folder_archive')] },
  'list-contacts': { steps: [...chats, press('shell_open_contacts'), shown('contacts_colleagues')] },
};
