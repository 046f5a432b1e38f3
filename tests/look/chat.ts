import { t, type TextKey } from '../../mobile/src/i18n';
import { press, chat, escape, from, write, newest, type Screen, type Step } from './steps';

const fromMenu = (entry: TextKey): Step[] => [
  (app) => newest(app).click({ button: 'right' }),
  ({ page }) => page.getByRole('menuitem', { name: t(entry), exact: true }).click(),
];

const overNewest: Step = (app) => newest(app).hover();

export const chatScreens: Record<string, Screen> = {
  chat: { steps: chat },
  'chat-hover': from(chat, [], overNewest),
  'chat-menu': from(chat, escape, (app) => newest(app).click({ button: 'right' })),
  'chat-reactions': from(chat, escape, overNewest, press('react')),
  'chat-reply': { steps: [...chat, overNewest, press('reply'), write('Mine *too*')] },
  'chat-quote': { steps: [...chat, ...fromMenu('reply_with_quote'), ({ page }) => page.keyboard.press('Control+a')] },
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
  'chat-format': { steps: [...chat, write('Mine too', 'Shift+Home')] },
  'chat-mention': { steps: [...chat, write('Ask @')] },
  'chat-later': {
    steps: [
      ...chat,
      write('Good morning'),
      ({ page }) => page.getByLabel(t('send'), { exact: true }).click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem', { name: t('send_schedule') }).click(),
      // Until the sheet has slid in.
      ({ page }) => page.getByRole('dialog').hover(),
    ],
  },
  'chat-search': {
    steps: [...chat, press('search_in_chat'), ({ page }) => page.keyboard.type('left'), ({ page }) => page.getByText(/^1 /).waitFor()],
  },
};
