import type { Translation } from '../dictionary';

export const en = {
  ig_fwd_header: 'Forwarded from Instagram',
  ig_fwd_to_tessarine: 'Forward to Tessarine',
  ig_fwd_to_instagram: 'Share to Instagram',
  ig_fwd_warning_title: 'This leaves the end-to-end encrypted chat',
  ig_fwd_warning: 'Instagram is not end-to-end encrypted: Meta and the people in that conversation will see what you share.',
  ig_fwd_continue: 'Continue',
  ig_fwd_pick_thread: 'Choose a conversation',
  ig_fwd_sending: 'Sending…',
  ig_fwd_refused: 'This message cannot be forwarded.',
  ig_fwd_too_large: 'This file is larger than :max MB and cannot be forwarded.',
  ig_fwd_window_closed: 'Instagram allows no reply in this conversation now.',
} as const;

export const uk: Translation<typeof en> = {
  ig_fwd_header: 'Переслано з Instagram',
  ig_fwd_to_tessarine: 'Переслати в Tessarine',
  ig_fwd_to_instagram: 'Поділитися в Instagram',
  ig_fwd_warning_title: 'Це вийде за межі наскрізно зашифрованого чату',
  ig_fwd_warning: 'Instagram не має наскрізного шифрування: Meta й учасники розмови побачать те, чим ви поділитеся.',
  ig_fwd_continue: 'Продовжити',
  ig_fwd_pick_thread: 'Виберіть розмову',
  ig_fwd_sending: 'Надсилання…',
  ig_fwd_refused: 'Це повідомлення не можна переслати.',
  ig_fwd_too_large: 'Цей файл більший за :max МБ, його не можна переслати.',
  ig_fwd_window_closed: 'Instagram зараз не дозволяє відповідати в цій розмові.',
};
