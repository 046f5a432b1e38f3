import { t } from '../../mobile/src/i18n';
import { press, shown, chats, chat, openChat, schedule, scrollPanel, type Screen } from './steps';

export const groupsScreens: Record<string, Screen> = {
  'info-group': { steps: [...chat, press('chat_info'), shown('info_members')] },
  'info-files': { steps: [...chat, press('chat_info'), press('shared_files'), scrollPanel] },
  'info-media': {
    steps: [...chat, press('chat_info'), ({ page }) => page.locator('[data-testid=shared] img').first().waitFor(), scrollPanel],
  },
  'info-mute': { steps: [...chat, press('chat_info'), press('shell_panel_mute')] },
  'info-person': { steps: [...chats, openChat('Daniel Okafor'), press('chat_info'), shown('info_safety')] },
  topics: { steps: [...chats, openChat('Mill House'), shown('topic_general')] },
  'topics-menu': { steps: [...chats, openChat('Mill House'), ({ page }) => page.getByText('Windows').first().click({ button: 'right' })] },
  'topic-new': { steps: [...chats, openChat('Mill House'), press('topic_new')] },
  scheduled: {
    steps: [
      ...chat,
      schedule('Good morning, everybody! The *kettle* is on.'),
      schedule('Bring the drawings to the site, please.'),
      ({ page }) => page.getByRole('button', { name: /2$/ }).first().click(),
      shown('scheduled_title'),
    ],
  },
  'scheduled-edit': {
    steps: [
      ...chat,
      schedule('Good morning, everybody!'),
      ({ page }) => page.getByText(t('scheduled_count', { count: 1 })).click(),
      press('scheduled_edit'),
    ],
  },
};
