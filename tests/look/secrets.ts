import { t } from '../../mobile/src/i18n';
import { chats, enter, from, openChat, press, shown, type, type Screen, type Step } from './steps';

const newSecret: readonly Step[] = [press('attach'), ({ page }) => page.getByRole('menuitem', { name: t('secret_new') }).click()];
const withTaras = [...chats, openChat('Тарас Бондар'), shown('secret_card_title')];
const asked = [...withTaras, press('secret_card_enter')];
const written = [type('secret_text', 'The site office: 4471, then the green button.'), press('secret_generate')];
const chooseFile: Step = async (app, site) => {
  await press('secret_mode_file')(app, site);
  const chooser = app.page.waitForEvent('filechooser');
  await press('secret_file_pick')(app, site);
  await (
    await chooser
  ).setFiles({ name: 'Alarm_codes_of_the_corn_exchange_2026.pdf', mimeType: 'application/pdf', buffer: Buffer.alloc(81_000) });
};

export const secretsScreens: Record<string, Screen> = {
  'secret-card': { steps: withTaras },
  'secret-wrong': from(asked, [], type('secret_password', 'copper-kettle'), enter, ({ page }) =>
    page.getByText(t('secret_wrong_password', { count: 4 })).waitFor(),
  ),
  'secret-text': { steps: [...asked, type('secret_password', 'brass-kettle-1871'), enter, shown('secret_auto_hide')] },
  'secret-new': { steps: [...chats, openChat('Studio'), ...newSecret, ...written] },
  'secret-new-file': { steps: [...withTaras, ...newSecret, chooseFile, press('secret_send'), shown('error_password_short')] },
  'secret-sent': { steps: [...withTaras, ...newSecret, ...written, press('secret_send'), shown('secret_sent')] },
};
