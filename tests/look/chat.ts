import { t } from '../../mobile/src/i18n';
import { press, chat, write, newest, type Screen } from './steps';

export const chatScreens: Record<string, Screen> = {
  chat: { steps: chat },
  'chat-hover': { steps: [...chat, (app) => newest(app).hover()] },
  'chat-menu': { steps: [...chat, (app) => newest(app).click({ button: 'right' })] },
  'chat-reply': { steps: [...chat, (app) => newest(app).hover(), press('reply'), write('Mine *too*')] },
  'chat-format': { steps: [...chat, write('Mine too', 'Shift+Home')] },
  'chat-mention': { steps: [...chat, write('Ask @')] },
  'chat-later': {
    steps: [
      ...chat,
      write('Good morning'),
      ({ page }) => page.getByLabel(t('send'), { exact: true }).click({ button: 'right' }),
      ({ page }) => page.getByRole('menuitem', { name: t('send_schedule') }).click(),
    ],
  },
  'chat-search': {
    steps: [...chat, press('search_in_chat'), ({ page }) => page.keyboard.type('left'), ({ page }) => page.getByText(/^1 /).waitFor()],
  },
};
