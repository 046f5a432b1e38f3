import { t } from '../../mobile/src/i18n';
import { openRoute, withAnyRoute } from '../any-route';
import { photograph } from '../../standins/site/demo/scenes';
import { chats, press, settings, type Screen, type Step } from './steps';

/** Opens the chat with a voice message and a round video. */
const recordings: readonly Step[] = [
  ...chats,
  ({ page }) => page.getByTestId('chat-list').getByText('Daniel Okafor', { exact: true }).click(),
  ({ page }) => page.waitForFunction(() => document.querySelector('video')?.currentTime),
];
const hold: Step = async ({ page }) => {
  await page.getByLabel(t('voice_hold')).hover();
  await page.mouse.down();
  await page.getByRole('timer').getByText('0:01').waitFor();
};
const choosePhoto: Step = async (app, site) => {
  const [chooser] = await Promise.all([app.page.waitForEvent('filechooser'), press('profile_photo_change')(app, site)]);
  await chooser.setFiles({ name: 'hills.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(photograph('hills', 2).jpeg()) });
  await app.page.getByRole('application').waitFor();
};

export const voiceScreens: Record<string, Screen> = {
  'voice-round': { steps: recordings },
  'voice-recording': { steps: [...recordings, hold] },
  'voice-unsent': {
    site: (site) => site.rule({ method: 'POST', path: '/files$', cut: true }),
    steps: [...recordings, hold, ({ page }) => page.mouse.up(), ({ page }) => page.getByLabel(t('voice_discard')).waitFor()],
  },
  voice: { steps: [...recordings, ({ page }) => page.getByLabel(t('voice_play')).last().scrollIntoViewIfNeeded()] },
  'round-recorder': {
    build: () => withAnyRoute('the round recorder'),
    steps: [
      ...recordings,
      ({ page }) => openRoute(page, 'RoundRecorder', { id: '' }),
      ({ page }) => page.locator('[data-route=RoundRecorder] video').waitFor(),
    ],
  },
  'photo-crop': settings('profile_title', choosePhoto),
};
