/*
 * Lists the steps for each screen of a chat, from a plain conversation to menus, replies,
 * formatting and search. Texts of the interface are looked up with t() while a step runs, not when
 * the list is built, because the language is set only after this module has loaded.
 */
import { t, type TextKey } from '../../mobile/src/i18n';
import { press, blank, chat, escape, from, write, newest, type Screen, type Step } from './steps';

/**
 * Gives two steps, which the caller spreads into its list: the entry exists only after the right
 * click has opened the menu.
 */
const fromMenu = (entry: TextKey): Step[] => [
  (app) => newest(app).click({ button: 'right' }),
  ({ page }) => page.getByRole('menuitem', { name: t(entry), exact: true }).click(),
];

const overNewest: Step = (app) => newest(app).hover();

/**
 * In "chat-history", ArrowUp in the empty field opens the sent message for editing, so "At six"
 * becomes "At six, **sharp**". The message must be in the feed before that.
 */
export const chatScreens: Record<string, Screen> = {
  chat: { steps: chat },
  'chat-hover': from(chat, [], overNewest),
  'chat-menu': from(chat, escape, (app) => newest(app).click({ button: 'right' })),
  'chat-reactions': from(chat, escape, overNewest, press('react')),
  'chat-reply': from(chat, [...escape, blank], overNewest, press('reply'), write('Mine *too*')),
  'chat-quote': from(chat, escape, ...fromMenu('reply_with_quote'), ({ page }) => page.keyboard.press('Control+a')),
  'chat-history': {
    steps: [
      ...chat,
      write('At six', 'Enter'),
      ({ page }) => page.getByTestId('feed').getByText('At six', { exact: true }).waitFor(),
      write('', 'ArrowUp'),
      write(', **sharp**', 'Enter'),
      ({ page }) => page.getByTestId('feed').locator('[data-key]', { hasText: 'sharp' }).getByText(t('edited')).click(),
    ],
  },
  'chat-format': from(chat, [blank], write('Mine too', 'Shift+Home')),
  'chat-mention': from(chat, [blank], write('Ask @')),
  'chat-later': from(
    chat,
    [...escape, blank],
    write('Good morning'),
    ({ page }) => page.getByLabel(t('send'), { exact: true }).click({ button: 'right' }),
    ({ page }) => page.getByRole('menuitem', { name: t('send_schedule') }).click(),
    // Wait until the dialog has slid in.
    ({ page }) => page.getByRole('dialog').hover(),
  ),
  'chat-search': from(
    chat,
    escape,
    press('search_in_chat'),
    ({ page }) => page.keyboard.type('left'),
    ({ page }) => page.getByText(/^1 /).waitFor(),
  ),
};
