import { t } from '../../mobile/src/i18n';
import { buildWithAccounts } from '../chat-list/build';
import {
  press,
  shown,
  signedIn,
  chats,
  source,
  settings,
  MARCUS,
  escape,
  from,
  type StartingPoint,
  listHome,
  type Screen,
  type Step,
} from './steps';

let built: Promise<string> | undefined;
const build = (): Promise<string> => (built ??= buildWithAccounts());
const withAccounts = (...steps: Step[]): Screen => ({ build, ...from(chats, [], ...steps) });
export const accountsHome: StartingPoint = { ...listHome, build };

/** A narrow window shows the whole sidebar only while the pointer is over it. */
const unfold: Step = async ({ page }) => {
  await page.mouse.move(400, 700);
  await page.mouse.move(2, 42);
};

const team = [...chats, source('Tessarine')];

const NEWS = ['The site moves on Friday evening.', '', 'Nothing is asked of you: your chats and keys come along.', 'See you after.'];
const systemMessage: Step = ({ page }) => page.getByText(NEWS[0]!).click();

export const frameScreens: Record<string, Screen> = {
  window: { steps: signedIn },
  'list-all': { steps: chats },
  'list-team': { steps: [...chats, source('Tessarine')], resized: [unfold] },
  'list-search': { steps: chats, resized: [unfold, ({ page }) => page.getByLabel(t('shell_search'), { exact: true }).last().fill('ol')] },
  'list-menu': from(chats, escape, ({ page }) => page.getByTestId('chat-list').getByText('Studio').first().click({ button: 'right' })),
  'list-accounts': withAccounts(({ page }) => page.getByRole('button', { name: t('shell_collapse', { name: 'Tessarine' }) }).click()),
  'list-telegram': withAccounts(source('Telegram · Ann')),
  'list-instagram': withAccounts(source('Instagram')),
  'settings-profile': settings('settings_nav_profile'),
  'settings-password': settings('settings_nav_password'),
  'settings-devices': settings('settings_nav_devices'),
  'settings-touch-id': settings('settings_nav_biometric'),
  'settings-alerts': settings('settings_nav_notifications'),
  'settings-message': {
    ...settings('settings_nav_notifications', systemMessage),
    site: (site) => site.alert(MARCUS, { type: 'system.message', body: NEWS.join('\n') }),
  },
  'settings-theme': settings('theme_title'),
  'settings-storage': settings('settings_nav_storage'),
  'settings-language': settings('settings_nav_language'),
  'new-group': {
    steps: [
      ...chats,
      press('shell_open_contacts'),
      press('tabs_new_group'),
      ({ page }) => page.getByRole('main').getByText('Priya Nair').click(),
    ],
  },
  'folder-new': from(team, escape, press('folder_new')),
  'folder-edit': from(team, escape, ({ page }) => page.getByRole('button', { name: 'Buildings' }).click({ button: 'right' })),
  archive: { steps: [...team, press('shell_folder_archive')] },
  'list-contacts': { steps: [...chats, press('shell_open_contacts')], resized: [unfold, shown('contacts_colleagues')] },
};
