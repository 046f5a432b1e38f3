import { t, type TextKey } from '../../mobile/src/i18n';
import { press, escape, from, shown, chats, chat, newest, openChat, schedule, scrollPanel, type Screen, type Step } from './steps';

const entry =
  (key: TextKey): Step =>
  ({ page }) =>
    page.getByRole('menuitem', { name: t(key), exact: true }).click();
const call = { id: '', conversation_id: '', epoch: 1, created_at: 0, members: [1, 3, 4].map((id) => ({ id, hand: false })) };

const info = [...chat, press('chat_info'), shown('info_members')];
const topics = [...chats, openChat('Mill House'), shown('topic_general')];

export const groupsScreens: Record<string, Screen> = {
  forward: from(chat, escape, (app) => newest(app).click({ button: 'right' }), entry('forward'), shown('forward_title')),
  'chat-bars': {
    site: (site) => site.rule({ path: '/group-call$', status: 200, body: { call, enabled: true }, times: 0 }),
    steps: [...chat, shown('pinned_label'), shown('group_call_join')],
  },
  'poll-new': from(chat, escape, press('attach'), entry('poll_new'), press('poll_add')),
  'info-group': { steps: info },
  'info-mute': from(info, escape, press('shell_panel_mute')),
  'info-media': from(info, [], ({ page }) => page.locator('[data-testid=shared] img').first().waitFor(), scrollPanel),
  'info-files': from(info, [], press('shared_files'), scrollPanel),
  'info-links': from(info, [], press('shared_links'), shown('shared_more'), scrollPanel),
  'info-person': { steps: [...chats, openChat('Daniel Okafor'), press('chat_info'), shown('info_safety')] },
  topics: { steps: topics },
  'topics-menu': from(topics, escape, ({ page }) => page.getByText('Windows').first().click({ button: 'right' })),
  'topic-new': { steps: [...topics, press('topic_new')] },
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
