import { t, type TextKey } from '../../mobile/src/i18n';
import { press, shown, chats, chat, newest, openChat, schedule, scrollPanel, type Screen, type Step } from './steps';

const entry =
  (key: TextKey): Step =>
  ({ page }) =>
    page.getByRole('menuitem', { name: t(key), exact: true }).click();
const call = { id: '', conversation_id: '', epoch: 1, created_at: 0, members: [1, 3, 4].map((id) => ({ id, hand: false })) };

export const groupsScreens: Record<string, Screen> = {
  forward: { steps: [...chat, (app) => newest(app).click({ button: 'right' }), entry('forward'), shown('forward_title')] },
  'chat-bars': {
    site: (site) => site.rule({ path: '/group-call$', status: 200, body: { call, enabled: true }, times: 0 }),
    steps: [...chat, shown('pinned_label'), shown('group_call_join')],
  },
  'poll-new': { steps: [...chat, press('attach'), entry('poll_new'), press('poll_add')] },
  'info-links': { steps: [...chat, press('chat_info'), press('shared_links'), shown('shared_more'), scrollPanel] },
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
      ({ page }) => page.getByText(t('scheduled_count', { count: 2 })).click(),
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
