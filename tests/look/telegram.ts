import { threadId } from 'node:worker_threads';
import { t } from '../../mobile/src/i18n';
import { withTelegram } from '../telegram/simulated';
import { chats, enter, press, shown, source, type, type Screen, type Step } from './steps';

const openAccounts: Step = async (app) => {
  await app.menu(t('settings_title'), t('settings_title'));
  await app.page.getByRole('tab', { name: t('settings_nav_telegram'), exact: true }).click();
};
const accounts: readonly Step[] = [...chats, openAccounts, press('tg_intro_continue'), shown('tg_accounts_empty')];
const phone: readonly Step[] = [...accounts, press('tg_accounts_add'), shown('tg_sign_in_phone')];
const number = (digits: string): Step[] => [type('tg_sign_in_phone', digits), enter];
const answer = (digits: string): Step[] => [...number(digits), shown('tg_sign_in_code_telegram')];
const typed = (text: string): Step[] => [({ page }) => page.getByLabel(t('tg_sign_in_code'), { exact: true }).fill(text), enter];
const listed: Step = ({ page }) => page.getByText('+447', { exact: false }).first().waitFor();
const signedIn: readonly Step[] = [...phone, ...answer('+44 7700 900123'), ...typed('11111'), listed];

const listOf: readonly Step[] = [...signedIn, ({ page }) => page.keyboard.press('Escape'), source('Telegram')];
const chatWith = (title: string): Screen =>
  look([
    ...listOf,
    ({ page }) => page.getByTestId('chat-list').getByText(title, { exact: true }).click(),
    ({ page }) => page.getByTestId('feed').getByRole('article').first().waitFor(),
  ]);

/** Several of these are drawn at once. */
let built: ReturnType<typeof withTelegram> | undefined;
const look = (steps: readonly Step[]): Screen => ({
  get app() {
    // Several threads draw at once.
    return (built ??= withTelegram(`look-telegram-${threadId}`));
  },
  steps,
});

export const telegramScreens: Record<string, Screen> = {
  'telegram-intro': look([...chats, openAccounts, shown('tg_intro_title')]),
  'telegram-none': look(accounts),
  'telegram-phone': look(phone),
  'telegram-code': look([...phone, ...answer('+44 7700 900123')]),
  'telegram-qr': look([...phone, press('tg_sign_in_qr'), ({ page }) => page.getByTestId('qr-code').waitFor()]),
  'telegram-password': look([...phone, ...answer('+44 7700 900123'), ...typed('22222'), shown('tg_sign_in_forgot')]),
  'telegram-accounts': look(signedIn),
  'telegram-devices': look([...signedIn, press('tg_accounts_devices'), shown('tg_devices_this')]),
  'telegram-list': look(listOf),
  'telegram-chat': chatWith('Mira Reed'),
  'telegram-group': chatWith('Hill walkers'),
  'telegram-family': chatWith('Reeds and roots'),
  'telegram-topics': look([
    ...listOf,
    ({ page }) => page.getByTestId('chat-list').getByText('Allotments', { exact: true }).click(),
    ({ page }) => page.getByTestId('topics').getByRole('button').nth(3).waitFor(),
  ]),
  'telegram-topic': look([
    ...listOf,
    ({ page }) => page.getByTestId('chat-list').getByText('Allotments', { exact: true }).click(),
    ({ page }) => page.getByTestId('topics').getByRole('button').nth(1).click(),
    ({ page }) => page.getByTestId('feed').getByRole('article').first().waitFor(),
  ]),
  'telegram-everything': chatWith('One of everything'),
  'telegram-channel': chatWith('Leeds in pictures'),
};
