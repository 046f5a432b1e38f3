import type { Translation } from '../dictionary';

export const en = {
  desktop_share_screen: 'Share the screen',
  desktop_stop_sharing: 'Stop sharing the screen',
  desktop_touch_id: 'Touch ID',
  desktop_offer_touch_id: 'Use Touch ID?',
  desktop_unlock_touch_id: 'Unlock with Touch ID',
  desktop_sign_in_touch_id: 'Sign in as :name with Touch ID',
  desktop_invite_in_browser: 'Open the invitation in your browser.',
} as const;

export const uk: Translation<typeof en> = {
  desktop_share_screen: 'Показати екран',
  desktop_stop_sharing: 'Припинити показ екрана',
  desktop_touch_id: 'Touch ID',
  desktop_offer_touch_id: 'Увімкнути Touch ID?',
  desktop_unlock_touch_id: 'Розблокувати через Touch ID',
  desktop_sign_in_touch_id: 'Увійти як :name через Touch ID',
  desktop_invite_in_browser: 'Відкрийте запрошення у браузері.',
};
