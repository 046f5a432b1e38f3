/*
 * Draws the card of a secret message, with its state and the buttons to open or end it.
 * `secretSummary` derives the state and the permitted actions from the message; the component adds
 * whether the chat is writable. Opening happens on another screen, and ending goes through a
 * confirmation, the server call and a refresh of the conversation.
 */
import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { confirm } from '../../ui/confirm';
import { Icon } from '../../ui/icon';
import { Text, View } from '../../ui/kit';
import { Button, ButtonRow } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useTimedValue } from '../../ui/use-timed-value';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';
import { secretSummary } from '../secrets/secret-card';
import { endSecret } from '../secrets/secrets';

/**
 * Without a card or a state, the user is told that the secret isn't for them. Otherwise the
 * state's key is also the key of its text, and only `opened_at` takes a date. The expiry is
 * appended just while the card is active: an ended secret shows its state alone.
 */
function stateText({ card, state }: ReturnType<typeof secretSummary>): string {
  if (!card || !state) return t('secret_not_for_you');
  const text = state.key === 'opened_at' ? t('opened_at', { date: formatTime(state.at ?? 0) }) : t(state.key);
  return card.state === 'active' ? `${text} · ${t('secret_expires', { date: formatTime(card.expires_at) })}` : text;
}

/** The card of a one-time secret. It shows the secret's state, but never its content. */
export function SecretBody({ message, ctx }: { message: MessageRow; ctx: BubbleContext }) {
  const { accent, accentTintStrong, text, muted } = useTheme();
  const { conversation, navigation, api, run, writable } = ctx;
  const summary = secretSummary(message);
  const { card, opened, total, canEnd } = summary;
  // Opening needs both the secret's permission and a writable chat. If either is lacking, the hint
  // describes the state instead of inviting the user to open it.
  const canEnter = summary.canOpen && writable;
  const hint = useTimedValue(() => (canEnter ? t('secret_card_hint') : stateText(summary)));
  const enter = () => navigation.navigate('SecretOpen', { id: conversation.id, messageId: message.id });
  // Nothing is sent until the user confirms. Both steps run inside one `run` call, so a failure of
  // either rejects the promise that `run` receives.
  const end = (secretId: string) =>
    confirm({ title: t('secret_end_confirm'), action: t('secret_end') }, () =>
      run(async () => {
        // Awaited first, because the refresh is meant to fetch the ended state. If this call
        // fails, the refresh is skipped and the card stays as it was.
        await endSecret(api, secretId);
        await conversation.readAfterChange(() => conversation.refreshFrom(message.id));
      }),
    );
  return (
    <View style={{ gap: 10, paddingTop: 3 }}>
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
          <span>{hint}</span>
          {total > 1 && <span>{t('secret_opened_by', { opened, total })}</span>}
        </View>
      </View>
      {card && canEnd && (
        <ButtonRow>
          {canEnter && <Button compact title={t('secret_card_enter')} onPress={enter} />}
          <Button compact kind="secondary" title={t('secret_card_cancel')} onPress={() => end(card.id)} />
        </ButtonRow>
      )}
    </View>
  );
}
