import type { td, TgAccount } from '../../tg-core';
import { Pressable, Text } from '../../ui/kit';
import { confirmOpenLink } from '../../ui/open-link';
import { focusRing, useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';

/** Whether the message has a link. Only messages of supergroups and channels do. */
export const hasLink = ({ chats }: TgAccount, { chat_id }: td.message): boolean =>
  chats.chats.get(chat_id)?.type['@type'] === 'chatTypeSupergroup';

/** Offers to show the message in Telegram itself. */
export async function openInTelegram({ client }: TgAccount, { chat_id, id }: td.message): Promise<void> {
  const request = { chat_id, message_id: id, media_timestamp: 0, for_album: false, in_message_thread: false };
  const answer = await client.invoke({ '@type': 'getMessageLink', ...request }).catch(() => null);
  if (answer?.link) confirmOpenLink(answer.link);
}

/** A button for actions that only Telegram's own apps support. */
export function OpenInTelegramButton({ account, message, title }: { account: TgAccount; message: td.message; title: string }) {
  const { accent, accentText, border, surface } = useTheme();
  if (!hasLink(account, message)) return null;
  return (
    <Pressable
      role="link"
      onPress={() => void openInTelegram(account, message)}
      style={({ focused }) => ({
        alignItems: 'center',
        padding: '8px 12px',
        border: `1px solid ${border}`,
        borderRadius: RADIUS.control,
        backgroundColor: surface,
        ...focusRing(focused, accent),
      })}
    >
      <Text style={{ color: accentText, fontSize: TYPE.preview, fontWeight: 600, textAlign: 'center' }}>{title}</Text>
    </Pressable>
  );
}
