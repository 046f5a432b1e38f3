import type { Translation } from '../dictionary';

export const en = {
  tg_licences_title: 'Licences',
  tg_licences_disclosure:
    'Tessarine uses the Telegram API to show your own Telegram accounts. It is not an official Telegram app and is not affiliated with or endorsed by Telegram.',
  tg_licences_intro: 'The Telegram part of this app is built with this software:',
  tg_licences_version: 'Version :version',
  tg_licences_show: 'Show the licence text',
  tg_licences_hide: 'Hide the licence text',
  tg_licences_at: 'Licence text: :url',
} as const;

export const uk: Translation<typeof en> = {
  tg_licences_title: 'Ліцензії',
  tg_licences_disclosure:
    'Tessarine використовує API Telegram, щоб показувати ваші власні облікові записи Telegram. Це не офіційний застосунок Telegram, він не повʼязаний із Telegram і не схвалений ним.',
  tg_licences_intro: 'Частину застосунку для Telegram зроблено з таким програмним забезпеченням:',
  tg_licences_version: 'Версія :version',
  tg_licences_show: 'Показати текст ліцензії',
  tg_licences_hide: 'Приховати текст ліцензії',
  tg_licences_at: 'Текст ліцензії: :url',
};
