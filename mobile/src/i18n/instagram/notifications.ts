import type { Translation } from '../dictionary';

export const en = {
  ig_notify_title: ':name · Instagram (@:account)',
  ig_notify_new_message: 'New message',
  ig_notify_phone_personal: 'On phones, personal Instagram accounts notify only while Tessarine is open.',
} as const;

export const uk: Translation<typeof en> = {
  ig_notify_title: ':name · Instagram (@:account)',
  ig_notify_new_message: 'Нове повідомлення',
  ig_notify_phone_personal: 'На телефоні особисті облікові записи Instagram надсилають сповіщення, лише поки Tessarine відкрито.',
};
