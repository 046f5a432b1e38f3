import { minutes } from '../../../core/labels';
import { t } from '../../../i18n';
import { durationText, type td } from '../../../tg-core';
import { Icon, type IconName } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { OpenInTelegramButton } from '../open-in-telegram';
import type { PropsOf } from '../props';

function CallLine({ icon, missed = false, children }: { icon: IconName; missed?: boolean; children: string }) {
  const { text, muted, danger } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 6 }}>
      <Icon name={icon} size={14} color={missed ? danger : muted} />
      <Text style={{ color: text, fontSize: 14 }}>{children}</Text>
    </View>
  );
}

function callText({ discard_reason: reason, duration }: td.messageCall): string {
  if (reason['@type'] === 'callDiscardReasonMissed') return t('tg_call_line_missed');
  if (reason['@type'] === 'callDiscardReasonDeclined') return t('tg_call_line_declined');
  return t('tg_call_line', { duration: minutes(duration) });
}

export const CallContent = ({ content }: PropsOf<'messageCall'>) => (
  <CallLine icon={content.is_video ? 'video' : 'phone'}>{callText(content)}</CallLine>
);

export function GroupCallContent({ account, message, content }: PropsOf<'messageGroupCall'>) {
  const { is_active, was_missed, is_video, duration } = content;
  const label = t(was_missed ? 'tg_group_call_missed' : is_video ? 'tg_group_call_video' : 'tg_group_call');
  const state = is_active ? t('tg_group_call_active') : duration > 0 ? durationText(duration) : '';
  return (
    <>
      <CallLine icon={was_missed ? 'phone-missed' : is_video ? 'video' : 'users'} missed={was_missed}>
        {[label, state].filter(Boolean).join(' · ')}
      </CallLine>
      {is_active && <OpenInTelegramButton account={account} message={message} title={t('tg_open_in_telegram')} />}
    </>
  );
}
