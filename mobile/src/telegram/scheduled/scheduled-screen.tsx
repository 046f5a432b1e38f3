import { formatDateTime } from '../../core/labels';
import { errorText, t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { messagePreview, previewText, type td, type TgAccount } from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { Button, ErrorLine, Hint, useAction } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';
import { useAccount } from '../hooks';
import { sendNow, useScheduled } from './use-scheduled';

interface ScheduledParams {
  account: string;
  chat: number;
}

/** The scheduled messages of a Telegram chat. */
export function TgScheduledScreen({ route }: ScreenProps<ScheduledParams>) {
  const account = useAccount(route.params.account);
  return account && <List key={route.params.chat} account={account} chat={route.params.chat} />;
}

const nobody = () => '';

function timeOf({ scheduling_state: state }: td.message): string {
  return state?.['@type'] === 'messageSchedulingStateSendAtDate' ? formatDateTime(state.send_date ?? 0) : t('tg_send_when_online');
}

function List({ account: { client }, chat }: { account: TgAccount; chat: number }) {
  useLocale();
  const { background, line, panel, muted, text } = useTheme();
  const { messages, failure, loaded } = useScheduled(client, chat);
  const { busy, error, run } = useAction();
  return (
    <View style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', gap: 12, padding: 16, backgroundColor: background }}>
      <ErrorLine text={error ?? (failure ? errorText(failure) : null)} />
      {loaded && messages.length === 0 && <Hint>{t('tg_scheduled_empty')}</Hint>}
      {messages.map((message) => (
        <View
          key={message.id}
          style={{ flex: 'none', gap: 8, padding: 12, border: `1px solid ${line}`, borderRadius: RADIUS.bubble, backgroundColor: panel }}
        >
          <Text style={{ fontSize: TYPE.preview, color: muted }}>{t('tg_scheduled_at', { time: timeOf(message) })}</Text>
          <Text lines={4} style={{ color: text, overflowWrap: 'anywhere' }}>
            {previewText(messagePreview(message, { group: false, senderName: nobody }))}
          </Text>
          <Button
            kind="secondary"
            title={t('tg_scheduled_send_now')}
            // Until the message has reached the server, it has a temporary id that the server doesn't know.
            disabled={busy || message.sending_state !== undefined}
            onPress={() => void run(() => sendNow(client, chat, message.id))}
          />
          <Button
            kind="danger"
            title={t('tg_chat_delete')}
            disabled={busy}
            onPress={() =>
              void run(() => client.invoke({ '@type': 'deleteMessages', chat_id: chat, message_ids: [message.id], revoke: true }))
            }
          />
        </View>
      ))}
    </View>
  );
}
