import { t } from '../../i18n';
import type { TgChatKind } from '../../tg-core';
import { ActionMenu } from '../../ui/menus';
import type { SendChoice } from './draft';

const HOUR_MS = 3_600_000;

interface Choice {
  text: string;
  options: SendChoice;
}

/** The entries of the send button's menu: without sound, later, or when the other person is online. */
export function sendOptionChoices(kind: TgChatKind | null, now = Date.now()): Choice[] {
  const silent = { text: t('tg_send_silent'), options: { silent: true } };
  if (kind === 'secret') return [silent];
  const morning = new Date(now);
  morning.setDate(morning.getDate() + 1);
  morning.setHours(9, 0, 0, 0);
  const at = (text: string, time: number): Choice => ({ text, options: { scheduleAt: Math.floor(time / 1000) } });
  return [
    silent,
    at(t('tg_send_in_hour'), now + HOUR_MS),
    at(t('tg_send_in_3_hours'), now + 3 * HOUR_MS),
    at(t('tg_send_tomorrow_morning'), morning.getTime()),
    ...(kind === 'private' ? [{ text: t('tg_send_when_online'), options: { whenOnline: true } }] : []),
  ];
}

export interface SendOptionsSheetProps {
  visible: boolean;
  kind: TgChatKind | null;
  choose: (options: SendChoice) => void;
  onClose: () => void;
}

export const SendOptionsSheet = ({ visible, kind, choose, onClose }: SendOptionsSheetProps) =>
  visible && (
    <ActionMenu
      visible
      title={t('tg_send_options')}
      items={sendOptionChoices(kind).map(({ text, options }) => ({ title: text, onPress: () => choose(options) }))}
      onClose={onClose}
    />
  );
