import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Text, View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import type { BubbleContext } from '../message-actions';
import type { MessageRow } from '../records';
import { secretSummary } from '../secret-card';

function stateText({ card, state }: ReturnType<typeof secretSummary>): string {
  if (!card || !state) return t('secret_not_for_you');
  const text = state.key === 'opened_at' ? t('opened_at', { date: formatTime(state.at ?? 0) }) : t(state.key);
  return card.state === 'active' ? `${text} · ${t('secret_expires', { date: formatTime(card.expires_at) })}` : text;
}

/** The card of a one-time secret: how it stands, never what it says. */
export function SecretBody({ message }: { message: MessageRow; ctx: BubbleContext }) {
  const { accent, accentTintStrong, text, muted } = useTheme();
  const summary = secretSummary(message);
  const { opened, total } = summary;
  return (
    <View style={{ flexDirection: 'row', gap: 10 }}>
      <View
        style={{
          flex: 'none',
          width: 36,
          height: 36,
          alignItems: 'center',
          justifyContent: 'center',
          borderRadius: 18,
          backgroundColor: accentTintStrong,
        }}
      >
        <Icon name="lock" size={18} color={accent} />
      </View>
      <View style={{ gap: 2, fontSize: TYPE.preview, color: muted }}>
        <Text style={{ color: text, fontSize: TYPE.name, fontWeight: 600 }}>{t('secret_card_title')}</Text>
        <span>{stateText(summary)}</span>
        {total > 1 && <span>{t('secret_opened_by', { opened, total })}</span>}
      </View>
    </View>
  );
}
